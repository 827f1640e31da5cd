import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { IV_SIZE, TAG_SIZE } from './encrypted-container';
import { EncryptionError, errorMessageOf } from './encryption-error';

export const KEY_SIZE = 32;

/** A data key encrypted under a master key. */
type WrappedDek = { iv: Buffer; wrapped: Buffer; tag: Buffer };

export function generateDek(): Buffer {
  return randomBytes(KEY_SIZE);
}

export function wrapDek(dek: Buffer, masterKey: Buffer): WrappedDek {
  const iv = randomBytes(IV_SIZE);
  const cipher = createCipheriv('aes-256-gcm', masterKey, iv);
  const wrapped = Buffer.concat([cipher.update(dek), cipher.final()]);
  return { iv, wrapped, tag: cipher.getAuthTag() };
}

export function unwrapDek({ iv, wrapped, tag }: WrappedDek, masterKey: Buffer): Buffer {
  try {
    const decipher = createDecipheriv('aes-256-gcm', masterKey, iv).setAuthTag(tag);
    return Buffer.concat([decipher.update(wrapped), decipher.final()]);
  } catch (error) {
    throw new EncryptionError('DEK_UNWRAP_FAILED', `Failed to unwrap DEK: ${errorMessageOf(error)}`, error);
  }
}

export function serializeWrappedDek({ iv, wrapped, tag }: WrappedDek): string {
  return Buffer.concat([iv, wrapped, tag]).toString('hex');
}

export function deserializeWrappedDek(text: string): WrappedDek {
  const bytes = Buffer.from(text, 'hex');
  if (bytes.length < IV_SIZE + TAG_SIZE) {
    throw new EncryptionError('INVALID_WRAPPED_DEK', 'Invalid wrapped DEK format');
  }
  const tagStart = bytes.length - TAG_SIZE;
  return {
    iv: bytes.subarray(0, IV_SIZE),
    wrapped: bytes.subarray(IV_SIZE, tagStart),
    tag: bytes.subarray(tagStart),
  };
}
