// `npm run dev:backend`: the stand-in backend on the port that a development run of the studio asks.
import { fileURLToPath } from 'node:url';
import { runnerImport } from 'vite';

const { module } = await runnerImport(fileURLToPath(new URL('server.ts', import.meta.url)));
const backend = await module.startDevBackend({ port: 3010 });
console.log(`[dev-backend] ${backend.url}`);
console.log(
  `[dev-backend] POST /dev/fault {"fault": ${module.FAULTS.map((fault) => `"${fault}"`).join(' | ')} | null}`,
);
