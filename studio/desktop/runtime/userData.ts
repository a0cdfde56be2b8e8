import { homedir } from 'node:os';
import { join } from 'node:path';

export const NAME = 'Vantoro.AI Studio';

/** Where the studio keeps what belongs to the user, outside test runs. */
export const usualUserDataFolder = (): string => join(settingsFolder(), NAME);

export function settingsFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support');
  if (process.platform === 'win32') return process.env.APPDATA ?? join(homedir(), 'AppData/Roaming');
  return process.env.XDG_CONFIG_HOME ?? join(homedir(), '.config');
}
