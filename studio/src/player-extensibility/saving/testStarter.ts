import { createMinimalPloqSnapshot, type PloqRuntimeExtension } from '#schema';
import { compileRuntimeExtension } from '#studio/extensibility/compile/runtimeBundle.ts';
import { DEV_EXTENSION_TEMPLATES, type DevExtensionTemplateId } from '#studio/extensibility/starters/catalogue.ts';
import { readRuntimeManifest } from '#studio/state/files/runtimeManifest.ts';
import { carryOver } from './carryOver.ts';
import { buildRecord } from './record.ts';

/** The folder of a new extension, for tests. */
export function starterFiles(templateId: DevExtensionTemplateId, id: string): Record<string, string> {
  const { runtime, buildFiles } = DEV_EXTENSION_TEMPLATES.find((template) => template.id === templateId)!;
  return { 'manifest.json': JSON.stringify({ id, version: '0.0.1', runtime }), ...buildFiles({ id, name: id }) };
}

/** A runtime starter as its first save stores it, for tests. */
export const compileStarter = (templateId: DevExtensionTemplateId, id: string) =>
  compileFolder(starterFiles(templateId, id));

export async function compileFolder(texts: Record<string, string>): Promise<PloqRuntimeExtension> {
  const manifest = readRuntimeManifest(JSON.parse(texts['manifest.json']!));
  const artifact = await compileRuntimeExtension(manifest.runtime.entry, async (path) => texts[path] ?? null);
  const files = Object.entries(texts).map(([path, content]) => [path, { encoding: 'utf8', content }] as const);
  const archive = { directory: `extensions-dev/${manifest.id}`, files: Object.fromEntries(files) };
  const compiled = await buildRecord({ artifact, source: 'dev' }, manifest, archive);
  return carryOver(compiled, undefined, createMinimalPloqSnapshot()).record;
}
