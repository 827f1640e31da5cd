import { codeOf, userError } from '../../core/user-error';
import { CATALOGUE_REPLACED, type Catalogue, type CatalogueParameter } from './catalogue';

export type CatalogueReads = ReturnType<typeof createCatalogueReads>;

export const catalogueUnavailableError = (cause?: unknown) =>
  userError('CATALOGUE_AWAY', 'The library database is not responding. Try again in a moment.', cause);

/**
 * Reads from the catalogue. `catalogueAll` and `catalogueGet` return nothing if it fails. `surelyAll` and `surelyGet`
 * throw, for callers that must not mistake a failure for an empty result.
 */
export function createCatalogueReads(catalogue: Catalogue) {
  const readSurely = <Answer>(read: () => Promise<Answer>): Promise<Answer> =>
    read()
      .catch((error) => (codeOf(error) === CATALOGUE_REPLACED ? read() : Promise.reject(error)))
      .catch((error) => Promise.reject(catalogueUnavailableError(error)));
  const readOr = <Answer>(otherwise: Answer, read: () => Promise<Answer>): Promise<Answer> =>
    readSurely(read).catch(() => otherwise);

  return {
    readOr,
    catalogueAll: <Row>(sql: string, parameters: CatalogueParameter[] = []): Promise<Row[]> =>
      readOr<Row[]>([], () => catalogue.all<Row>(sql, parameters)),
    catalogueGet: <Row>(sql: string, parameters: CatalogueParameter[] = []): Promise<Row | null> =>
      readOr<Row | null>(null, () => catalogue.get<Row>(sql, parameters)),
    surelyAll: <Row>(sql: string, parameters: CatalogueParameter[] = []): Promise<Row[]> =>
      readSurely(() => catalogue.all<Row>(sql, parameters)),
    surelyGet: <Row>(sql: string, parameters: CatalogueParameter[] = []): Promise<Row | null> =>
      readSurely(() => catalogue.get<Row>(sql, parameters)),
  };
}
