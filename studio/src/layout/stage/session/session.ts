/** Reads the stage editor's state from the document, since in the views' delayed copy a dropped sticker jumps back. */
import { useSyncExternalStore } from 'react';
import { isEntityInTimeWindow } from '#core';
import { normalizeInteractionExits, type StageEntity } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { withFields } from '#studio/state/edits/records.ts';
import { hasTargetNode } from '#studio/state/stages/endings.ts';
import { handleExitStage } from '#studio/state/view/navigation.ts';
import { getView, setView, type StageTarget, subscribeView } from '#studio/state/view/viewState.ts';
import { openStage } from './openStage.ts';
import { StageTransportController } from './transport.ts';

export interface StageSession extends ReturnType<ReturnType<typeof openStage>['read']> {
  context: StageTarget | null;
  /** Differs from stage to stage; empty while none is open. */
  stageKey: string;
  isStageMode: boolean;
  selectedEntityId: string | null;
  setSelectedEntityId: (id: string | null) => void;
  selectedEntity: StageEntity | null;
  transportController: StageTransportController;
}

const transportController = new StageTransportController(10, (error) =>
  notify('error', translate('stage.monitor.video_cant_played', '视频播放失败'), {
    id: 'stage-media-error',
    description: errorText(error) || translate('stage.preset.check_videos_file', '请检查当前视频资源'),
  }),
);

const stageKeyOf = (target: StageTarget | null) =>
  target ? [target.targetType, target.targetId, target.endingVariant ?? ''].join('|') : '';

let opened = open();
const session = createSignalStore(read());
steerPlayhead(null, session.get());
subscribeView(refresh);
openDocument.subscribe(refresh);

export const getStageSession = session.get;

/** Reads a part of the session, and draws again only when this part changes. `select` must not make a new object. */
export function useStageSession<Part = StageSession>(select?: (session: StageSession) => Part): Part {
  return useSyncExternalStore(session.subscribe, () => (select ? select(session.get()) : (session.get() as Part)));
}

function open() {
  const { work } = openDocument;
  const { stageContext } = getView();
  const hasNode = Boolean(stageContext && work.current && hasTargetNode(work.current, stageContext));
  return { work, hasNode, stageKey: stageKeyOf(stageContext), ...openStage(work, stageContext, refresh) };
}

function read(): StageSession {
  const { stageContext: context, selectedEntityId, viewportTab } = getView();
  const stage = opened.read();
  return {
    ...stage,
    context,
    stageKey: opened.stageKey,
    isStageMode: viewportTab === 'stage',
    selectedEntityId,
    setSelectedEntityId,
    selectedEntity: stage.entities.find(({ id }) => id === selectedEntityId) ?? null,
    transportController,
  };
}

/** A sticker is worked on over the picture that viewers get, also if it was selected before. */
function setSelectedEntityId(selectedEntityId: string | null): void {
  if (selectedEntityId) transportController.returnToStill();
  setView({ selectedEntityId });
}

function refresh(): void {
  if (leaveStageOfDeletedNode()) return;
  if (opened.work !== openDocument.work || opened.stageKey !== stageKeyOf(getView().stageContext)) {
    opened.close();
    opened = open();
  }
  const before = session.get();
  session.set(withFields(before, read()));
  steerPlayhead(before, session.get());
  const { selectedEntityId, selectedEntity, presetEditReady } = session.get();
  // Clears the selection of a missing sticker, or the side bar would still be titled for a sticker.
  if (selectedEntityId && !selectedEntity && presetEditReady) setView({ selectedEntityId: null });
}

/** Closes a stage whose node was deleted. Returns whether it did. */
function leaveStageOfDeletedNode(): boolean {
  const { stageContext, viewportTab } = getView();
  const { work, current } = openDocument;
  const isSame = opened.work === work && opened.stageKey === stageKeyOf(stageContext);
  if (!isSame || !stageContext || !current || !opened.hasNode || hasTargetNode(current, stageContext)) return false;
  opened.hasNode = false;
  handleExitStage(viewportTab === 'stage' ? 'blueprint' : viewportTab);
  const name = stageContext.targetLabel || stageContext.targetId;
  notify('info', translate('stage.node_deleted', '「{name}」已被删除，它的画面编排已关闭', { name }));
  return true;
}

function steerPlayhead(before: StageSession | null, now: StageSession): void {
  const isAnother = before?.stageKey !== now.stageKey || before.bgMediaUrl !== now.bgMediaUrl;
  const { bgContext, duration, filmSpan } = now;
  if (before?.bgContext !== bgContext || before.duration !== duration || before.filmSpan !== filmSpan) {
    transportController.updateContext(bgContext, duration, filmSpan);
  }
  if (isAnother) transportController.reset();
  else if (before.entities !== now.entities) transportController.returnToStill();
  if (!isAnother && before.context?.focusRequestId === now.context?.focusRequestId) return;
  const focused = findFocusedSticker(now);
  if (focused && !isEntityInTimeWindow(focused, transportController.getTime())) {
    transportController.seek(focused.timeWindow?.from ?? 0);
  }
}

/** The first sticker that takes the exit which the author asked to see. */
export function findFocusedSticker({ context, currentStage: stage }: StageSession): StageEntity | undefined {
  if (!context?.focusOutputId) return undefined;
  const exit = normalizeInteractionExits({ stage }).find(({ id }) => id === context.focusOutputId);
  return stage.entities.find(({ id }) => id === exit?.boundEntityIds[0]);
}
