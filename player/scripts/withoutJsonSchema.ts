import type { Plugin } from 'vite';

const WRITERS = /[\\/]zod[\\/]v4[\\/]core[\\/](json-schema-processors|to-json-schema)\.js$/;

/** Every zod schema can write itself as JSON Schema, which tree shaking cannot drop and the player never asks for. */
export const withoutJsonSchema = (): Plugin => ({
  name: 'player-without-json-schema',
  apply: 'build',
  transform: {
    filter: { id: WRITERS },
    handler: (code) =>
      [...code.matchAll(/^export (?:const|function) (\w+)/gm)]
        .map(([, name]) => `export const ${name} = () => undefined;`)
        .join('\n'),
  },
});
