// Stores which extension code the user allows to run. A page's own storage reaches the disk seconds later, so a power
// cut could undo a refusal there.
import { join } from 'node:path';
import { createQueue } from '../bridge/queue.ts';
import { writeFileAtomicStrict } from '../project/strictWrite.ts';
import type { DesktopRuntime } from '../runtime/index.ts';
import { readSettings } from '../userSettings.ts';

export function registerAgreementHandlers({ app, channels }: DesktopRuntime): void {
  const file = join(app.userDataFolder, 'extension-agreements.json');
  const inOrder = createQueue();
  const read = async () => ((await readSettings(file)) ?? {}) as Record<string, string>;
  channels.handle('project:read-agreements', () => inOrder(read));
  channels.handle('project:keep-agreement', (_, key, text) =>
    inOrder(async () => writeFileAtomicStrict(file, JSON.stringify({ ...(await read()), [key]: text }, null, 2))),
  );
}
