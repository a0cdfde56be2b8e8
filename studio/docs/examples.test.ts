/*
 * Gathers the code examples of the extension documents and the gallery into one map from path to
 * text, then puts them to two tests. The first bundles each entry straight from the map, without
 * writing the examples to disk. The second writes them all to a temporary folder and type-checks
 * them there together.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { execa } from 'execa';
import { expect, onTestFinished, test } from 'vitest';
import { bundleExtensionEntry } from '#studio/extensibility/compile/editorBundle.ts';
import { compileRuntimeExtension } from '#studio/extensibility/compile/runtimeBundle.ts';
import { readRuntimeArtifactViews } from '#studio/extensibility/compile/viewDeclarations.ts';
import { extensionSdkDocs } from '#studio/layout/extension-help/documents.ts';
import { buildCodeSample } from '#studio/layout/extension-help/gallery/codeSamples.ts';
import { INITIAL_PARAMETERS, NAV_ITEMS } from '#studio/layout/extension-help/gallery/entries.ts';
import { readRuntimeManifest } from '#studio/state/files/runtimeManifest.ts';

const ROOT = fileURLToPath(new URL('../..', import.meta.url));

/** A fence names its file after its language, as in "ts game/index.ts". One that doesn't is a module by itself. */
const examples = new Map([
  ...extensionSdkDocs.flatMap(({ id, content }) =>
    [...content.matchAll(/^```(\w+) ?(.*)\n([^]*?)^```/gm)].map(
      ([, language, path, text], index) => [path || `${id}-${index}/index.${language}`, text!] as const,
    ),
  ),
  ...[INITIAL_PARAMETERS, { ...INITIAL_PARAMETERS, disabled: true, textLabel: "it's \\" }].flatMap(
    (parameters, index) =>
      NAV_ITEMS.map(({ id }) => [`gallery-${id}-${index}/index.tsx`, buildCodeSample(id, parameters)] as const),
  ),
]);

test('every example of the documents and the gallery compiles in the studio', async () => {
  // Only index files are entries. Other examples, such as manifests, are reached through read.
  const entries = [...examples.keys()].filter((path) => /\/index\.tsx?$/.test(path));
  // Shows that the file names on the fences were understood; without them, the documents' examples
  // would be standalone modules with no manifest.
  expect(entries).toContain('tap/index.ts');
  for (const path of entries) {
    const [folder, entry] = path.split('/') as [string, string];
    // Looks only in the entry's own folder, and gives null for a file that no example has.
    const read = async (file: string) => examples.get(`${folder}/${file}`) ?? null;
    const manifest = JSON.parse((await read('manifest.json')) ?? '{}') as { id: string; runtime?: object };
    // A manifest with a runtime decides which entry is compiled. Without one, the text does:
    // naming the runtime SDK makes it a runtime extension, anything else an editor one. Nothing is
    // expected of the results, so the test fails when a call throws.
    if (manifest.runtime) {
      await compileRuntimeExtension(readRuntimeManifest(manifest).runtime.entry, read);
      readRuntimeArtifactViews(examples.get(path)!, manifest.id);
    } else if (examples.get(path)!.includes('vts-runtime-sdk')) await compileRuntimeExtension(entry, read);
    else await bundleExtensionEntry(entry, read);
  }
});

test('and keeps to the declarations that extensions are given', async () => {
  // Inside the repository, where the packages that the examples name are found.
  mkdirSync(join(ROOT, '.cache'), { recursive: true });
  // Must lie two levels below the root, as the "../../" paths of the config count on it. The
  // random ending keeps runs apart.
  const folder = mkdtempSync(join(ROOT, '.cache/examples-'));
  // Registered before anything is written, so the folder also goes when the check fails.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const [path, text] of examples) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  // Null takes back a build info file that the extended config may name, since nothing is to be
  // kept from this run. allowJs lets examples in JavaScript be included.
  const config = {
    extends: '../../studio/starters/tsconfig.json',
    compilerOptions: { incremental: false, tsBuildInfoFile: null, allowJs: true },
    include: ['.', '../../studio/src/extensibility/typings/*.d.ts', '../../player/src/extensions/*.d.ts'],
  };
  writeFileSync(join(folder, 'tsconfig.json'), JSON.stringify(config));
  // With reject off, type errors don't throw here; their text reaches the expectation below, which
  // then shows it. An empty output means no errors.
  const { all } = await execa('vue-tsc', ['-p', folder], {
    preferLocal: true,
    localDir: ROOT,
    all: true,
    reject: false,
  });
  expect(all).toBe('');
});
