import { codeOf } from '../../core/user-error';
import { CATALOGUE_REPLACED, type Catalogue, type CatalogueParameter } from './catalogue';

export type CatalogueReads = ReturnType<typeof createCatalogueReads>;

/** Reads that never fail. */
export function createCatalogueReads(catalogue: Catalogue) {
  const readOr = <Answer>(otherwise: Answer, read: () => Promise<Answer>): Promise<Answer> =>
    read()
      .catch((error) => (codeOf(error) === CATALOGUE_REPLACED ? read() : otherwise))
      .catch(() => otherwise);

  return {
    readOr,
    catalogueAll: <Row>(sql: string, parameters: CatalogueParameter[] = []): Promise<Row[]> =>
      readOr<Row[]>([], () => catalogue.all<Row>(sql, parameters)),
    catalogueGet: <Row>(sql: string, parameters: CatalogueParameter[] = []): Promise<Row | null> =>
      readOr<Row | null>(null, () => catalogue.get<Row>(sql, parameters)),
  };
}
