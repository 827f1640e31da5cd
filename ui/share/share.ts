import { lazy } from 'react';

/** The share dialog, for all screens. Its code is only loaded when the dialog is opened for the first time. */
export const Share = lazy(() => import('./share-dialog').then((module) => ({ default: module.ShareDialog })));
