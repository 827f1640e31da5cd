import type { DiarizeEngine } from '../../core/lite-pipeline';

/** An archive with a speaker tool, as its maker publishes it. */
export type SpeakerPackage = { file: string; sha256: string };

/** The packages of each engine, by system and processor. */
type SpeakerPackages = Record<DiarizeEngine, Record<string, SpeakerPackage>>;

/** The names and checksums change with each release. `DOWNLOAD_SOURCES` has the versions. */
export const SPEAKER_PACKAGES: SpeakerPackages = {
  onnx: {
    'win32-arm64': {
      file: 'sherpa-onnx-v1.13.8-win-arm64-shared-MT-Release-no-tts.tar.bz2',
      sha256: '29a864324e658bef2a8b83bd3e12adae8b415a5a232d83902030e8c6efa37dbc',
    },
    'win32-x64': {
      file: 'sherpa-onnx-v1.13.8-win-x64-shared-MT-Release-no-tts.tar.bz2',
      sha256: '4b0a94f7b5c606b1b64a19a831c2127559e4b3d34e195465ebc7be73d9ed4783',
    },
    'darwin-arm64': {
      file: 'sherpa-onnx-v1.13.8-osx-arm64-shared-no-tts.tar.bz2',
      sha256: '91b96512c4fa1960f8a9ed5360a6c8dda53a4b5015d0590244f14086a234557a',
    },
    'darwin-x64': {
      file: 'sherpa-onnx-v1.13.8-osx-x64-shared-no-tts.tar.bz2',
      sha256: '03fd4cffd98b239d74b9253c270ff637661adb4d51a5a6c9e1f7486e48306db3',
    },
    'linux-x64': {
      file: 'sherpa-onnx-v1.13.8-linux-x64-shared-no-tts.tar.bz2',
      sha256: 'd0f96c8b65c6cd0974fada22737e337de81bc8cd2abbec2e39caf358b1eec5fc',
    },
  },
  nemotron3: {
    'win32-x64': {
      file: 'nemo-speech-0.2.0-windows-x86_64-cpu.zip',
      sha256: '82c80451086e86194aba9af19f800da77cd66d1c28d993d0efceffd6cdb49bb8',
    },
    'darwin-arm64': {
      file: 'nemo-speech-0.2.0-macos-aarch64-metal.tar.gz',
      sha256: '5cb02ba7c04f0b5585ce5cde9c830be5f0b7dfb4c83083c500109c381b4f2da9',
    },
    'darwin-x64': {
      file: 'nemo-speech-0.2.0-macos-x86_64-cpu.tar.gz',
      sha256: 'd52c318d8197511d4f7eee02bcf05511f7e91b300555a130b562e571695a0f39',
    },
    'linux-x64': {
      file: 'nemo-speech-0.2.0-linux-x86_64-cpu.tar.gz',
      sha256: 'f396057150f1b774935c7414fd32ebc04195a795a34120d78d8c9ecefa1b7507',
    },
    'linux-arm64': {
      file: 'nemo-speech-0.2.0-linux-aarch64-cpu.tar.gz',
      sha256: 'ac50694d4729f9eae390a9851d38f51269d9af9829b535325539090a3b95c787',
    },
  },
};
