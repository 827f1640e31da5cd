import { type LibraryContext, requireBound } from '../../account/library-context';
import type { Catalogue, CatalogueStatement } from './catalogue';

type Outside = {
  catalogue: Pick<Catalogue, 'run' | 'transaction'>;
  /** Whose library is in use. */
  libraryContext: () => LibraryContext;
};

export type CatalogueWrite = ReturnType<typeof createCatalogueWrite>;

/**
 * The one way to write to the catalogue: all of the statements or none. Whoever does names the context in which the work
 * began, and fails when another account has come into use since. Its catalogue would take whatever it is given.
 */
export function createCatalogueWrite({ catalogue, libraryContext }: Outside) {
  return async function write(context: LibraryContext, ...statements: CatalogueStatement[]): Promise<void> {
    requireBound(libraryContext, context);
    const [first, ...others] = statements;
    if (first && others.length === 0) return catalogue.run(...first);
    return catalogue.transaction(statements);
  };
}
