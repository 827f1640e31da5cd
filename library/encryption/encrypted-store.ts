/** Stateless functions for encrypted files: their format, their owners and their keys. */
export * from './data-keys';
export * from './encrypted-container';
export * from './encrypted-owner';
export * from './key-files';
