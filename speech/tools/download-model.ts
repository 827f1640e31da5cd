import { downloadAtomically, type FileProof } from '../../core/download-atomically';
import { follow } from './download-sources';

type Following = Parameters<typeof follow>[2];

const WRONG_FILE = 'The download of Tavlo AI did not match its checksum, so it was not installed.';

/** Downloads a model for the speech tools. */
export const downloadModel = (address: string, path: string, proof: FileProof, following?: Following) =>
  downloadAtomically(path, proof, {
    fetch: (part, resume) => follow(address, part, { ...following, resume }),
    wrongFile: WRONG_FILE,
    signal: following?.signal,
  });
