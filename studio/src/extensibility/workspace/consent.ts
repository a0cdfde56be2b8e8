/**
 * An editor extension runs with all of the studio's rights, and a work from somebody else may bring one. It stays off until
 * this user has said yes. That yes is kept outside the project, whose folder travels.
 */
import { readStoredText, storeText } from '#studio/platform/storedText.ts';

const keyOf = (projectRoot: string, id: string) =>
  `halvenor:ext_dev_consent:${JSON.stringify([projectRoot.replaceAll('\\', '/'), id])}`;

export const hasDevExtensionConsent = (projectRoot: string, id: string): boolean =>
  readStoredText(keyOf(projectRoot, id)) === 'yes';

export const grantDevExtensionConsent = (projectRoot: string, id: string): void =>
  storeText(keyOf(projectRoot, id), 'yes');
