/** The encrypted file format, whom a file belongs to, and the keys: functions that hold no state and no key. */
export * from './data-keys';
export * from './encrypted-container';
export * from './encrypted-owner';
export * from './key-files';
