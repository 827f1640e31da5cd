import { request, subscription } from '../core/operation';
import type { HigherModelOffer, HigherModelProgress } from './models/higher-model';
import type { OnDeviceStatus } from './models/on-device-downloads';
import type { SearchModelStatus } from './models/search-model';

export const summariseOperations = {
  higherModelAccept: request<[], HigherModelOffer>('higher-model-accept'),
  higherModelDecline: request<[], true>('higher-model-decline'),
  higherModelOffer: request<[], HigherModelOffer>('higher-model-offer'),
  onDeviceCancel: request<[], true>('on-device-cancel'),
  onDeviceDelete: request<[id?: string], OnDeviceStatus>('on-device-delete'),
  onDeviceDownload: request<[id: string, options?: { replaceOther?: boolean }], OnDeviceStatus>('on-device-download'),
  onDeviceStatus: request<[], OnDeviceStatus>('on-device-status'),
  searchModelCancel: request<[], true>('search-model-cancel'),
  searchModelDownload: request<[], SearchModelStatus>('search-model-download'),
  searchModelStatus: request<[], SearchModelStatus>('search-model-status'),
  onHigherModelProgress: subscription<[progress: HigherModelProgress]>('higher-model-progress'),
  onOnDeviceProgress: subscription<[status: OnDeviceStatus]>('on-device-progress'),
  onSearchModelProgress: subscription<[status: SearchModelStatus]>('search-model-progress'),
};
