/*
 * Turns the current render target into a settings pane. SkinInspector needs a loaded work; it then
 * asks whether the target names an extension, and looks in PANES only if it doesn't.
 * InspectExtensionConfigPane finds the extension, first among the work's own and then among the
 * official ones, and picks the form that can edit its view. The panes get the snapshot as a prop
 * and share no other state here.
 */
import type { ComponentType } from 'react';
import { getOfficialExtension, OFFICIAL_CHAPTERS_ID, OFFICIAL_STARCHART_ID, parseExtensionModuleToken } from '#core';
import { type PloqSnapshot, runtimeExtensionDisplayName } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { StarMapPane } from '#studio/layout/star-map/StarMapPane.tsx';
import { officialName } from '#studio/player-extensibility/mounts/officialTexts.ts';
import { useShownWork } from '#studio/state/document/openWork.ts';
import { useRenderTarget } from '#studio/state/view/renderTarget.ts';
import { ChapterListConfigPane } from './ChapterListConfigPane.tsx';
import { ControlBarConfigPane } from './ControlBarConfigPane.tsx';
import { EntryPageConfigPane } from './EntryPageConfigPane.tsx';
import { EscapeDialogConfigPane } from './EscapeDialogConfigPane.tsx';
import { OverlayConfigPane } from './OverlayConfigPane.tsx';
import { ShellPane } from './ShellPane.tsx';
import { ExtensionViewConfigPage, OfficialInspectConfigPane } from './ViewSettings.tsx';

/**
 * Keys are ids of render targets. Those that `fallbackRenderTarget` can return all have an entry
 * here.
 */
const PANES: Readonly<Record<string, ComponentType<{ snapshot: PloqSnapshot }>>> = {
  starchart: StarMapPane,
  chapterList: ChapterListConfigPane,
  entryPage: EntryPageConfigPane,
  controlBar: ControlBarConfigPane,
  overlayStage: OverlayConfigPane,
  escapeDialog: EscapeDialogConfigPane,
};

/** The settings of the page or view that the skin preview shows. */
export function SkinInspector() {
  const { t } = useLanguage();
  const snapshot = useShownWork();
  const { target } = useRenderTarget();
  if (!snapshot) return <p className="panel-empty">{t('left_sidebar.manifest.empty', '未加载项目')}</p>;
  const token = parseExtensionModuleToken(target);
  if (token) return <InspectExtensionConfigPane snapshot={snapshot} {...token} />;
  // The type of PANES promises a component for any string, but an unlisted target gives undefined
  // at run time, so the star map stands in.
  const Pane = PANES[target] ?? StarMapPane;
  return <Pane snapshot={snapshot} />;
}

interface InspectExtensionConfigPaneProps {
  snapshot: PloqSnapshot;
  extensionId: string;
  /** Null for the extension's first view. */
  viewId: string | null;
}

/**
 * The order of the lookups matters: the work's own extension wins over an official one with the
 * same id, and the two official extensions with panes of their own are caught before the general
 * form.
 */
function InspectExtensionConfigPane({ snapshot, extensionId, viewId }: InspectExtensionConfigPaneProps) {
  const { t } = useLanguage();
  const title = t('left_sidebar.inspect_ext.title', '扩展配置');
  // With views `a` and `b`, a null `viewId` matches both and `find` returns `a`; `b` returns `b`;
  // an unknown id returns undefined.
  const isWanted = ({ id }: { id: string }) => !viewId || id === viewId;
  // `enabled` is not looked at here, unlike in `listInspectSources`, so the settings of a disabled
  // extension can still be shown.
  const extension = snapshot.runtimeExtensions?.find(({ id }) => id === extensionId);
  if (extension) {
    return (
      <ShellPane title={title} subject={runtimeExtensionDisplayName(extension)}>
        <ExtensionViewConfigPage snapshot={snapshot} extension={extension} view={extension.views.find(isWanted)} />
      </ShellPane>
    );
  }
  if (extensionId === OFFICIAL_CHAPTERS_ID) return <ChapterListConfigPane snapshot={snapshot} />;
  if (extensionId === OFFICIAL_STARCHART_ID) return <StarMapPane snapshot={snapshot} />;
  const definition = getOfficialExtension(extensionId);
  // Two cases end in a note: a known definition without the wanted view, and an id with no
  // definition, which then also serves as the subject.
  const view = definition?.views.find(isWanted);
  return (
    <ShellPane title={title} subject={definition ? officialName(t, definition) : extensionId}>
      {definition && view ? (
        <OfficialInspectConfigPane snapshot={snapshot} definition={definition} view={view} />
      ) : (
        <p className="prop-note">
          {definition
            ? t('left_sidebar.inspect_ext.official_missing', '该官方扩展不在当前播放器目录（请升级播放器）')
            : t('left_sidebar.inspect_ext.missing', '未找到该扩展（请先编译运行扩展）')}
        </p>
      )}
    </ShellPane>
  );
}
