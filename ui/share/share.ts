import { lazy } from 'react';

/** The dialog in which a recording is shared, as every screen opens it. Its chunk comes with the first of them. */
export const Share = lazy(() => import('./share-dialog').then((module) => ({ default: module.ShareDialog })));
