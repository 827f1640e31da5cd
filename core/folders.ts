import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

/**
 * The folder of the main process's modules, which also contains icons and the built-in configuration. All paths to
 * these start here, so that they are right in a checkout, a test and an installed build.
 */
export const moduleFolder = dirname(__dirname);

/** The sources that a build was made from. A build for users doesn't contain them. */
export const checkoutFolder = existsSync(join(moduleFolder, 'tests')) ? moduleFolder : join(moduleFolder, '..', '..');

/** Packaged data: the catalogue schema, model catalogue and whatever else ships with the program. */
export const resourcesFolder = join(moduleFolder, 'resources');

/** The built interface page. */
export const interfaceFolder = join(moduleFolder, '..', 'dist');

/** Whether this is a build for users: only those contain this file. */
export const isPackaged = existsSync(join(moduleFolder, 'packaged'));
