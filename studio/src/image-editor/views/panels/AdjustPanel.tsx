/*
 * Shows the colour adjustments of the current edit: groups of sliders, then two foldouts for the
 * HSL bands and the curves. Values are read from `edit.adjust`, and each control reports a patch
 * that `change` merges back into it. Which foldouts are open and which HSL band is selected are
 * kept in the editor's state, apart from the edit.
 */
import clsx from 'clsx';
import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import {
  ADJUST_GROUPS,
  type AdjustSettings,
  DEFAULT_ADJUST,
  DEFAULT_HSL_CHANNEL,
  HSL_CHANNELS,
  type HslAdjust,
  type HslShift,
  isAdjusted,
  isCurvesActive,
  isHslActive,
  isShifted,
} from '#studio/state/images/adjustments.ts';
import { useEditor, useEditorState, useTexts } from '../context.ts';
import { ResetRow, Slider, Tile } from './controls.tsx';
import { CurveEditor } from './CurveEditor.tsx';

/**
 * One element serves several places, which React permits because elements are immutable. It marks
 * a group or foldout whose values differ from the defaults.
 */
const MARKER = <i className="image-dot bg-accent" />;

export function AdjustPanel() {
  const editor = useEditor();
  const t = useTexts('image_node.adjust_panel');
  const name = useTexts('imageNode.editorConstants');
  const adjust = useEditorState(({ edit }) => edit.adjust);
  // Merges into the edit passed to the callback, not into the rendered `adjust`, so a patch of one
  // setting leaves the others as they are at that moment. The merge is shallow: `hsl` and `curves`
  // are replaced whole, so their editors must report complete objects.
  const change = (patch: Partial<AdjustSettings>) =>
    editor.change((edit) => ({ adjust: { ...edit.adjust, ...patch } }));
  return (
    <>
      <ResetRow
        hint={t('slider_hint', '滑块实时预览，双击单项重置')}
        label={t('reset_all', '全部复位')}
        isSet={isAdjusted(adjust)}
        onReset={() => editor.change({ adjust: DEFAULT_ADJUST })}
      />
      {ADJUST_GROUPS.map(({ id, label, sliders }) => (
        <section key={id} className="flex flex-col gap-1.5 border-t border-line pt-2.5">
          <h3 className="flex items-center gap-1.5 font-semibold">
            {name(`group_${id}`, label)}
            {sliders.some(({ key }) => adjust[key] !== DEFAULT_ADJUST[key]) && MARKER}
          </h3>
          {sliders.map(({ key, min, max, step, unit, ...slider }) => (
            <Slider
              key={key}
              label={name(key, slider.label)}
              title={t('double_click_reset', '双击重置此项')}
              value={adjust[key]}
              shown={`${adjust[key]}${unit}`}
              range={[min, max, step]}
              neutral={DEFAULT_ADJUST[key]}
              onChange={(value) => change({ [key]: value })}
            />
          ))}
        </section>
      ))}
      <Foldout flag="hslExpanded" title={t('hsl_title', 'HSL 单色调整')} isSet={isHslActive(adjust.hsl)}>
        <HslBands hsl={adjust.hsl} onChange={(hsl) => change({ hsl })} />
      </Foldout>
      <Foldout
        flag="curvesExpanded"
        title={t('curves_title', '曲线（主 / R / G / B）')}
        isSet={isCurvesActive(adjust.curves)}
      >
        <CurveEditor curves={adjust.curves} onChange={(curves) => change({ curves })} />
      </Foldout>
    </>
  );
}

/**
 * Props of a collapsible section whose open state is kept outside the component.
 */
interface FoldoutProps {
  /**
   * Names the boolean field of the editor's state to read and toggle. As the side panel mounts a
   * tab's panel anew on each switch, local state here would be lost.
   */
  flag: 'hslExpanded' | 'curvesExpanded';
  title: string;
  isSet: boolean;
  children: ReactNode;
}

/**
 * The children are mounted only while the section is open, so their local state, such as the
 * channel chosen in the curve editor, starts afresh after each reopening.
 */
function Foldout({ flag, title, isSet, children }: FoldoutProps) {
  const editor = useEditor();
  const isOpen = useEditorState((state) => state[flag]);
  const note = useTexts('image_node.adjust_panel')('save_only_hint', '仅保存时精确生效');
  return (
    <section className="flex flex-col gap-2 border-t border-line pt-2.5">
      <button
        type="button"
        className="flex items-center gap-1.5 whitespace-nowrap"
        aria-expanded={isOpen}
        onClick={() => editor.set({ [flag]: !isOpen })}
      >
        <ChevronRight size={12} className={clsx('flex-none text-muted', isOpen && 'rotate-90')} />
        <span className="font-semibold">{title}</span>
        {isSet && MARKER}
        <span className="ml-auto truncate text-2xs text-faint" title={note}>
          {note}
        </span>
      </button>
      {isOpen && children}
    </section>
  );
}

/**
 * Each entry holds the field of the band's shift, the key of its text and the fallback label.
 */
const HSL_SLIDERS = [
  ['h', 'hue', '色相'],
  ['s', 'saturation', '饱和度'],
  ['l', 'lightness', '明度'],
] as const;

/**
 * Edits one colour band at a time. The tiles choose the band, the three sliders show its shift,
 * and a ring around a swatch tells that this band is shifted, even when another one is selected.
 */
function HslBands({ hsl, onChange }: { hsl: HslAdjust; onChange: (hsl: HslAdjust) => void }) {
  const editor = useEditor();
  const t = useTexts('image_node.adjust_panel');
  const name = useTexts('imageNode.editorConstants');
  const band = useEditorState((state) => state.selectedHslChannel);
  // Builds a complete `hsl` object in which only the selected band changes. With a band at h 0, s
  // 10, l 0, the patch { h: 20 } gives h 20, s 10, l 0. Passing the default channel as the patch
  // is how the reset button works.
  const shift = (patch: Partial<HslShift>) => onChange({ ...hsl, [band]: { ...hsl[band], ...patch } });
  return (
    <>
      <div className="grid grid-cols-6 gap-1">
        {HSL_CHANNELS.map(({ key, label, swatch }) => (
          <Tile
            key={key}
            className="flex-col py-1.5"
            isOn={key === band}
            onClick={() => editor.set({ selectedHslChannel: key })}
          >
            <i
              className={clsx('size-3 rounded-full', isShifted(hsl[key]) && 'ring-2 ring-white')}
              style={{ background: swatch }}
            />
            {name(`hsl_${key}`, label)}
          </Tile>
        ))}
      </div>
      {HSL_SLIDERS.map(([part, key, label]) => (
        <Slider
          key={part}
          label={t(key, label)}
          value={hsl[band][part]}
          shown={String(hsl[band][part])}
          range={[-100, 100, 1]}
          neutral={0}
          onChange={(value) => shift({ [part]: value })}
        />
      ))}
      {isShifted(hsl[band]) && (
        <StudioButton size="compact" onClick={() => shift(DEFAULT_HSL_CHANNEL)}>
          {t('reset_current_channel', '复位当前单色')}
        </StudioButton>
      )}
    </>
  );
}
