import { request, subscription } from '../core/operation';

export const adsOperations = {
  velmoAd: request<unknown[], unknown>('velmo-ad'),
  velmoClick: request<unknown[], unknown>('velmo-click'),
  velmoImpression: request<unknown[], unknown>('velmo-impression'),
  velmoAdUpdated: subscription<unknown[]>('velmo-ad-updated'),
};
