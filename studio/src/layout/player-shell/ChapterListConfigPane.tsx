/*
 * Lets the author set how the player's chapter list looks: its heading, the shape of the cover
 * frames, how the covers fill them and the colour of the text. The values are read from
 * `snapshot.variables.starMap`. An edit goes as a patch of one key through `change`, which writes
 * it and marks the pane as used. The pane keeps no copy of the values; they come back with the
 * next snapshot. All the fields sit inside `ReplaceablePage`, under the slot `module:chapterList`.
 */
import type { PloqButtonConfig, PloqSnapshot } from '#schema';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { ColorPickerInput } from '#studio/components/inputs/ColorPickerInput.tsx';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useStarMapEdit } from '#studio/layout/star-map/starMapFields.ts';
import { moduleInspectorTracker } from '#studio/registries/signals/usageFlags.ts';
import { ReplaceablePage } from './ReplaceablePage.tsx';
import { ShellPane } from './ShellPane.tsx';

/**
 * `as const` keeps the exact texts as types, so `onChange` hands over one of these five and not
 * just any string. A ratio reads the same in each language and so is its own label.
 */
const RATIOS = (['1:1', '16:9', '4:3', '2:3', '9:16'] as const).map((value) => ({ value, label: value }));

/** The settings of the player's chapter list. Its look is stored with the star map's. */
export function ChapterListConfigPane({ snapshot }: { snapshot: PloqSnapshot }) {
  const { t } = useLanguage();
  // For keys below `chapter_list_config`. The labels that come from the outline's texts are
  // fetched through `t` with their full key.
  const text = (key: string, fallback: string) => t(`left_sidebar.chapter_list_config.${key}`, fallback);
  const editStarMap = useStarMapEdit();
  // `isAdjusting` is passed for the heading and the colour, whose inputs can bring several values
  // in a row. It is left out for the ratio and the fill mode, where one click is a finished
  // choice. The mark comes after the edit, so an edit that throws doesn't count as use.
  const change = (patch: Partial<PloqButtonConfig>, isAdjusting?: boolean) => {
    editStarMap(patch, isAdjusting);
    moduleInspectorTracker.markChapterListConfigUsed();
  };
  const { starMap } = snapshot.variables;
  // This text and the next serve twice, as the visible label of the row and as the accessible name
  // of its input, so the two can't drift apart.
  const title = t('left_sidebar.outline.chapter_panel_title_short', '标题名字');
  const ratio = t('left_sidebar.outline.container_ratio_short', '容器比例');
  return (
    <ShellPane title={text('title', '章节列表配置')} hintAnchor="chapter-list-config-pane">
      <ReplaceablePage snapshot={snapshot} slot="module:chapterList" builtinLabel={text('source_builtin', '章节列表')}>
        <p className="prop-note">
          {text(
            'desc',
            '作用于播放端的章节大纲弹窗；章节按钮在「星路图」（路径图外观）配置；单章节的名称/封面请在「作品与资产 → 章节大纲」右键配置',
          )}
        </p>
        <UnityComponent title={t('left_sidebar.outline.section_chapter_panel', '大纲弹窗')}>
          <PropertyRow label={title}>
            <DebouncedTextField
              ariaLabel={title}
              value={starMap.chapterPanelTitle}
              onCommit={(chapterPanelTitle) => change({ chapterPanelTitle }, true)}
            />
          </PropertyRow>
          <PropertyRow
            label={ratio}
            help={text('ratio_hint', '1:1 = 正方形卡片，其余 = 长方形卡片；决定章节大纲弹窗里每个章节封面容器的比例')}
          >
            <RowSelect
              ariaLabel={ratio}
              options={RATIOS}
              value={starMap.chapterContainerAspectRatio}
              onChange={(chapterContainerAspectRatio) => change({ chapterContainerAspectRatio })}
            />
          </PropertyRow>
          <PropertyRow label={t('left_sidebar.outline.cover_scale_mode_short', '填充方式')}>
            <SegmentedControl<PloqButtonConfig['chapterCoverScaleMode']>
              options={[
                { value: 'cover', label: text('cover', '等比裁剪填满') },
                { value: 'contain', label: text('contain', '等比完整显示') },
              ]}
              value={starMap.chapterCoverScaleMode}
              onChange={(chapterCoverScaleMode) => change({ chapterCoverScaleMode })}
            />
          </PropertyRow>
          <PropertyRow label={t('left_sidebar.outline.cover_text_color_short', '文字颜色')}>
            <ColorPickerInput
              value={starMap.chapterCoverTextColor}
              onChange={(chapterCoverTextColor) => change({ chapterCoverTextColor }, true)}
            />
          </PropertyRow>
        </UnityComponent>
      </ReplaceablePage>
    </ShellPane>
  );
}
