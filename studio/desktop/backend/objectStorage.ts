// The object storage that signed addresses point to.
import type { Application } from '../runtime/index.ts';
import { VTS_API_BASE } from './reachability.ts';

/** The storage vendor's public endpoint domain. */
export const VTS_OSS_DOMAIN = process.env.VTS_OSS_DOMAIN ?? 'aliyuncs.com';

/** An invented address for the development backend's storage, in the only domain that address checks accept. */
export const STAND_IN_STORAGE = `https://dev.oss-local.${VTS_OSS_DOMAIN}/`;

export const standInStorageOf = (apiBase = VTS_API_BASE): string => `${apiBase.replace(/\/+$/, '')}/dev/storage/`;

export type StorageFetch = (address: string, init?: RequestInit) => Promise<Response>;

/** Returns a function that maps the stand-in storage's addresses to the development backend in an unpackaged studio. */
export function storageAddresses({ isPackaged }: Pick<Application, 'isPackaged'>, apiBase?: string) {
  return (address: string): string => {
    const isLed = !isPackaged && address.startsWith(STAND_IN_STORAGE);
    return isLed ? standInStorageOf(apiBase) + address.slice(STAND_IN_STORAGE.length) : address;
  };
}

export function storageFetch(app: Pick<Application, 'isPackaged'>, apiBase?: string): StorageFetch {
  const lead = storageAddresses(app, apiBase);
  return (address, init) => fetch(lead(address), init);
}
