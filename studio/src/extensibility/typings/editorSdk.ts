import declarations from './vts-extension-sdk.d.ts?raw';

/** The file with the SDK's types, for the author's code editor. New extensions get a copy. */
export const EXTENSION_SDK_TYPINGS_FILENAME = 'vts-extension-sdk.d.ts';
export const EXTENSION_SDK_TYPINGS_DTS: string = declarations;
