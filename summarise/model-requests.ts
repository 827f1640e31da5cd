import type { RequestHandlers } from '../core/operation';
import type { createHigherModelOffer } from './models/higher-model';
import type { OnDeviceDownloads } from './models/on-device-downloads';
import type { createSearchModelDownload } from './models/search-model';
import type { summariseOperations } from './operations';

type Parts = {
  onDevice: OnDeviceDownloads;
  search: ReturnType<typeof createSearchModelDownload>;
  higherModel: ReturnType<typeof createHigherModelOffer>;
};

export function modelRequests({ onDevice, search, higherModel }: Parts) {
  return {
    onDeviceStatus: onDevice.status,
    onDeviceDownload: (id, { replaceOther } = {}) => onDevice.startDownload(id, { explicit: true, replaceOther }),
    onDeviceCancel: () => {
      onDevice.cancelDownload();
      return true;
    },
    onDeviceDelete: onDevice.deleteModel,
    searchModelStatus: search.status,
    searchModelDownload: search.startDownload,
    searchModelCancel: () => {
      search.cancelDownload();
      return true;
    },
    higherModelOffer: higherModel.state,
    higherModelAccept: higherModel.accept,
    higherModelDecline: higherModel.decline,
  } satisfies RequestHandlers<typeof summariseOperations>;
}
