/*
 * Edits the metadata of the open work in three groups: core data, the story brief and technical
 * data. The rows get their values from the meta passed down by ManifestPane and write through the
 * setters of useManifest, so there is one path by which metadata changes. That path starts from
 * the latest meta inside the edit, skips changes that alter nothing, and lets quick edits of the
 * same field share an undo step. The id row adds a check of its own before it writes.
 */
import { useState } from 'react';
import type { PloqMeta } from '#schema';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { ToggleSwitch } from '#studio/components/inputs/ToggleSwitch.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { WorkAssetPicker } from '#studio/layout/assets/WorkAssetPicker.tsx';
import { withMeta } from '#studio/state/document/metaEdits.ts';
import { useOpenWork, useWork } from '#studio/state/document/openWork.ts';
import { withFields } from '#studio/state/edits/records.ts';
import { cleanBundleId, fromDateTimeLocal, parseGenres, toDateTimeLocal } from './metaFields.ts';

/**
 * The rates the control offers. The values are stored as numbers; the labels are for display.
 */
const RATES = [
  { value: 1.25, label: '1.25x' },
  { value: 1.5, label: '1.5x' },
  { value: 2, label: '2.0x' },
] as const;

/** The work's title, cover, brief and technical data. */
export function ManifestPane() {
  const { text } = useManifest();
  const meta = useWork(({ main }) => main.meta);
  if (!meta) return <p className="panel-empty">{text('empty', '未加载项目')}</p>;
  return (
    <>
      <h3 className="work-settings-heading">{text('section_core', '作品')}</h3>
      <CoreRows meta={meta} />
      <UnityComponent title={text('section_archive', '故事档案')} showChevron defaultCollapsed>
        <BriefRows meta={meta} />
      </UnityComponent>
      <UnityComponent title={text('section_advanced', '高级技术档案')} showChevron defaultCollapsed>
        <TechnicalRows meta={meta} />
      </UnityComponent>
    </>
  );
}

/**
 * Gives the rows their text lookup and setters. The setters differ in two ways: whether they write
 * a top-level field or one inside a nested object, and whether they name a field for merging undo
 * steps.
 */
function useManifest() {
  const { t } = useLanguage();
  const { edit } = useOpenWork();
  /** Changes the work's data. With `typedInto`, quick edits of one field are one undo step. */
  const change = (fields: (latest: PloqMeta) => Partial<PloqMeta>, typedInto?: string) =>
    edit(
      (work) => {
        // The callback gets the meta of the work being edited, not that of the last render. Nested
        // objects such as the brief are therefore extended from their latest state, and a commit
        // in one field keeps what another has just stored.
        const meta = withFields(work.main.meta, fields(work.main.meta));
        // When withFields hands back the same object, the same work is returned too, so a commit
        // without a change builds no new work.
        return meta === work.main.meta ? work : withMeta(work, meta);
      },
      { coalesceKey: typedInto && `meta:${typedInto}` },
    );
  return {
    text: (key: string, fallback: string) => t(`left_sidebar.manifest.${key}`, fallback),
    // For pickers and choices. No field is named, so the merge key is undefined and each choice
    // stands as its own undo step.
    set: (fields: Partial<PloqMeta>) => change(() => fields),
    // Takes the field name first and returns a commit handler for it. The name is also the merge
    // key: type('title') merges under "meta:title", so quick edits of the title don't mix with
    // those of the logline.
    type: (name: 'title' | 'logline' | 'synopsisText' | 'schemaVersion' | 'createdAt') => (value: string) =>
      change(() => ({ [name]: value }), name),
    // Merges into the brief, so fields that aren't passed keep their values. The merge key comes
    // from the names of the passed fields: { tone } gives "meta:tone". Changes to the tone and the
    // audience thus remain separate undo steps.
    setBrief: (fields: Partial<PloqMeta['brief']>) =>
      change(({ brief }) => ({ brief: withFields(brief, fields) }), Object.keys(fields).join()),
    // Merges into the speed setting, so switching it off keeps the chosen rate for when it is
    // switched on again.
    setSpeed: (fields: Partial<PloqMeta['longPressSpeed']>) =>
      change(({ longPressSpeed }) => ({ longPressSpeed: withFields(longPressSpeed, fields) })),
  };
}

interface TextRowProps {
  label: string;
  value: string;
  onCommit: (text: string) => void;
  placeholder?: string;
  /** Makes the field a text area with this number of rows. */
  rows?: number;
  type?: string;
  debounceMs?: number;
}

/**
 * A labelled text field in a property row. The label is also given to the field as its accessible
 * name. Passing rows is what turns the field into a text area; without it the field has a single
 * line.
 */
function TextRow({ label, ...field }: TextRowProps) {
  return (
    <PropertyRow label={label}>
      <DebouncedTextField {...field} ariaLabel={label} textarea={field.rows !== undefined} />
    </PropertyRow>
  );
}

/**
 * The rows that stay in view above the folding groups. Text fields commit through type and pickers
 * through set. The rate can be changed only while long-press speed is on, though the stored rate
 * still shows when it is off.
 */
function CoreRows({ meta }: { meta: PloqMeta }) {
  const { t } = useLanguage();
  const { text, set, type, setSpeed } = useManifest();
  const { enabled, rate } = meta.longPressSpeed;
  const orientation = text('orientation', '屏幕方向');
  const speedTip = text(
    'long_press_speed_tip',
    '播放时按住画面任意位置 0.5 秒进入该倍速，松手恢复原速；倍速中顶部显示指示器',
  );
  return (
    <>
      <TextRow
        label={text('title_label', '作品标题')}
        placeholder={text('title_example', '请输入作品标题')}
        value={meta.title}
        onCommit={type('title')}
      />
      <PropertyRow label={orientation}>
        <RowSelect<PloqMeta['screenOrientation']>
          ariaLabel={orientation}
          value={meta.screenOrientation}
          options={[
            { value: 'portrait', label: t('common.portrait', '竖屏') },
            { value: 'landscape', label: t('common.landscape', '横屏') },
          ]}
          onChange={(screenOrientation) => set({ screenOrientation })}
        />
      </PropertyRow>
      <div title={speedTip} data-hint-anchor="manifest-long-press-speed">
        <PropertyRow label={text('long_press_speed', '长按倍速')} tooltip={speedTip}>
          <ToggleSwitch
            label={text('long_press_speed_enable', '启用长按倍速')}
            checked={enabled}
            onChange={(isOn) => setSpeed({ enabled: isOn })}
          />
          <SegmentedControl
            className="flex-1"
            options={RATES}
            value={rate}
            disabled={!enabled}
            onChange={(next) => setSpeed({ rate: next })}
          />
        </PropertyRow>
      </div>
      <PropertyRow label={text('game_cover', '游戏封面')}>
        <WorkAssetPicker
          kind="images"
          value={meta.gameCoverAssetId}
          emptyLabel={text('no_game_cover', '— 未设置封面 —')}
          onChange={(gameCoverAssetId) => set({ gameCoverAssetId })}
        />
      </PropertyRow>
      <TextRow
        label={text('logline', '作品简介')}
        rows={3}
        placeholder={text('logline_example', '用一句话概括核心卖点与核心冲突...')}
        value={meta.logline}
        onCommit={type('logline')}
      />
    </>
  );
}

/**
 * The rows of the story brief. The synopsis is a field of the meta itself, so it uses type, while
 * the others belong to the nested brief and use setBrief. Genres are stored as a list but edited
 * as one text: two genres are joined with a comma and a space for the field and parsed back into a
 * list on commit.
 */
function BriefRows({ meta }: { meta: PloqMeta }) {
  const { text, type, setBrief } = useManifest();
  const { brief } = meta;
  // The name of the length row, used both as its visible label and for the select. The options
  // store fixed Chinese words whatever language the labels are in, so a translation must change
  // the labels and not the values. The stored value also serves as the placeholder, which gives
  // the select a text to show for a value outside the three options.
  const length = text('length_hint', '故事篇幅');
  return (
    <>
      <TextRow
        label={text('synopsis', '故事梗概')}
        rows={8}
        placeholder={text('synopsis_example', '请输入详细的剧情梗概、大纲简介或背景起承转合设定...')}
        value={meta.synopsisText}
        onCommit={type('synopsisText')}
      />
      {/* Commits only when the field is left; else a pause after a comma would remove the comma. */}
      <TextRow
        label={text('genres', '作品题材')}
        placeholder={text('genres_example', '悬疑, 解谜（逗号分隔）')}
        debounceMs={Infinity}
        value={brief.genres.join(', ')}
        onCommit={(genres) => setBrief({ genres: parseGenres(genres) })}
      />
      <PropertyRow label={text('audience_and_tone', '受众风格')}>
        <span className="prop-status">{text('audience_mark', '众')}</span>
        <DebouncedTextField
          ariaLabel={text('audience_mark', '众')}
          placeholder={text('audience_example', '全年龄')}
          value={brief.audience}
          onCommit={(audience) => setBrief({ audience })}
        />
        <span className="prop-status">{text('tone_mark', '调')}</span>
        <DebouncedTextField
          ariaLabel={text('tone_mark', '调')}
          placeholder={text('tone_example', '暗黑')}
          value={brief.tone}
          onCommit={(tone) => setBrief({ tone })}
        />
      </PropertyRow>
      <PropertyRow label={length}>
        <RowSelect
          ariaLabel={length}
          options={[
            { value: '短片', label: text('length_short', '短片 (Short)') },
            { value: '中篇', label: text('length_medium', '中篇 (Medium)') },
            { value: '长篇', label: text('length_feature', '长篇 (Feature)') },
          ]}
          value={brief.lengthHint}
          placeholder={brief.lengthHint}
          onChange={(lengthHint) => setBrief({ lengthHint })}
        />
      </PropertyRow>
      <TextRow
        label={text('notes', '备注说明')}
        rows={2}
        placeholder={text('notes_example', '可填写一些开发或审核备注信息...')}
        value={brief.notes}
        onCommit={(notes) => setBrief({ notes })}
      />
    </>
  );
}

/**
 * The rows of technical data. The creation time is converted to the form a datetime-local input
 * takes and converted back before it is stored. The version is stored as typed, without a check
 * here.
 */
function TechnicalRows({ meta }: { meta: PloqMeta }) {
  const { text, set, type } = useManifest();
  return (
    <>
      <BundleIdRow bundleId={meta.bundleId} />
      <TextRow label={text('version', '版本号')} value={meta.schemaVersion} onCommit={type('schemaVersion')} />
      <TextRow
        label={text('created_at', '创建时间')}
        type="datetime-local"
        value={toDateTimeLocal(meta.createdAt)}
        onCommit={(time) => type('createdAt')(fromDateTimeLocal(time))}
      />
      <PropertyRow label={text('game_video', '游戏视频')}>
        <WorkAssetPicker
          kind="videos"
          value={meta.gameVideoAssetId}
          emptyLabel={text('no_game_video', '— 未设置视频 —')}
          onChange={(gameVideoAssetId) => set({ gameVideoAssetId })}
        />
      </PropertyRow>
    </>
  );
}

/** Edits the work's id. Commits only when the field is left, since a browser tells works apart by their ids. */
function BundleIdRow({ bundleId }: { bundleId: string }) {
  const { text, set } = useManifest();
  // Both values are set together after each commit: isRefused shows or hides the error, and
  // refusals is the field's key.
  const [{ refusals, isRefused }, setOutcome] = useState({ refusals: 0, isRefused: false });
  const label = text('bundle_id', '项目 ID');
  const commit = (entry: string) => {
    // An entry that comes back unchanged is stored without an error. One that comes back empty is
    // not stored, so the old id stays. One that comes back altered is stored in its cleaned form,
    // and the error still shows, because the id differs from what was typed.
    const id = cleanBundleId(entry);
    if (id) set({ bundleId: id });
    // The count goes up by one with each refusal, from 0 to 1 and then to 2, so a second refusal
    // in a row remounts the field as well. A key made from isRefused would stay the same then and
    // leave the refused text standing. An accepted id adds 0, so the field isn't remounted.
    setOutcome({ refusals: refusals + Number(id !== entry), isRefused: id !== entry });
  };
  return (
    <PropertyRow
      label={label}
      error={isRefused ? text('id_refused', '只能包含字母、数字、下划线和连字符（1-128 位）') : undefined}
    >
      {/* A refused id remounts the field, so that it shows the stored id again. */}
      <DebouncedTextField
        key={refusals}
        ariaLabel={label}
        placeholder={text('bundle_id_placeholder', '输入唯一项目 ID')}
        debounceMs={Infinity}
        value={bundleId}
        onCommit={commit}
      />
    </PropertyRow>
  );
}
