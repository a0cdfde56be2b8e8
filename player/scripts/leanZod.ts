import type { Plugin } from 'vite';

/**
 * What every zod schema carries along, which tree shaking cannot drop and the player never uses: writing itself as JSON
 * Schema, reading values that contain themselves, and English messages beside those in which the format reports issues.
 */
const UNUSED = /[\\/]zod[\\/]v4[\\/](core[\\/](json-schema-processors|to-json-schema|memoizer)|locales[\\/]en)\.js$/;

export const leanZod = (): Plugin => ({
  name: 'player-lean-zod',
  apply: 'build',
  transform: {
    filter: { id: UNUSED },
    handler: (code, id) =>
      id.endsWith('en.js')
        ? "export { default } from './zh-CN.js';"
        : [...code.matchAll(/^export (?:const|function) (\w+)/gm)]
            .map(([, name]) => `export const ${name} = () => undefined;`)
            .join('\n'),
  },
});
