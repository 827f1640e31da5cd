import { createCipheriv, createDecipheriv, createHash } from 'node:crypto';
import type { SecureStorage } from '../platform';

/** Secure storage for tests. Its key is derived from the name of a keyring; null simulates a computer without one. */
export function standInStorage(keyring: string | null): SecureStorage {
  const key = createHash('sha256').update(`${keyring}`).digest();
  const nonce = Buffer.alloc(12);
  return {
    available: () => keyring !== null,
    backend: () => (keyring === null ? 'basic_text' : 'stand-in'),
    encrypt(text) {
      const cipher = createCipheriv('aes-256-gcm', key, nonce);
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([Buffer.from('v11'), cipher.getAuthTag(), body]);
    },
    decrypt(bytes) {
      const decipher = createDecipheriv('aes-256-gcm', key, nonce);
      decipher.setAuthTag(Buffer.from(bytes.subarray(3, 19)));
      return Buffer.concat([decipher.update(bytes.subarray(19)), decipher.final()]).toString('utf8');
    },
  };
}
