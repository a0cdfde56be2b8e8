/** Presets are stages kept as files in the project folder, to be inserted elsewhere. */
import { type EndingType, isRawRecord, type RawRecord, type UniversalStageData } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { getProjectBridge, isDesktopRuntime, sanitizeItemName } from '#studio/platform/desktopBridge.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { followInFile } from '#studio/state/files/followInFile.ts';
import { joinProjectRelativePath } from '#studio/state/files/projectPaths.ts';
import type { PathChange } from '#studio/state/files/renamedPaths.ts';
import { presetWrites } from '../session/presetWrites.ts';

const STAGE_PRESETS = { folderName: '舞台交互预制件', suffix: '.stage-preset.json', defaultName: '预制件' };
const ENDING_PRESETS = { folderName: '结局预制件', suffix: '.ending-preset.json', defaultName: '结局预制件' };
type PresetFamily = typeof STAGE_PRESETS;

export interface StagePresetEntry {
  filePath: string;
  name: string;
  createdAt: number;
  /** The stage as it is stored, which may be old or written by hand. */
  stage: RawRecord;
}

/** Lists the presets for stages, the newest first. */
export const listStagePresets = (projectRoot: string): Promise<StagePresetEntry[]> =>
  listPresets(projectRoot, STAGE_PRESETS, ({ stage }) => isRawRecord(stage) && Array.isArray(stage.entities) && stage);

/** The presets that have a stage for this ending, the newest first. */
export const listEndingPresets = (projectRoot: string, variant: EndingType): Promise<StagePresetEntry[]> =>
  listPresets(projectRoot, ENDING_PRESETS, ({ endingStage }) => isRawRecord(endingStage) && endingStage[variant]);

/** Puts the new names of renamed and moved files into all presets. */
export async function followMovedFiles(projectRoot: string, changes: readonly PathChange[]): Promise<void> {
  for (const family of [STAGE_PRESETS, ENDING_PRESETS]) {
    for (const { path } of await presetFilesOf(projectRoot, family))
      await presetWrites(path, () => followInFile(path, changes));
  }
}

async function presetFilesOf(projectRoot: string, { folderName, suffix }: PresetFamily) {
  const folder = await getProjectBridge().readDirTreeIfExists(joinProjectRelativePath(projectRoot, folderName));
  return folder?.isDir ? folder.children.filter(({ name, isDir }) => !isDir && name.endsWith(suffix)) : [];
}

async function listPresets(projectRoot: string, family: PresetFamily, stageOf: (file: RawRecord) => unknown) {
  const entries: StagePresetEntry[] = [];
  if (!isDesktopRuntime()) return entries;
  for (const { name, path } of await presetFilesOf(projectRoot, family)) {
    const file = readJsonRecord(await presetWrites(path, () => getProjectBridge().readTextFileIfExists(path)));
    const stage = stageOf(file);
    if (!isRawRecord(stage)) continue;
    entries.push({
      filePath: path,
      name: (typeof file.name === 'string' && file.name) || name.slice(0, -family.suffix.length),
      createdAt: typeof file.createdAt === 'number' ? file.createdAt : 0,
      stage,
    });
  }
  return entries.toSorted((a, b) => b.createdAt - a.createdAt);
}

/** Reads a JSON record. Gives an empty one for anything else, since other files in the folder are no presets. */
function readJsonRecord(text: string | null): RawRecord {
  const value = parseJson(text);
  return isRawRecord(value) ? value : {};
}

export const saveStagePreset = (projectRoot: string, name: string, stage: UniversalStageData): Promise<void> =>
  savePreset(projectRoot, STAGE_PRESETS, name, { stage });

export const saveEndingPreset = (
  projectRoot: string,
  name: string,
  { victory, failure }: Partial<Record<EndingType, UniversalStageData | undefined>>,
): Promise<void> => savePreset(projectRoot, ENDING_PRESETS, name, { endingStage: { victory, failure } });

/** Replaces dots at the start of a name, since listings omit hidden files. */
const sanitizePresetFileName = (name: string): string =>
  sanitizeItemName(
    name.replace(/^\.+/, (dots) => '_'.repeat(dots.length)),
    '_',
  );

async function savePreset(
  projectRoot: string,
  family: PresetFamily,
  givenName: string,
  content: object,
): Promise<void> {
  if (!isDesktopRuntime()) throw new Error(translate('stage.preset.desktop_only', '预制件写入仅支持桌面端工程文件'));
  const bridge = getProjectBridge();
  const folder = joinProjectRelativePath(projectRoot, family.folderName);
  const name = givenName.trim() || family.defaultName;
  const pathOf = (count: number) =>
    `${folder}/${sanitizePresetFileName(name)}${count > 1 ? `-${count}` : ''}${family.suffix}`;
  // Saves take turns; else two presets of one name would find the same file name free.
  await presetWrites(folder, async () => {
    let count = 1;
    while ((await bridge.readTextFileIfExists(pathOf(count))) !== null) count += 1;
    await bridge.writeTextFile(pathOf(count), JSON.stringify({ name, createdAt: Date.now(), ...content }, null, 2));
  });
}
