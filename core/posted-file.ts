declare const posted: unique symbol;

/**
 * How a `Blob` that a window passes arrives in the main process: as a file in the working folder, never in memory.
 * Its handler may move it away; what is left of it is removed when the handler has settled.
 */
export type PostedFile = { readonly size: number; readonly type: string; readonly [posted]: true };

const paths = new WeakMap<object, string>();

export function postedFile(path: string, facts: { size: number; type: string }): PostedFile {
  const file = { ...facts } as PostedFile;
  paths.set(file, path);
  return file;
}

/** A window can write any record, also one that names a file of the user's. Only what it has posted has a path. */
export function pathOfPosted(file: PostedFile): string {
  const path = paths.get(file);
  if (path === undefined) throw new Error('A page names a file that it did not post.');
  return path;
}
