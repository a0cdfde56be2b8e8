import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { createRequire } from 'node:module';
import type * as Keyring from '@napi-rs/keyring';
import type { Secrets } from './index.ts';

const ACCOUNT = 'settings key';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** The system's key service keeps one random key; values are encrypted with it (AES-256-GCM: nonce, tag, text). */
export function systemSecrets(service: string): Secrets {
  let found: Buffer | null | undefined;
  const key = () => (found === undefined ? (found = findKey(service)) : found);
  const requireKey = () => {
    const available = key();
    if (!available) throw new Error('The system has no key service');
    return available;
  };
  return {
    get isAvailable() {
      return key() !== null;
    },
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv('aes-256-gcm', requireKey(), nonce);
      const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), encrypted]);
    },
    decrypt(data) {
      const decipher = createDecipheriv('aes-256-gcm', requireKey(), data.subarray(0, NONCE_BYTES));
      decipher.setAuthTag(data.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
      const text = decipher.update(data.subarray(NONCE_BYTES + TAG_BYTES));
      return Buffer.concat([text, decipher.final()]).toString('utf8');
    },
  };
}

function findKey(service: string): Buffer | null {
  try {
    // The package is loaded on first use: it costs start-up time, and its native part may lack a system library.
    const { Entry } = createRequire(import.meta.url)('@napi-rs/keyring') as typeof Keyring;
    // Not the kernel's keyring, which is emptied when the machine shuts down.
    const entry = new Entry(service, ACCOUNT, { linux: { store: 'secret-service' } });
    const stored = entry.getPassword();
    if (stored) return Buffer.from(stored, 'base64');
    const key = randomBytes(32);
    entry.setPassword(key.toString('base64'));
    return key;
  } catch (error) {
    console.warn('[runtime] no key service, secrets are kept in files of the user alone:', String(error));
    return null;
  }
}
