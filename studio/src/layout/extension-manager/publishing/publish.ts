/** Publishes an extension: packs it, uploads the package and submits it for review. */
import { deriveExtensionSlotTags, type ExtensionSlotTag } from '#schema';
import { packageDevExtension, runtimeExtensionLabel } from '#studio/extensibility/workspace/devState.ts';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import { type ExtensionManifest, getExtensionsBridge, getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { normalizeSlotTags } from '#studio/player-extensibility/mounts/slots.ts';
import { isOfficialId } from '../marketplace/marketplaceApi.ts';
import type { ExtensionLists } from '../useExtensionLists.ts';
import { extensionSubmissionApi } from './submissionApi.ts';

/**
 * An extension that can be published. `readEntry` and `pack` hide where its files are, so
 * `detectSlotTags` and `publish` work the same for an installed extension and for one in the
 * project.
 */
export interface PublishSource {
  /**
   * The prefix keeps the keys apart when one extension is both installed and under development:
   * `installed:demo` and `dev:demo`.
   */
  key: string;
  label: string;
  manifest: Pick<ExtensionManifest, 'id' | 'name' | 'publisher' | 'version' | 'description' | 'main'>;
  readEntry: () => Promise<string | null>;
  /** Makes the package, and returns its path. */
  pack: () => Promise<string>;
}

/**
 * Lists the installed extensions first, then those of the project. Nothing is read or packed here:
 * both functions of a source run only when called.
 */
export function listPublishSources(
  { projectRoot, installed, devItems }: ExtensionLists,
  t: TranslateFn,
): PublishSource[] {
  const ofUser = installed.map(({ manifest }) => ({
    key: `installed:${manifest.id}`,
    label: t('extensions.publish.of_user', '{name}（已安装 {version}）', {
      name: manifest.name,
      version: manifest.version,
    }),
    manifest,
    readEntry: () => getExtensionsBridge().readMainSource(manifest.id),
    pack: () =>
      getExtensionsBridge().packageInstalledExtension(
        manifest.id,
        projectRoot ? `${projectRoot}/build/extensions` : '',
      ),
  }));
  // Takes the root as a parameter because `projectRoot` may be null, while packing needs a string.
  // The check below calls this only with an open project.
  const ofProject = (root: string) =>
    devItems.map(({ manifest, folderPath }) => ({
      key: `dev:${manifest.id}`,
      label: t('extensions.publish.of_project', '{name}（工程内开发）', { name: runtimeExtensionLabel(manifest) }),
      // A manifest under development may lack fields. Packing then refuses it.
      manifest: { name: '', publisher: '', version: '', description: '', main: '', ...manifest },
      readEntry: () => getProjectBridge().readTextFile(`${folderPath}/${manifest.main}`),
      pack: () => packageDevExtension(root, folderPath),
    }));
  // Official extensions are dropped from both groups at the end, so they can't be chosen as a
  // source.
  return [...ofUser, ...(projectRoot ? ofProject(projectRoot) : [])].filter(
    ({ manifest }) => !isOfficialId(manifest.id),
  );
}

/**
 * Suggests slot tags from the views that the entry file declares. It doesn't reject: a missing
 * entry, a failed read and code that can't be analysed all give an empty list.
 */
export async function detectSlotTags({ manifest, readEntry }: PublishSource): Promise<ExtensionSlotTag[]> {
  try {
    const entry = await readEntry();
    if (!entry) return [];
    // Imported only here, so the compile module is loaded once there is an entry to analyse and
    // not together with this module.
    const { readRuntimeArtifactViews } = await import('#studio/extensibility/compile/index.ts');
    return deriveExtensionSlotTags(readRuntimeArtifactViews(entry, manifest.id));
  } catch {
    // An editor extension declares no views: the author picks the tags by hand.
    return [];
  }
}

export interface PublishForm {
  /**
   * Sent trimmed as the submission's version; `manifest.version` is not used for it.
   */
  version: string;
  /**
   * If this is blank after trimming, the manifest's description is sent instead.
   */
  summary: string;
  description: string;
  changelog: string;
  /** Empty for no category. */
  category: string;
  slotTags: readonly ExtensionSlotTag[];
}

/**
 * The steps depend on each other: the digest needs the package, the upload needs the address from
 * `create`, and `complete` needs the id. An error in one step rejects the promise and skips the
 * rest.
 */
export async function publish({ manifest, pack }: PublishSource, form: PublishForm): Promise<void> {
  const store = getExtensionsBridge();
  const zipPath = await pack();
  // The same digest goes into the registration and the upload, so the package must not be packed
  // again between the two.
  const digest = await store.packageDigest(zipPath);
  const { id, uploadUrl } = await extensionSubmissionApi.create({
    extensionId: manifest.id,
    name: manifest.name,
    publisher: manifest.publisher,
    category: form.category,
    slotTags: normalizeSlotTags(form.slotTags),
    tier: 'standard',
    summary: form.summary.trim() || manifest.description,
    descriptionMd: form.description.trim() || undefined,
    version: form.version.trim(),
    changelog: form.changelog.trim() || undefined,
    entry: manifest.main,
    ...digest,
  });
  await store.uploadPackage({ zipPath, uploadUrl, ...digest });
  // Comes last, so a submission whose upload has failed is not reported as complete.
  await extensionSubmissionApi.complete(id);
}
