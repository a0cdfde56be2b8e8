/*
 * Shows the selected render target under the shell bar, either in the star chart editor or in a
 * module host frame. `SkinPreview` looks the target up among the views of the snapshot's
 * extensions, selects a fallback when it is given one, and works out the address and settings for
 * the host. It also builds `surfaceKey`, whose change replaces the player page. While the view is
 * mounted, Escape leads back to the blueprint tab.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { activeModuleReplacementSlots, type ModuleTarget } from '#core';
import type { PloqSnapshot } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import {
  buildRenderTargetMenuEntries,
  fallbackRenderTarget,
  type InspectedView,
  listInspectSources,
  resolveInspectViewTarget,
} from '#studio/layout/player-shell/renderTargets.ts';
import { readStoredText, storeText } from '#studio/platform/storedText.ts';
import { moduleInspectorTracker } from '#studio/registries/signals/usageFlags.ts';
import { useOpenWork, useShownWork } from '#studio/state/document/openWork.ts';
import { isKeyOfOthers } from '#studio/state/shortcuts/dispatch.ts';
import { selectRenderTarget, useRenderTarget } from '#studio/state/view/renderTarget.ts';
import { setView } from '#studio/state/view/viewState.ts';
import { ModuleHostFrame, type ModuleHostHandle } from './ModuleHostFrame.tsx';
import { StarChartEditor } from './StarChartEditor.tsx';
import { VIEWPORT_BACKGROUNDS, ViewportShellBar } from './ViewportShellBar.tsx';

/**
 * The name under which the chosen background is stored. Under another name, choices saved so far
 * would no longer be found.
 */
const BACKGROUND_KEY = 'vts-inspect-viewport-bg';

/** Shows one part of the player at a time, as the open work makes it look. */
export function StarChartEditorView() {
  const { t } = useLanguage();
  const snapshot = useShownWork();
  useEffect(() => {
    // Listens in the capture phase, so that a menu or dialog that the key is meant for is still open when
    // `leaveOnEscape` looks for one.
    window.addEventListener('keydown', leaveOnEscape, { capture: true });
    // The capture flag has to match the one given when adding, or the listener would stay on the
    // window.
    return () => window.removeEventListener('keydown', leaveOnEscape, { capture: true });
  }, []);
  if (!snapshot?.chapters.length)
    return <p className="viewport-placeholder">{t('starchart.viewport.no_work', '尚未打开作品，无法预览路径图')}</p>;
  return <SkinPreview snapshot={snapshot} />;
}

/**
 * Leaves for the blueprint tab, unless the key belongs to another shortcut, a field, a frame, or
 * an open dialog or menu. In those cases the event is left untouched.
 */
function leaveOnEscape(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || isKeyOfOthers(event)) return;
  const isTyping =
    event.target instanceof Element && event.target.matches('input, textarea, [contenteditable], iframe');
  if (isTyping || document.querySelector('[role="dialog"], [role="alertdialog"], [role="menu"]')) return;
  event.preventDefault();
  setView({ forceViewportTab: 'blueprint' });
}

/**
 * Takes any text, since both the stored value and a menu pick arrive as plain strings.
 * `Object.hasOwn` keeps inherited names out: 'toString' gives 'neutral', as null and the empty
 * string do.
 */
const toBackground = (stored: string | null) =>
  stored && Object.hasOwn(VIEWPORT_BACKGROUNDS, stored) ? (stored as keyof typeof VIEWPORT_BACKGROUNDS) : 'neutral';

function SkinPreview({ snapshot }: { snapshot: PloqSnapshot }) {
  const { t, lang } = useLanguage();
  const { projectRoot } = useOpenWork();
  const { target, revision, progress } = useRenderTarget();
  const host = useRef<ModuleHostHandle>(null);
  const [background, setBackground] = useState(() => toBackground(readStoredText(BACKGROUND_KEY)));
  const [reloads, setReloads] = useState(0);

  // The list depends on these two fields and not on the whole snapshot, so an edit that keeps both
  // objects does not build it again.
  const { runtimeExtensions, officialExtensions } = snapshot;
  const sources = useMemo(
    () => listInspectSources({ runtimeExtensions, officialExtensions }),
    [runtimeExtensions, officialExtensions],
  );
  const inspected = resolveInspectViewTarget(target, sources);
  // The pane for a game layer edits the settings that new mounts start from. So the preview shows these, not those of
  // an existing mount.
  const template = useMemo(() => {
    // Resolved again here so that the memo depends only on `target` and `sources`. The host frame
    // sends the settings whenever their reference changes, so they should stay the same object
    // between renders.
    const shown = resolveInspectViewTarget(target, sources);
    return shown?.view.slot === 'interaction' ? shown.source.settingsOf(shown.view.id) : undefined;
  }, [target, sources]);
  // Selected in an effect, because shared state must not be written while rendering. Until then
  // this render still works with the old target.
  const fallback = fallbackRenderTarget(target, sources);
  useEffect(() => {
    if (fallback) selectRenderTarget(fallback);
  }, [fallback]);

  // When an extension replaces the star chart, the target 'starchart' becomes 'module:starchart'.
  // That no longer equals 'starchart' below, so the module host shows it in place of the editor.
  const isTakenOver = target === 'starchart' && activeModuleReplacementSlots(snapshot).has('module:starchart');
  const module = isTakenOver ? 'module:starchart' : target;
  // Decides whether the bar offers the Escape button: for an extension's view outside the 'entry'
  // slot, or for one of these two targets.
  const isInPlay = inspected ? inspected.view.slot !== 'entry' : ['controlBar', 'overlayStage'].includes(target);
  // A page keeps its project folder and its language, so a change of either needs a new page.
  const surfaceKey = `${module}-${revision}-${reloads}-${projectRoot}-${lang}`;
  return (
    <div className="skin-preview" data-background={background}>
      <ViewportShellBar
        targets={buildRenderTargetMenuEntries(sources, t)}
        target={target}
        background={background}
        onBackgroundChange={(picked) => {
          storeText(BACKGROUND_KEY, picked);
          moduleInspectorTracker.markViewportBackgroundSwitched();
          setBackground(toBackground(picked));
        }}
        onReload={() => {
          // Going from 0 to 1, for instance, changes `surfaceKey`, and React then mounts a new
          // frame.
          setReloads(reloads + 1);
          moduleInspectorTracker.markViewportReloaded();
        }}
        onEscape={isInPlay ? () => host.current?.dispatchEscape() : undefined}
      />
      {module === 'starchart' ? (
        <StarChartEditor snapshot={snapshot} surfaceKey={surfaceKey} />
      ) : (
        <div className="skin-surface">
          <ModuleHostFrame
            key={surfaceKey}
            ref={host}
            snapshot={snapshot}
            projectRoot={projectRoot}
            settings={template}
            address={{ module, target: moduleTargetOf(inspected, snapshot), progress }}
          />
        </div>
      )}
    </div>
  );
}

/** A view that is mounted on an interaction is shown with that interaction, any other with the whole work. */
function moduleTargetOf(inspected: InspectedView | undefined, { chapters }: PloqSnapshot): ModuleTarget {
  // Takes the first enabled binding that has a node and fits the view. A binding without a
  // `viewId` fits every view of its source.
  const nodeId = inspected?.source.bindings.find(
    (binding) => binding.enabled && binding.nodeId && (!binding.viewId || binding.viewId === inspected.view.id),
  )?.nodeId;
  if (!nodeId) return { kind: 'work' };
  // Gives -1 if no chapter holds the node, and the index is then left out. The test is `>= 0`
  // because 0 is the first chapter.
  const chapterIndex = chapters.findIndex(({ interactions }) => interactions.some(({ id }) => id === nodeId));
  return { kind: 'interaction', nodeId, ...(chapterIndex >= 0 && { chapterIndex }) };
}
