/*
 * Renders the settings of a button-like sticker and lets its look be written back into the active
 * interaction theme. The look is first resolved against the session's theme layout, and that one
 * resolved result feeds both the appearance rows and the overwrite row. Sticker edits go through
 * the update function, while overwriting a theme edits the whole work. The overwrite runs in two
 * steps: a click records what is to be written, and confirming the dialog writes it.
 */
import { Sparkles } from 'lucide-react';
import { useState } from 'react';
import {
  canOverwriteButtonTheme,
  overwriteThemeButtonStyle,
  type PloqTheme,
  resolveActiveTheme,
  resolveStickerVisual,
  type StageVisualConfig,
} from '#schema';
import { ConfirmDialog } from '#studio/components/dialog/ConfirmDialog.tsx';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { translateReport } from '#studio/i18n/reports.ts';
import { useStageSession } from '#studio/layout/stage/session/session.ts';
import { useOpenWork, useWork } from '#studio/state/document/openWork.ts';
import { useView } from '#studio/state/view/viewState.ts';
import type { StickerSectionProps } from '../../card/edits.ts';
import { Section } from '../../card/rows.tsx';
import { lookOf, StageCommonContainerVisual } from '../look/containerRows.tsx';
import { BackgroundRows, StageButtonAdvancedVisual, TextRows } from './lookRows.tsx';
import { StageTextSourceInspector } from './TextSourceSection.tsx';

/** The settings of buttons, quick-time events and counters. */
export function StageButtonInspector({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  // Used by the overwrite row, both to decide whether its button is enabled and to name the theme
  // in the dialog.
  const theme = useWork((work) => resolveActiveTheme(work.main.themes, 'interaction'));
  const themeLayout = useStageSession((session) => session.themeLayout);
  // The rows show the resolved values instead of only those stored on the sticker, so a sticker
  // that follows the theme still displays a full look.
  const look = lookOf(resolveStickerVisual(entity, themeLayout), update);
  return (
    <>
      <StageTextSourceInspector entity={entity} update={update} />
      <ThemeBondSection entity={entity} update={update} />
      <Section title={t('stage.inspector.group_visual', '外观与材质')}>
        <TextRows {...look} />
        <BackgroundRows {...look} update={update} />
        <StageCommonContainerVisual {...look} />
        <StageButtonAdvancedVisual {...look} />
        <ThemeOverwriteRow name={entity.name} visual={look.visual} theme={theme} />
      </Section>
    </>
  );
}

/** Chooses whether the theme places the sticker, and whether the theme gives it its look. */
function ThemeBondSection({ entity, update }: StickerSectionProps) {
  // Placement and look are independent here: the mode control sends only layoutMode, and the
  // restore button sends only styleInherit. The restore button is hidden while the sticker already
  // follows the theme.
  const { t } = useLanguage();
  // A sticker without a stored mode counts as free. Choosing the mode already shown makes no edit,
  // so free isn't written out needlessly.
  const mode = entity.layoutMode ?? 'free';
  return (
    <div data-hint-anchor="inspector-stage-button-layout">
      <Section title={t('stage.inspector.group_layout_mode', '排版与样式')}>
        <PropertyRow label={t('stage.inspector.layout_mode', '排版模式')}>
          <SegmentedControl<typeof mode>
            options={[
              {
                value: 'layout',
                label: t('stage.inspector.layout_mode_layout', '排版'),
                description: t(
                  'stage.inspector.layout_mode_layout_hint',
                  '所有排版模式按钮共用同一排版块，按「选项风格」的排列布局按顺序统一排位',
                ),
              },
              {
                value: 'free',
                label: t('stage.inspector.layout_mode_free', '自由'),
                description: t(
                  'stage.inspector.layout_mode_free_hint',
                  '自由拖拽摆放；与排版模式互切只换位置来源，样式与尺寸不变',
                ),
              },
            ]}
            value={mode}
            onChange={(layoutMode) => layoutMode !== mode && update({ layoutMode })}
          />
        </PropertyRow>
        <PropertyRow label={t('stage.inspector.style_source', '样式来源')}>
          <span className="prop-status">
            {entity.styleInherit
              ? t('stage.inspector.style_bound', '跟随主题「选项风格」的样式与宽高；改动任一字段自动独立')
              : t('stage.inspector.style_unbound', '已独立于主题样式')}
          </span>
          {!entity.styleInherit && (
            <StudioButton
              size="compact"
              title={t(
                'stage.inspector.style_restore_hint',
                '清空本贴片的样式与尺寸改动，回到跟随「选项风格」（不动文案与位置）',
              )}
              onClick={() => update({ styleInherit: true })}
            >
              {t('stage.inspector.style_restore', '恢复默认')}
            </StudioButton>
          )}
        </PropertyRow>
      </Section>
    </div>
  );
}

/**
 * One overwrite as the author was asked about it: the sticker's name, the look to write and the
 * theme to receive it.
 */
interface Overwrite {
  name: string;
  visual: StageVisualConfig;
  theme: PloqTheme | undefined;
}

/** The theme's name in the studio's language. Works store the basic theme's name in Chinese. */
const nameOf = (theme: PloqTheme | undefined): string => translateReport(theme?.name ?? '');

/**
 * Asks before writing because the change reaches beyond this sticker, to the buttons that follow
 * the theme. The dialog also warns when the look has a gradient, of which the theme keeps only the
 * starting color.
 */
function ThemeOverwriteRow({ name, visual, theme }: Overwrite) {
  const { t } = useLanguage();
  const { edit } = useOpenWork();
  const isInteraction = useView((view) => view.stageContext?.targetType === 'interaction');
  // Set while the dialog is open. It holds the values from the moment of the click, so the
  // question and the write agree even if the props change in between.
  const [asked, setAsked] = useState<Overwrite | null>(null);
  // Being undefined both disables the button and switches its tooltip to the reason.
  const writable = isInteraction && canOverwriteButtonTheme(theme) ? theme : undefined;

  // Works from the request and not from the current props, so what is written is the look the
  // author confirmed.
  const overwrite = (request: Overwrite) => {
    // Closes the dialog first, whether or not the write goes ahead.
    setAsked(null);
    // Set inside the edit callback and read after it, which relies on edit running the callback
    // before it returns.
    let isWritten = false;
    edit((work) => {
      // Another theme may have become active while the question was open.
      const active = resolveActiveTheme(work.main.themes, 'interaction');
      // Returning the same work leaves it as it was. Themes are compared by id, since an edit made
      // while the dialog was open may have replaced the theme's object without making it a
      // different theme.
      if (!active?.layout || active.id !== request.theme?.id) return work;
      isWritten = true;
      // Starts from the theme's present layout, so layout changes made while the dialog was open
      // are kept. Only the look comes from the request.
      const written = { ...active, layout: overwriteThemeButtonStyle(active.layout, request.visual) };
      // Copies just the path down to the changed theme, and the other themes keep their identity.
      // The test against active needs it to be an entry of this same array, not a copy.
      return {
        ...work,
        main: { ...work.main, themes: work.main.themes.map((each) => (each === active ? written : each)) },
      };
    });
    // Stays silent when the write was skipped, so success is never reported for an unchanged
    // theme.
    if (isWritten)
      notify(
        'success',
        t('stage.kinds.now_has_button', '已将「{name}」的按钮样式覆写到自定义主题「{theme}」', {
          name: request.name,
          theme: nameOf(request.theme),
        }),
      );
  };
  return (
    <div className="border-t border-line pt-2">
      <PropertyRow label={t('stage.kinds.theme', '交互主题')}>
        <StudioButton
          size="compact"
          disabled={!writable}
          title={
            writable
              ? t(
                  'stage.kinds.theme_overwrite_hint',
                  '将此按钮当前样式写入「{name}」作为按钮默认样式；所有跟随主题的按钮立即生效，改动过样式的独立贴片不受影响',
                  { name: nameOf(writable) },
                )
              : t('stage.kinds.no_custom_theme', '无激活交互主题时不可覆写')
          }
          onClick={() => setAsked({ name, visual, theme })}
        >
          <Sparkles />
          {t('stage.kinds.save_current_theme', '覆写当前自定义主题')}
        </StudioButton>
      </PropertyRow>
      {asked && (
        <ConfirmDialog
          open
          title={t('stage.kinds.overwrite_custom_theme', '覆写自定义交互主题')}
          message={t('stage.kinds.overwrite_theme_style', '确认使用按钮「{name}」的当前样式覆写主题「{theme}」吗？', {
            name: asked.name,
            theme: nameOf(asked.theme),
          })}
          detail={
            <>
              {t(
                'stage.kinds.theme_overwrite_detail',
                '这会更新主题「选项风格」的按钮默认样式；所有跟随主题的按钮立即生效，已独立的按钮贴片保留各自的样式快照。不会修改其他排版设置。',
              )}
              {asked.visual.backgroundType === 'gradient' && (
                <strong className="mt-2 block">
                  {t('stage.kinds.theme_no_gradient', '主题不支持渐变，只会写入渐变的起始颜色。')}
                </strong>
              )}
            </>
          }
          confirmLabel={t('stage.kinds.overwrite', '确认覆写')}
          cancelLabel={t('common.cancel', '取消')}
          onConfirm={() => overwrite(asked)}
          onCancel={() => setAsked(null)}
        />
      )}
    </div>
  );
}
