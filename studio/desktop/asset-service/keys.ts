/** The keys of the author's outside asset services. Pages list them without their secrets. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createQueue } from '../bridge/queue.ts';
import type { CanvasAssetKey } from '../bridge/records.ts';
import { errorCode, writePrivateFile } from '../project/strictWrite.ts';
import type { Secrets } from '../runtime/index.ts';
import { keepDamaged } from '../userSettings.ts';

const MAX_KEYS = 10;
const MAX_NAME_LENGTH = 60;
const MAX_SECRET_LENGTH = 512;
const PREFIX_LENGTH = 16;

interface StoredKey extends CanvasAssetKey {
  keyEnc?: string;
  /** The secret in plain text, if the system had no key service at the last save. Other users can't read the file. */
  keyPlain?: string;
}

export class AssetServiceKeys {
  readonly #path: string;
  readonly #secrets: Secrets;
  /** One change at a time, since each reads the file and writes all of it back. */
  readonly #inOrder = createQueue();

  constructor(userDataFolder: string, secrets: Secrets) {
    this.#path = join(userDataFolder, 'canvas-asset-keys.json');
    this.#secrets = secrets;
  }

  listCanvasAssetKeys(): Promise<CanvasAssetKey[]> {
    return this.#inOrder(async () => (await this.#loadStored()).map(toPublic));
  }

  addCanvasAssetKey(input: { name?: unknown; baseUrl?: unknown; key?: unknown }): Promise<CanvasAssetKey> {
    return this.#inOrder(async () => {
      const keys = await this.#loadStored();
      if (keys.length >= MAX_KEYS) throw new Error(`最多绑定 ${MAX_KEYS} 把秘钥`);
      const secret = this.#encryptSecret(normalizeKey(input.key));
      const entry: StoredKey = {
        id: `cak-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`,
        name: normalizeKeyName(input.name),
        baseUrl: normalizeBaseUrl(input.baseUrl),
        ...secret,
        createdAt: Date.now(),
        lastUsedAt: null,
      };
      await this.#saveStored([...keys, entry]);
      return toPublic(entry);
    });
  }

  changeCanvasAssetKey({ id, key }: { id?: string; key?: unknown }): Promise<CanvasAssetKey> {
    return this.#patch(id, () => ({ ...this.#encryptSecret(normalizeKey(key)), lastUsedAt: null }));
  }

  updateCanvasAssetKey({ id, name, baseUrl }: { id?: string; name?: unknown; baseUrl?: unknown }) {
    return this.#patch(id, () => ({
      ...(typeof name === 'string' && { name: normalizeKeyName(name) }),
      ...(typeof baseUrl === 'string' && { baseUrl: normalizeBaseUrl(baseUrl) }),
    }));
  }

  markUsed(id: string): Promise<CanvasAssetKey> {
    return this.#patch(id, () => ({ lastUsedAt: Date.now() }));
  }

  removeCanvasAssetKey(id: string): Promise<void> {
    return this.#inOrder(async () => {
      const keys = await this.#loadStored();
      requireEntry(keys, id);
      await this.#saveStored(keys.filter((entry) => entry.id !== id));
    });
  }

  resolveCanvasAssetKeyAuth(id: string): Promise<{ baseUrl: string; secret: string }> {
    return this.#inOrder(async () => {
      const { baseUrl, keyEnc, keyPlain } = requireEntry(await this.#loadStored(), id);
      const secret =
        keyEnc && this.#secrets.isAvailable ? this.#secrets.decrypt(Buffer.from(keyEnc, 'base64')) : keyPlain;
      if (!secret) throw new Error('秘钥已丢失，请重新绑定');
      return { baseUrl, secret };
    });
  }

  #patch(id: string | undefined, changes: () => Partial<StoredKey>): Promise<CanvasAssetKey> {
    return this.#inOrder(async () => {
      const keys = await this.#loadStored();
      const entry = Object.assign(requireEntry(keys, id), changes());
      await this.#saveStored(keys);
      return toPublic(entry);
    });
  }

  #encryptSecret(secret: string): Pick<StoredKey, 'keyPrefix' | 'keyEnc' | 'keyPlain'> {
    const keyEnc = this.#secrets.isAvailable
      ? Buffer.from(this.#secrets.encrypt(secret)).toString('base64')
      : undefined;
    // The prefix is stored in plain text and shown on pages, so it has at most half of the secret.
    const keyPrefix = secret.slice(0, Math.min(PREFIX_LENGTH, secret.length / 2));
    return { keyPrefix, keyEnc, keyPlain: keyEnc ? undefined : secret };
  }

  async #loadStored(): Promise<StoredKey[]> {
    try {
      // Synchronous: waiting for a file thread takes far longer than reading this small file for every download.
      const stored: unknown = JSON.parse(readFileSync(this.#path, 'utf8'));
      if (Array.isArray(stored))
        return stored.filter((entry: Partial<StoredKey> | null) => typeof entry?.id === 'string');
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return [];
      if (!(error instanceof SyntaxError)) throw error;
    }
    await keepDamaged(this.#path);
    await this.#saveStored([]);
    return [];
  }

  async #saveStored(keys: StoredKey[]): Promise<void> {
    // Encrypts the secrets that were stored while the system had no key service.
    for (const entry of keys) if (entry.keyPlain) Object.assign(entry, this.#encryptSecret(entry.keyPlain));
    await writePrivateFile(this.#path, `${JSON.stringify(keys)}\n`);
  }
}

const toPublic = ({ id, name, baseUrl, keyPrefix, createdAt, lastUsedAt }: StoredKey): CanvasAssetKey => ({
  id,
  name,
  baseUrl,
  keyPrefix,
  createdAt,
  lastUsedAt,
});

function requireEntry(keys: StoredKey[], id: string | undefined): StoredKey {
  const entry = keys.find((key) => key.id === id);
  if (!entry) throw new Error('秘钥不存在');
  return entry;
}

function requireText(value: unknown, what: string, maxLength = Infinity): string {
  const text = typeof value === 'string' ? value.trim() : '';
  if (!text) throw new Error(`请填写${what}`);
  if (text.length > maxLength) throw new Error(`${what}过长`);
  return text;
}

const normalizeKey = (key: unknown) => requireText(key, '秘钥', MAX_SECRET_LENGTH);
const normalizeKeyName = (name: unknown) => requireText(name, '秘钥名称', MAX_NAME_LENGTH);

function normalizeBaseUrl(value: unknown): string {
  const typed = typeof value === 'string' ? value.trim().replace(/\/+$/, '') : '';
  const baseUrl = requireText(typed, '画布服务地址');
  if (!URL.canParse(baseUrl)) throw new Error('画布服务地址不合法');
  const { protocol, hostname } = new URL(baseUrl);
  const isLocal = protocol === 'http:' && ['localhost', '127.0.0.1'].includes(hostname);
  if (protocol !== 'https:' && !isLocal) throw new Error('画布服务地址必须是 https（本地调试可用 localhost）');
  return baseUrl;
}
