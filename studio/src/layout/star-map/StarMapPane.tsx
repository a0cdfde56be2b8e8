/*
 * Lays out the star map's settings from one model, built from the snapshot and shared through a
 * context. The preset strip and the sections read that model with `useStarMap` and write changes
 * through its setters, so no draft of the settings is held here. The chapter button section and
 * the presets are in view from the start, while the finer sections wait behind a button.
 */
import { ChevronDown, ChevronRight, SlidersHorizontal } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { PloqSnapshot } from '#schema';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { ReplaceablePage } from '#studio/layout/player-shell/ReplaceablePage.tsx';
import { ShellPane } from '#studio/layout/player-shell/ShellPane.tsx';
import { buildStarMapConfigModel, matchPreset, STARMAP_PRESETS } from '#studio/state/star-map/model.ts';
import { StarMapDotSection, StarMapLineSection } from './dotSections.tsx';
import { StarMapMediaSection, StarMapSeekSection, StarMapShadowSection } from './mediaSections.tsx';
import { StarMapChapterButtonSection, StarMapLockedSection, StarMapNodeSection } from './nodeSections.tsx';
import { StarMapContext, useStarMap } from './starMapFields.ts';

/** The settings for how the player draws the work's star map. */
export function StarMapPane({ snapshot }: { snapshot: PloqSnapshot }) {
  const { t } = useLanguage();
  const stored = snapshot.variables.starMap;
  // The model is rebuilt only when the stored settings are another object. Otherwise the context
  // value keeps its identity, and unrelated renders of the pane do not redraw its readers.
  const starMap = useMemo(() => buildStarMapConfigModel(stored), [stored]);
  return (
    <ShellPane title={t('left_sidebar.starmap.title', '路径图外观')}>
      <ReplaceablePage
        snapshot={snapshot}
        slot="module:starchart"
        builtinLabel={t('left_sidebar.starmap.source_builtin', '星路图')}
      >
        <StarMapContext value={starMap}>
          <StarMapChapterButtonSection />
          <PresetStrip />
          <Details />
        </StarMapContext>
      </ReplaceablePage>
    </ShellPane>
  );
}

function PresetStrip() {
  const { t } = useLanguage();
  const { starMap, setItem, text } = useStarMap();
  // The active preset is derived from the settings, not remembered. Once a manual change makes
  // them match no preset, no button is pressed and the heading says that the look is customised.
  const activeId = matchPreset(starMap);
  // Each swatch previews three colours of its preset: the first is the border, the third fills the
  // left half and the second the right half. The hard edge comes from both gradient stops being at
  // 50%.
  return (
    <div className="prop-group">
      <h3 className="work-settings-heading">
        {text('presets', '外观预设')}
        {!activeId && <small>{text('preset_custom', '已自定义')}</small>}
      </h3>
      <div className="look-presets">
        {STARMAP_PRESETS.map(({ id, label, labelKey, swatch: [usual, reached, ground], patch }) => (
          <StudioButton
            key={id}
            title={t(labelKey, label)}
            aria-pressed={id === activeId}
            onClick={() => setItem(patch)}
          >
            <span
              className="look-swatch"
              style={{ borderColor: usual, background: `linear-gradient(90deg, ${ground} 50%, ${reached} 50%)` }}
            />
            {t(labelKey, label)}
          </StudioButton>
        ))}
      </div>
    </div>
  );
}

function Details() {
  const { text } = useStarMap();
  // Local to this mount, so the details are closed again when the pane is reopened. Closing them
  // unmounts the sections; those built on `CollapsibleSection` get their own state back from
  // storage.
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <div className="prop-group">
        <StudioButton
          className={isOpen ? 'text-accent-strong' : undefined}
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          <SlidersHorizontal />
          {text('details', '详细参数微调 (节点/连线/背景)')}
          {isOpen ? <ChevronDown /> : <ChevronRight />}
        </StudioButton>
      </div>
      {isOpen && (
        <>
          <StarMapNodeSection />
          <StarMapLockedSection />
          <StarMapDotSection />
          <StarMapLineSection />
          <StarMapShadowSection />
          <StarMapMediaSection />
          <StarMapSeekSection />
        </>
      )}
    </>
  );
}
