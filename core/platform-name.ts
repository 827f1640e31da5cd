/** The operating systems that Tavlo knows, with the names that Node uses. */
export type PlatformName = 'darwin' | 'win32' | 'linux';
