import type { Catalogue, CatalogueParameter } from './catalogue';
import type { CatalogueConnection } from './catalogue-connection';

type Outside = { catalogue: Catalogue; connection: Pick<CatalogueConnection, 'leavePostgres'> };

export type CatalogueReads = ReturnType<typeof createCatalogueReads>;

/** Reads that never fail. A lost PostgreSQL server gives way to the account's own file; a bad statement does not. */
export function createCatalogueReads({ catalogue, connection }: Outside) {
  async function readOr<Answer>(otherwise: Answer, read: () => Promise<Answer>): Promise<Answer> {
    try {
      return await read();
    } catch (error) {
      if (catalogue.kind() !== 'postgres' || isStatementError(error)) return otherwise;
    }
    try {
      await connection.leavePostgres();
      return await read();
    } catch {
      return otherwise;
    }
  }

  return {
    readOr,
    catalogueAll: <Row>(sql: string, parameters: CatalogueParameter[] = []): Promise<Row[]> =>
      readOr<Row[]>([], () => catalogue.all<Row>(sql, parameters)),
    catalogueGet: <Row>(sql: string, parameters: CatalogueParameter[] = []): Promise<Row | null> =>
      readOr<Row | null>(null, () => catalogue.get<Row>(sql, parameters)),
  };
}

/** A failure that the server reports for the statement itself, not for its connection, resources or shut-down. */
function isStatementError(error: unknown): boolean {
  const { severity, code } = error as { severity?: string; code?: string };
  return severity !== undefined && !/^(08|53|57)/.test(code ?? '');
}
