// `npm run dev` starts its parts at once. A studio opened before them would miss its backend, and start again at the first build.
import { existsSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';

const MAIN = new URL('../dist/desktop/main.js', import.meta.url);

const isBackendUp = () =>
  fetch('http://127.0.0.1:3010/healthz').then(
    () => true,
    () => false,
  );

while (!existsSync(MAIN) || !(await isBackendUp())) await sleep(200);
// The build's other files are written beside the main script.
await sleep(500);
