export * from '../speech/spoken-text';
export * from './caption-phrases';
