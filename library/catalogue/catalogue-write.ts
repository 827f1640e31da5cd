import { type LibraryContext, requireUnchangedAccount } from '../../account/library-context';
import type { Catalogue, CatalogueStatement } from './catalogue';

type Outside = {
  catalogue: Pick<Catalogue, 'run' | 'transaction'>;
  /** The library that is in use now. */
  libraryContext: () => LibraryContext;
};

export type CatalogueWrite = ReturnType<typeof createCatalogueWrite>;

/**
 * The only way to write to the catalogue. Runs all of the statements or none. Callers pass the context in which their
 * work began. The write fails if another account has come into use since, because its catalogue would accept the rows.
 */
export function createCatalogueWrite({ catalogue, libraryContext }: Outside) {
  return async function write(context: LibraryContext, ...statements: CatalogueStatement[]): Promise<void> {
    requireUnchangedAccount(libraryContext, context);
    const [first, ...others] = statements;
    if (first && others.length === 0) return catalogue.run(...first);
    return catalogue.transaction(statements);
  };
}
