/** The systems that Tavlo knows, by the names that Node gives them. */
export type PlatformName = 'darwin' | 'win32' | 'linux';
