// `npm run dev:backend`: the stand-in backend on the port that a development run of the studio asks.
import { fileURLToPath } from 'node:url';
import { runnerImport } from 'vite';

/**
 * Node runs this script directly, while the server is TypeScript, so Vite loads and transforms it.
 */
const { module } = await runnerImport(fileURLToPath(new URL('server.ts', import.meta.url)));
/**
 * The port is fixed here because the studio expects it; without one the backend takes any free
 * port.
 */
const backend = await module.startDevBackend({ port: 3010 });
const { module: sample } = await runnerImport(fileURLToPath(new URL('sampleTemplate.ts', import.meta.url)));
// sampleTemplate first puts the media into this backend's storage, then add lists the work,
// approved by default.
backend.templates.add(sample.sampleTemplate(backend.templates));
console.log(`[dev-backend] ${backend.url}`);
const { password, captcha, code } = module.DEV_SIGN_IN;
console.log(
  `[dev-backend] sign in as "dev" with "${password}", or by any phone number: image ${captcha}, code ${code}`,
);
console.log(`[dev-backend] the key of the asset service is "${module.DEV_ASSET_KEY}"; orders pay themselves`);
console.log(
  `[dev-backend] POST /dev/fault {"fault": ${module.FAULTS.map((fault) => `"${fault}"`).join(' | ')} | null}`,
);
console.log(`[dev-backend] POST /dev/storage-fault {"fault": "${module.STORAGE_FAULTS.join('" | "')}" | null}`);
