import { request, subscription } from '../core/operation';

export const summariseOperations = {
  higherModelAccept: request<unknown[], unknown>('higher-model-accept'),
  higherModelDecline: request<unknown[], unknown>('higher-model-decline'),
  higherModelOffer: request<unknown[], unknown>('higher-model-offer'),
  onDeviceCancel: request<unknown[], unknown>('on-device-cancel'),
  onDeviceDelete: request<unknown[], unknown>('on-device-delete'),
  onDeviceDownload: request<unknown[], unknown>('on-device-download'),
  onDeviceStatus: request<unknown[], unknown>('on-device-status'),
  searchModelCancel: request<unknown[], unknown>('search-model-cancel'),
  searchModelDownload: request<unknown[], unknown>('search-model-download'),
  searchModelStatus: request<unknown[], unknown>('search-model-status'),
  onHigherModelProgress: subscription<unknown[]>('higher-model-progress'),
  onOnDeviceProgress: subscription<unknown[]>('on-device-progress'),
  onSearchModelProgress: subscription<unknown[]>('search-model-progress'),
};
