import { EMPTY_UNIVERSAL_STAGE } from '#core';
import { isPlainObject, type RawRecord, type UniversalStageData } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { getProjectBridge, isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import type { OpenWork } from '#studio/state/document/openWork.ts';
import { remapDetachedReferences } from '#studio/state/export/assetReferences.ts';
import { versionOf } from '#studio/state/files/changeText.ts';
import { keepOriginal } from '#studio/state/files/originals.ts';
import { toPosixRelative } from '#studio/state/files/projectPaths.ts';
import { followReference, type PathChange } from '#studio/state/files/renamedPaths.ts';
import { parseStage, type StageUpdater } from '#studio/state/stages/stageData.ts';
import type { StageTarget } from '#studio/state/view/viewState.ts';
import { presetWrites, unwrittenPresets } from './presetWrites.ts';

/** A stage in a file of its own. Edits take effect at once, and are written one after the other. */
export class PresetFile {
  stage: UniversalStageData = EMPTY_UNIVERSAL_STAGE;
  loadError: string | null = null;
  /** The whole file. Edits replace one stage in it. */
  #payload: RawRecord | null = null;
  /** The text at opening, which the first write keeps as a backup, since presets have no undo. */
  #opened: string | null = null;
  /** The text that the file is known to hold. */
  #written = '';
  readonly #projectRoot: string;
  readonly #path: string;
  /** The ending whose stage is edited; null for a preset without endings. */
  readonly #variant: string | null;

  constructor(
    { presetFilePath, targetId, presetKind, endingVariant = 'failure' }: StageTarget,
    readonly work: OpenWork,
  ) {
    this.#projectRoot = work.projectRoot ?? '';
    this.#path = presetFilePath ?? targetId;
    this.#variant = presetKind === 'ending' ? endingVariant : null;
  }

  /** Whether the file holds only a good ending, which is then opened instead of an empty bad one. */
  get holdsOnlyVictory(): boolean {
    const { victory, failure } = endingStagesOf(this.#payload ?? {});
    return this.#variant !== null && victory != null && failure == null;
  }

  get isReady(): boolean {
    return this.#payload !== null;
  }

  async load(isStillOpen: () => boolean): Promise<void> {
    try {
      if (!isDesktopRuntime())
        throw new Error(translate('stage.preset.presets_can_edited', '预制件编辑仅支持桌面端工程文件'));
      const text = await presetWrites(this.#path, () => getProjectBridge().readTextFileIfExists(this.#path));
      if (!text)
        throw new Error(translate('stage.preset.presets_file_gone', '预制件文件不存在：{path}', { path: this.#path }));
      const unwritten = [...unwrittenPresets].find((preset) => preset.#path === this.#path);
      const payload: unknown = unwritten ? unwritten.#payload : JSON.parse(text);
      if (!isPlainObject(payload))
        throw new Error(translate('stage.preset.presets_file_cant', '预制件文件无法读取或格式无效'));
      const stored = this.#variant ? endingStagesOf(payload)[this.#variant] : payload.stage;
      if (stored != null) this.stage = parseStage(stored);
      this.#opened = unwritten ? unwritten.#opened : text;
      this.#written = unwritten ? unwritten.#written : text;
      this.#payload = payload;
      if (unwritten) {
        unwrittenPresets.delete(unwritten);
        unwrittenPresets.add(this);
      }
    } catch (error) {
      this.loadError = errorText(error);
      if (isStillOpen())
        notify('error', translate('stage.preset.preset_cant_opened', '打开预制件失败'), {
          description: this.loadError,
        });
    }
  }

  update(updater: StageUpdater): void {
    if (!this.#payload) return;
    const stage = updater(this.stage);
    if (stage === this.stage) return;
    const fields = this.#variant
      ? { endingStage: { ...endingStagesOf(this.#payload), [this.#variant]: stage } }
      : { stage };
    this.#payload = { ...this.#payload, ...fields };
    this.stage = stage;
    unwrittenPresets.add(this);
    this.saveEdits().catch((error: unknown) =>
      notify('error', translate('stage.preset.preset_couldnt_saved_2', '保存预制件修改失败'), {
        id: 'preset-write-error',
        description: errorText(error),
      }),
    );
  }

  /** The file's path in the work, and the text that the file should hold. */
  get edited(): [path: string, text: string] {
    return [toPosixRelative(this.#path, this.#projectRoot), JSON.stringify(this.#payload, null, 2)];
  }

  /** Writes the edits that the file lacks. Those of a closed work are dropped: the author knew they weren't saved. */
  async #write(): Promise<void> {
    if (!this.work.current) unwrittenPresets.delete(this);
    if (!unwrittenPresets.has(this)) return;
    const payload = this.#payload;
    const [path, text] = this.edited;
    if (this.#opened !== null) await keepOriginal(this.#projectRoot, path, this.#opened);
    this.#opened = null;
    await getProjectBridge().writeTextFile(this.#path, text, undefined, versionOf(this.#written));
    this.#written = text;
    if (payload === this.#payload) unwrittenPresets.delete(this);
  }

  /** Puts new names of renamed and moved files into the open stage. The file itself gets them like all presets. */
  followMovedFiles(changes: readonly PathChange[]): void {
    if (!this.#payload) return;
    const follow = <T>(value: T): T => remapDetachedReferences(value, (file) => followReference(file, changes));
    const written: unknown = JSON.parse(this.#written);
    const followed = follow(written);
    if (followed !== written) this.#written = JSON.stringify(followed, null, 2);
    this.#payload = follow(this.#payload);
    this.stage = follow(this.stage);
  }

  /** Writes the edits that the file lacks. Rejects when that isn't possible. */
  async saveEdits(): Promise<void> {
    if (!this.isReady)
      throw new Error(this.loadError ?? translate('stage.preset.preset_still_loading', '预制件尚未加载完成'));
    await presetWrites(this.#path, () => this.#write());
  }
}

const endingStagesOf = ({ endingStage }: RawRecord): RawRecord => (isPlainObject(endingStage) ? endingStage : {});

/** The note for authors that edits of presets can't be undone. */
export const presetUndoNote = (): string =>
  translate('stage.action.preset_no_undo', '预制件的修改不能撤销。打开时的版本保留在作品文件夹的 {folder} 中。', {
    folder: '.HV/originals',
  });
