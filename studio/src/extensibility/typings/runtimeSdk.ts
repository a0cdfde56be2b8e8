import declarations from '../../../../player/src/extensions/vts-runtime-sdk.d.ts?raw';

/** Written into every runtime extension under development. The player keeps the file beside the code it describes. */
export const RUNTIME_SDK_TYPINGS_FILENAME = 'vts-runtime-sdk.d.ts';
export const RUNTIME_SDK_TYPINGS_DTS: string = declarations;
