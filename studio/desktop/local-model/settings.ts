/** The author's own model endpoint. A new key is stored only encrypted, and no page gets a stored key. */
import { join } from 'node:path';
import { DEFAULT_LOCAL_LLM_CONFIG, type LocalLlmConfigInput, type LocalLlmPublicConfig } from '../bridge/localModel.ts';
import { createQueue } from '../bridge/queue.ts';
import { writePrivateFile } from '../project/strictWrite.ts';
import type { Secrets } from '../runtime/index.ts';
import { readSettings } from '../userSettings.ts';

type Stored = Record<string, unknown>;

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

/** Adds a missing scheme: http for IP addresses, names without a dot and `.local` names, https for all others. */
function withScheme(address: string): string {
  if (!address || /^[a-z][a-z\d+.-]*:\/\//i.test(address)) return address;
  const isNearby = /^(?:[\d.]+|\[[^\]]*\]|[^.:/]+|[^:/]+\.local)(?=[:/]|$)/i.test(address);
  return `${isNearby ? 'http' : 'https'}://${address}`;
}

const endpointOf = (record: Stored): Omit<LocalLlmPublicConfig, 'hasKey'> => ({
  source: record.source === 'local' ? 'local' : 'cloud',
  displayName: trimmed(record.displayName) || DEFAULT_LOCAL_LLM_CONFIG.displayName,
  baseUrl: withScheme(trimmed(record.baseUrl)) || DEFAULT_LOCAL_LLM_CONFIG.baseUrl,
  modelId: trimmed(record.modelId),
});

export class LocalModelSettings {
  /** Where there is no key service, a new key lasts no longer than this run. */
  #temporaryKey = '';
  readonly #path: string;
  readonly #secrets: Secrets;
  readonly #inOrder = createQueue();

  constructor(userDataFolder: string, secrets: Secrets) {
    this.#path = join(userDataFolder, 'local-llm.json');
    this.#secrets = secrets;
  }

  read(): Promise<{ config: LocalLlmPublicConfig; key: string }> {
    return this.#inOrder(async () => {
      const stored = (await readSettings(this.#path)) ?? {};
      return { config: this.#toPublic(stored), key: this.#keyOf(stored) };
    });
  }

  save(input: LocalLlmConfigInput): Promise<LocalLlmPublicConfig> {
    return this.#inOrder(async () => {
      const stored = (await readSettings(this.#path)) ?? {};
      const endpoint = endpointOf({
        source: input.source === 'local' || input.source === 'cloud' ? input.source : stored.source,
        displayName: input.displayName ?? stored.displayName,
        baseUrl: input.baseUrl ?? stored.baseUrl,
        modelId: input.modelId ?? stored.modelId,
      });
      const { isAvailable } = this.#secrets;
      // With a key service, the next save encrypts a key that an older studio has stored in plain text.
      const key = trimmed(input.apiKey) || (isAvailable && !stored.apiKeyEnc ? trimmed(stored.apiKeyPlain) : '');
      if (!key) return this.#write({ ...endpoint, apiKeyEnc: stored.apiKeyEnc, apiKeyPlain: stored.apiKeyPlain });
      this.#temporaryKey = isAvailable ? '' : key;
      const apiKeyEnc = isAvailable ? Buffer.from(this.#secrets.encrypt(key)).toString('base64') : undefined;
      return this.#write({ ...endpoint, apiKeyEnc });
    });
  }

  clearKey(): Promise<LocalLlmPublicConfig> {
    return this.#inOrder(async () => {
      this.#temporaryKey = '';
      const stored = await readSettings(this.#path);
      return stored ? this.#write({ ...stored, apiKeyEnc: undefined, apiKeyPlain: undefined }) : this.#toPublic({});
    });
  }

  /** A key that can't be decrypted counts as none, so that the form can replace it. */
  #keyOf({ apiKeyEnc, apiKeyPlain }: Stored): string {
    if (this.#temporaryKey) return this.#temporaryKey;
    if (typeof apiKeyEnc !== 'string' || !this.#secrets.isAvailable) return trimmed(apiKeyPlain);
    try {
      return this.#secrets.decrypt(Buffer.from(apiKeyEnc, 'base64'));
    } catch {
      return '';
    }
  }

  #toPublic(stored: Stored): LocalLlmPublicConfig {
    const view = { ...endpointOf(stored), hasKey: this.#keyOf(stored) !== '' };
    return this.#temporaryKey ? { ...view, keyIsTemporary: true } : view;
  }

  async #write(record: Stored): Promise<LocalLlmPublicConfig> {
    await writePrivateFile(this.#path, `${JSON.stringify(record)}\n`);
    return this.#toPublic(record);
  }
}
