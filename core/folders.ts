import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

/**
 * The folder of the main-process modules: subsystem folders, icons and baked configuration lie in it. Every path
 * "beside the scripts" starts here, so that a checkout, a test and an installed build agree.
 */
export const moduleFolder = dirname(__dirname);

/** The sources that a build was made from; a build for users no longer has them. */
export const checkoutFolder = existsSync(join(moduleFolder, 'tests')) ? moduleFolder : join(moduleFolder, '..', '..');

/** Packaged data: the catalogue schema, model catalogue and whatever else ships with the program. */
export const resourcesFolder = join(moduleFolder, 'resources');

/** The built interface page. */
export const interfaceFolder = join(moduleFolder, '..', 'dist');

/** The build for users carries this mark; a run from the checkout does not. */
export const isPackaged = existsSync(join(moduleFolder, 'packaged'));
