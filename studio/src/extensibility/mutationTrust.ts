import { readStoredText, storeText } from '#studio/platform/storedText.ts';

/** Whether the author is asked before an outside agent runs extension code or changes mounts. */
export type ExtensionMutationTrust = 'confirm' | 'trusted';

const EXT_MUTATION_TRUST_STORAGE_KEY = 'halvenor:ext_mutation_trust';

export const getExtensionMutationTrust = (): ExtensionMutationTrust =>
  readStoredText(EXT_MUTATION_TRUST_STORAGE_KEY) === 'trusted' ? 'trusted' : 'confirm';

export const setExtensionMutationTrust = (trust: ExtensionMutationTrust): void =>
  storeText(EXT_MUTATION_TRUST_STORAGE_KEY, trust);
