import declarations from '../../../../player/src/extensions/vts-runtime-sdk.d.ts?raw';

/** The file with the runtime SDK's types, copied into new runtime extensions. The player keeps it beside its code. */
export const RUNTIME_SDK_TYPINGS_FILENAME = 'vts-runtime-sdk.d.ts';
export const RUNTIME_SDK_TYPINGS_DTS: string = declarations;
