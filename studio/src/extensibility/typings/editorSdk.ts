import declarations from './vts-extension-sdk.d.ts?raw';

/** Written into every extension under development, for the author's code editor. The studio itself never reads it. */
export const EXTENSION_SDK_TYPINGS_FILENAME = 'vts-extension-sdk.d.ts';
export const EXTENSION_SDK_TYPINGS_DTS: string = declarations;
