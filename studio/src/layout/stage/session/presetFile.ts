import { EMPTY_UNIVERSAL_STAGE } from '#core';
import { isPlainObject, type RawRecord, type UniversalStageData } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { getProjectBridge, isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { parseStage, type StageUpdater } from '#studio/state/stages/stageData.ts';
import type { StageTarget } from '#studio/state/view/viewState.ts';
import { presetWrites } from './presetWrites.ts';

/** A stage that lies in a file of its own. Every edit counts at once and is written behind the one before. */
export class PresetFile {
  stage: UniversalStageData = EMPTY_UNIVERSAL_STAGE;
  loadError: string | null = null;
  /** The whole file, of which only this stage is ever replaced. */
  #payload: RawRecord | null = null;
  #lastWrite: Promise<void> = Promise.resolve();
  readonly #path: string;
  /** Ending presets hold a stage for each ending. */
  readonly #variant: string | null;

  constructor({ presetFilePath, targetId, presetKind, endingVariant = 'failure' }: StageTarget) {
    this.#path = presetFilePath ?? targetId;
    this.#variant = presetKind === 'ending' ? endingVariant : null;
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
      const payload: unknown = JSON.parse(text);
      if (!isPlainObject(payload))
        throw new Error(translate('stage.preset.presets_file_cant', '预制件文件无法读取或格式无效'));
      const stored = this.#variant ? endingStagesOf(payload)[this.#variant] : payload.stage;
      if (stored != null) this.stage = parseStage(stored);
      this.#payload = payload;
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
    const text = JSON.stringify((this.#payload = { ...this.#payload, ...fields }), null, 2);
    this.stage = stage;
    this.#lastWrite = presetWrites(this.#path, () => getProjectBridge().writeTextFile(this.#path, text));
    this.#lastWrite.catch((error: unknown) =>
      notify('error', translate('stage.preset.preset_couldnt_saved_2', '保存预制件修改失败'), {
        id: 'preset-write-error',
        description: errorText(error),
      }),
    );
  }

  /** Settles when the last write does, and rejects when that has failed. */
  async saveEdits(): Promise<void> {
    if (!this.isReady)
      throw new Error(this.loadError ?? translate('stage.preset.preset_still_loading', '预制件尚未加载完成'));
    await this.#lastWrite;
  }
}

const endingStagesOf = ({ endingStage }: RawRecord): RawRecord => (isPlainObject(endingStage) ? endingStage : {});
