import type { OnDeviceStatus } from '../../summarise/models/on-device-downloads';
import type { SearchModelStatus } from '../../summarise/models/search-model';
import type { standInBridge } from './stand-in-bridge';

const GIB = 1024 ** 3;
const STEP_MS = 80;

/** Adds AI to the simulated main process: models that download in eight seconds, and a hosted service. */
export function downloadModels({ answers, push }: ReturnType<typeof standInBridge>) {
  const onDevice: OnDeviceStatus = {
    models: [
      { id: 'fast', bytes: 3_026_881_888, minRamBytes: 6 * GIB, approxRamLabel: '4 GB', present: false },
      { id: 'accurate', bytes: 4_237_063_776, minRamBytes: 12 * GIB, approxRamLabel: '6 GB', present: false },
    ],
    higherModel: null,
    installedId: null,
    recommendedId: 'accurate',
    selectedId: null,
    builtInRapid: false,
    allowBoth: true,
    freeDisk: 72_400_000_000,
    diskUsed: 0,
    wifiOnly: true,
    downloading: false,
    progress: 0,
    activeId: '',
    error: '',
    mcpExternal: false,
  };
  const search: SearchModelStatus = {
    present: false,
    bytes: 346_392_202,
    enabled: true,
    downloading: false,
    progress: 0,
    error: '',
    offline: '',
  };

  /** Simulates a download until it is complete or cancelled. */
  function run(work: OnDeviceStatus | SearchModelStatus, tell: () => void, arrive: () => void) {
    Object.assign(work, { downloading: true, progress: 0, error: '' });
    const timer = setInterval(() => {
      if (work.downloading) work.progress = Math.min(1, work.progress + 0.01);
      if (work.downloading && work.progress === 1) {
        work.downloading = false;
        arrive();
      }
      if (!work.downloading) clearInterval(timer);
      tell();
    }, STEP_MS);
  }
  const put = (id: unknown, present: boolean) => {
    const models = onDevice.models.map((model) => (model.id === id ? { ...model, present } : model));
    const kept = models.findLast((model) => model.present)?.id ?? null;
    const chosen = present ? (id as OnDeviceStatus['selectedId']) : kept;
    Object.assign(onDevice, { models, installedId: chosen, selectedId: chosen });
  };

  Object.assign(answers, {
    tavloAiAccess: { enabled: true, reason: 'opt_in' },
    tavloAiOptIn: (enabled: boolean) => ({ enabled, reason: enabled ? 'opt_in' : 'off' }),
    tavloAiUsage: { signedIn: true, allowance: 400, used: 148, localUsed: 12 },
    onDeviceStatus: () => ({ ...onDevice }),
    onDeviceDownload(id: string) {
      if (onDevice.models.some((model) => model.id === id && model.present)) put(id, true);
      else if (!onDevice.downloading) {
        onDevice.activeId = id;
        const tell = () => push('onOnDeviceProgress', { ...onDevice });
        run(onDevice, tell, () => put(id, true));
      }
      return { ...onDevice };
    },
    onDeviceCancel: () => {
      onDevice.downloading = false;
      return true;
    },
    onDeviceDelete(id: string) {
      put(id, false);
      return { ...onDevice };
    },
    searchModelStatus: () => ({ ...search }),
    searchModelDownload() {
      const tell = () => push('onSearchModelProgress', { ...search });
      run(search, tell, () => {
        search.present = true;
      });
      return { ...search };
    },
    searchModelCancel: () => {
      search.downloading = false;
      return true;
    },
  });
}
