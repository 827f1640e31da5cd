declare const posted: unique symbol;

/**
 * A `Blob` from a window, as it arrives in the main process: a file in the working folder, never kept in memory. The
 * handler may move the file away. Otherwise it is removed once the handler has settled.
 */
export type PostedFile = { readonly size: number; readonly type: string; readonly [posted]: true };

const paths = new WeakMap<object, string>();

export function postedFile(path: string, facts: { size: number; type: string }): PostedFile {
  const file = { ...facts } as PostedFile;
  paths.set(file, path);
  return file;
}

/**
 * Returns the path of a posted file. A window could send a forged record with the path of any file of the user, so only
 * files that were really posted have one.
 */
export function pathOfPosted(file: PostedFile): string {
  const path = paths.get(file);
  if (path === undefined) throw new Error('A page names a file that it did not post.');
  return path;
}
