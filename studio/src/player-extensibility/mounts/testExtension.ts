/*
 * Builds a small extension record for tests and parses it with the schema, so a test that passes
 * an invalid member fails here.
 */
import { type PloqRuntimeExtension, PloqRuntimeExtensionSchema } from '#schema';

/** A compiled extension for tests, with made-up digests. */
export function createTestExtension(
  id: string,
  viewIds: readonly string[],
  parts: Partial<Omit<PloqRuntimeExtension, 'source'>> & { name?: string } = {},
): PloqRuntimeExtension {
  // `name` goes into the manifest's text only. The other members are spread last below and so
  // replace the basic ones.
  const { name = id, ...members } = parts;
  const digest = '0'.repeat(64);
  const manifest = { encoding: 'utf8', content: JSON.stringify({ id, name }) };
  return PloqRuntimeExtensionSchema.parse({
    id,
    version: '1.0.0',
    code: 'export {};',
    digest,
    views: viewIds.map((viewId) => ({ id: viewId, slot: 'interaction' })),
    source: { channel: 'dev', entry: 'main.ts', files: { 'manifest.json': manifest }, digest },
    ...members,
  });
}
