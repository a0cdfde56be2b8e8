import type { ApiRequestPayload } from './bridge/records.ts';

type Asked = Pick<ApiRequestPayload, 'url' | 'body' | 'bodyFormData'>;

const MAX_GIVEN = 20_000;
/** The query that pages add to an address to get a thumbnail. */
const SCALED = /[?&]x-oss-process=image\/resize,w_\d+,limit_0\/format,webp\/quality,q_\d+$/;

/**
 * Addresses from the backend and the asset service, such as covers. Pages load them without asking the author. Addresses
 * that a page has sent to the backend before are left out, since a model may have written them.
 */
export class AnsweredAddresses {
  readonly #given = new Set<string>();
  readonly #sent = new Set<string>();

  learn(answer: unknown, asked?: Asked): void {
    if (asked) {
      const query = URL.canParse(asked.url) ? [...new URL(asked.url).searchParams.values()] : [];
      for (const address of addressesIn([query, parsed(asked.body), asked.bodyFormData]))
        if (!this.#given.has(address)) this.#sent.add(address);
    }
    for (const address of addressesIn(typeof answer === 'string' ? parsed(answer) : answer)) {
      if (!this.#sent.has(address)) this.#given.add(address);
    }
    for (const address of this.#given) {
      if (this.#given.size <= MAX_GIVEN) break;
      this.#given.delete(address);
    }
  }

  has(address: string): boolean {
    return this.#given.has(asLoaded(address.replace(SCALED, '')));
  }
}

function parsed(text: unknown): unknown {
  try {
    return JSON.parse(String(text));
  } catch {
    return text;
  }
}

const asLoaded = (address: string): string => new URL(address).href.replace(/#.*/s, '');

function addressesIn(value: unknown): string[] {
  if (typeof value === 'object' && value !== null) return Object.values(value).flatMap(addressesIn);
  return typeof value === 'string' && /^\s*https?:/i.test(value) && URL.canParse(value) ? [asLoaded(value)] : [];
}
