import { createHash, createHmac, randomBytes, randomInt, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';

const deriveKey = promisify(scrypt) as (password: string, salt: Buffer, length: number) => Promise<Buffer>;

function sameBytes(one: Uint8Array, other: Uint8Array) {
  return one.length === other.length && timingSafeEqual(one, other);
}

export const randomToken = (bytes = 32) => randomBytes(bytes).toString('base64url');
export const digest = (text: string) => createHash('sha256').update(text).digest('hex');
export const sixDigits = () => String(randomInt(1_000_000)).padStart(6, '0');

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16);
  return `${salt.toString('hex')}:${(await deriveKey(password, salt, 32)).toString('hex')}`;
}

export async function passwordMatches(password: string, stored: string | null): Promise<boolean> {
  const [salt = '', key = ''] = (stored ?? '').split(':');
  const derived = await deriveKey(password, Buffer.from(salt, 'hex'), 32);
  return sameBytes(derived, Buffer.from(key, 'hex'));
}

const part = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url');

export function sign(text: string, secret: string): string {
  return createHmac('sha256', secret).update(text).digest('base64url');
}

export function signatureMatches(text: string, signature: string, secret: string): boolean {
  return sameBytes(Buffer.from(sign(text, secret)), Buffer.from(signature));
}

/** Creates a JSON Web Token, signed with the services' own secret. */
export function makeJwt(claims: Record<string, unknown>, secret: string): string {
  const content = `${part({ alg: 'HS256', typ: 'JWT' })}.${part(claims)}`;
  return `${content}.${sign(content, secret)}`;
}

/** Returns the claims of a token if it was signed here and has not expired, otherwise null. */
export function readJwt(token: string, secret: string): Record<string, unknown> | null {
  const [head = '', body = '', signature = ''] = token.split('.');
  if (!signatureMatches(`${head}.${body}`, signature, secret)) return null;
  const claims = JSON.parse(Buffer.from(body, 'base64url').toString('utf8'));
  return claims.exp * 1000 > Date.now() ? claims : null;
}

const BASE32 = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567';

/** Creates 160 random bits, written in the letters that authenticator apps accept. */
export function newFactorSecret(): string {
  return Array.from(randomBytes(32), (byte) => BASE32[byte & 31]).join('');
}

/** Returns the six digits that an authenticator app shows for this secret at a certain time. */
export function factorCode(secret: string, atMs = Date.now()): string {
  const bits = Array.from(secret, (letter) => BASE32.indexOf(letter).toString(2).padStart(5, '0')).join('');
  const key = Buffer.from((bits.match(/.{8}/g) ?? []).map((byte) => Number.parseInt(byte, 2)));
  const counter = Buffer.alloc(8);
  counter.writeBigUInt64BE(BigInt(Math.floor(atMs / 30_000)));
  const mac = createHmac('sha1', key).update(counter).digest();
  const start = (mac.at(-1) ?? 0) & 15;
  return String((mac.readUInt32BE(start) & 0x7fffffff) % 1_000_000).padStart(6, '0');
}

/** Also accepts the codes before and after the current one, because clocks differ and people type slowly. */
export function factorCodeMatches(secret: string, code: string): boolean {
  const given = Buffer.from(code.replace(/\s/g, ''));
  return [-30_000, 0, 30_000].some((offset) => sameBytes(Buffer.from(factorCode(secret, Date.now() + offset)), given));
}
