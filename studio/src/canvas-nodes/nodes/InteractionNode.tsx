/*
 * Draws an interaction node in one of three forms: a shell while it is culled, a plain tile in map
 * view and the full card otherwise. The exits are turned into display rows once, and the same rows
 * go to whichever form is drawn. Row heights come from the number of fact lines and not from the
 * rendered pills, so the forms without texts can keep the handles where the full card has them.
 * When something that moves handles changes, `layoutKey` changes too and the handles are measured
 * again.
 */
import { Handle, Position } from '@xyflow/react';
import { AlarmClock, Lock, Puzzle } from 'lucide-react';
import { type CSSProperties, memo, useMemo } from 'react';
import { TIMEOUT_HANDLE_ID } from '#core';
import { normalizeInteractionExits, type UnifiedLogicalExit } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { getCanvasCommandHandlers } from '#studio/registries/handlers.ts';
import { openStageEditor } from '#studio/state/view/openStageEditor.ts';
import { SourceHandle, TargetHandle } from '../ConnectionHandles.tsx';
import { NodeFlexLayer } from '../culling/NodeFlexLayer.tsx';
import { useSoftCulling } from '../culling/softCulling.tsx';
import type { InteractionNodeData } from '../graph/model.ts';
import { interactionNodePropsEqual, type StoryNodeProps } from '../graph/redraw.ts';
import { NodeMediaEmptyHint } from '../media/NodeMediaEmptyHint.tsx';
import { NodeVideoPreview } from '../media/NodeVideoPreview.tsx';
import { NodeVideoUploadButton } from '../media/videoUpload.tsx';
import { collectVariableNames, describeCondition, describeEffect } from './exitFacts.ts';
import { useIsMapView } from './mapView.ts';
import { useHandleRemeasure } from './remeasure.ts';
import { StoryCard } from './StoryCard.tsx';

type InteractionNodeProps = StoryNodeProps<InteractionNodeData>;

/** An exit with the texts of its row on the card. */
interface ExitRow extends Pick<UnifiedLogicalExit, 'id' | 'name' | 'handleId'> {
  /** The exit's unlock rule as text. Empty without one, or if the exit is set to free. */
  unlockText: string;
  conditions: readonly string[];
  effects: readonly string[];
}

/** The card of an interaction, where the viewer chooses. Each choice is an exit, with its conditions and effects. */
function InteractionNode({ id, data }: InteractionNodeProps) {
  const rows = useExitRows(data);
  // Lists what can change the card's height or its handles. Anything new that does so has to be
  // added, or connections may end at old handle positions. Of the facts only the number of lines
  // counts: going from one condition to three leaves the key as it was, while a first effect
  // changes it. The key is a string, so that equal contents compare as equal even when `data` is a
  // new object.
  const layoutKey = JSON.stringify([
    Boolean(data.videoUrl),
    hasTimeoutHandle(data),
    data.fxSlotCount,
    data.extensionMountCount,
    data.prompt,
    rows.map((row) => [row.id, row.name, factLines(row)]),
  ]);
  useHandleRemeasure(id, layoutKey);
  // Both hooks run in each render, whichever form is drawn. Culling goes before map view, so a
  // culled node is a shell in either view. Each form is a component of its own, so a switch
  // unmounts the old one and drops its state, such as a playing preview.
  const Card = useIsMapView() ? InteractionTile : InteractionCard;
  return useSoftCulling(id) ? <InteractionShell data={data} rows={rows} /> : <Card id={id} data={data} rows={rows} />;
}

/**
 * React skips the redraw when the comparison returns true. A field of `data` that the card newly
 * reads must therefore be covered by `interactionNodePropsEqual`, or its changes may not show.
 */
export const MemoizedInteractionNode = memo(InteractionNode, interactionNodePropsEqual);

function useExitRows({ stage, variables, commercialSummaries }: InteractionNodeData): readonly ExitRow[] {
  const { t } = useLanguage();
  // The texts are built again only when one of the dependencies gets a new identity. `t` is among
  // them because the words and descriptions are translated.
  return useMemo(() => {
    const names = collectVariableNames({ stage, variables });
    const words = {
      owned: t('canvas.card.prop_owned', '已拥有'),
      notOwned: t('canvas.card.prop_missing', '未持有'),
      gain: t('canvas.card.prop_gain', '获得: '),
      lose: t('canvas.card.prop_lose', '失去: '),
    };
    return normalizeInteractionExits({ stage }).map((exit) => {
      // Summaries are looked up by exit id, and an exit may have none. The text of a summary in
      // the `free` mode is ignored, so `unlockText` is empty in both cases.
      const summary = commercialSummaries?.[exit.id];
      return {
        id: exit.id,
        name: exit.name,
        handleId: exit.handleId,
        unlockText: summary && summary.mode !== 'free' ? summary.text : '',
        conditions: exit.requiredConditions.map((condition) => describeCondition(condition, names, words)),
        effects: exit.variableEffects.map((effect) => describeEffect(effect, names, words)),
      };
    });
  }, [stage, variables, commercialSummaries, t]);
}

/** Whether the card has a timeout handle. Without a time limit it stays as long as a connection uses it. */
const hasTimeoutHandle = ({ timeoutSeconds, hasTimeoutConnection }: InteractionNodeData): boolean =>
  timeoutSeconds >= 0 || hasTimeoutConnection;

/**
 * The result is 0, 1 or 2. The unlock rule and the conditions share a line, and the effects have
 * their own: an exit with an unlock text, two conditions and no effects has 1, and a first effect
 * makes it 2. `ExitRowView` groups its pills in the same way and has to stay in step.
 */
const factLines = ({ unlockText, conditions, effects }: ExitRow): number =>
  Number(Boolean(unlockText) || conditions.length > 0) + Number(effects.length > 0);

/** The style that sets a row's height, so that it is the same in the shell as on the card. */
const rowHeight = (row: ExitRow) => ({ '--fact-lines': factLines(row) }) as CSSProperties;

/** Stands in for a card that is out of view, with the same size and handles, so that connections stay in place. */
function InteractionShell({ data, rows }: { data: InteractionNodeData; rows: readonly ExitRow[] }) {
  // A plain element takes the place of `StoryCard` here, and no preview is mounted, which keeps a
  // culled node cheap. The media area stays as an empty box with the class that fits `videoUrl`,
  // since the rows and their handles come below it.
  return (
    <div className="story-node kind-interaction is-shell" data-node-shell="interaction">
      <TargetHandle />
      <div className={data.videoUrl ? 'sn-media-slot' : 'sn-media-empty is-band'} />
      <BlankExits data={data} rows={rows} />
    </div>
  );
}

function InteractionTile({ id, data, rows }: InteractionNodeProps & { rows: readonly ExitRow[] }) {
  // Keeps the video preview but has no title row, exit texts or buttons, and passes no sides to
  // `StoryCard`. The exit and timeout handles come from `BlankExits`, as in the shell.
  return (
    <StoryCard id={id} data={data} handleSides={[]}>
      <TargetHandle />
      {data.videoUrl ? <StandbyVideo id={id} data={data} /> : <div className="sn-media-empty is-band" />}
      <BlankExits data={data} rows={rows} />
    </StoryCard>
  );
}

/** Empty rows, which hold the handles in their places. */
function BlankExits({ data, rows }: { data: InteractionNodeData; rows: readonly ExitRow[] }) {
  // The order and the conditions repeat the lower part of `InteractionCard`, so a change there is
  // needed here too, or the handles shift when the form changes. The prompt keeps its text because
  // its height depends on it. The empty `sn-add-branch` element takes the place of the button.
  return (
    <>
      {data.prompt && <p className="sn-prompt">{data.prompt}</p>}
      {rows.map((row) => (
        <div key={row.id} className="sn-exit-row" style={rowHeight(row)}>
          <SourceHandle id={row.handleId} />
        </div>
      ))}
      <div className="sn-add-branch" />
      {hasTimeoutHandle(data) && <TimeoutHandle />}
    </>
  );
}

function InteractionCard({ id, data, rows }: InteractionNodeProps & { rows: readonly ExitRow[] }) {
  const { t } = useLanguage();
  return (
    <StoryCard id={id} data={data} handleSides={ALL_SIDES}>
      <TitleRow id={id} data={data} />
      <TargetHandle />
      {data.videoUrl ? (
        <StandbyVideo id={id} data={data} />
      ) : (
        <NodeMediaEmptyHint
          variant="band"
          title={t('canvas.media_empty_drop', '拖入视频到这里')}
          hint={t('canvas.media_empty_pick', '或点右上角「选取视频」')}
        />
      )}
      {data.prompt && <p className="sn-prompt">{data.prompt}</p>}
      {rows.map((row, index) => (
        <ExitRowView key={row.id} row={row} position={index + 1} />
      ))}
      <button
        type="button"
        className="sn-add-branch nodrag"
        onClick={(event) => {
          event.stopPropagation();
          // Without a registered handler the click does nothing. The handler gets the node id;
          // this component doesn't change the exits itself.
          getCanvasCommandHandlers().onAddBranch?.(id);
        }}
      >
        <i className="sn-icon is-plus" />
        {t('canvas.context_menu.add_branch', '添加分支')}
      </button>
      {hasTimeoutHandle(data) && <TimeoutHandle isShown />}
    </StoryCard>
  );
}

/**
 * Kept outside the component, so that `StoryCard` gets the same array in each render.
 */
const ALL_SIDES = ['left', 'right', 'bottom'] as const;

function StandbyVideo({ id, data }: InteractionNodeProps) {
  const { t } = useLanguage();
  // Shared by the tile and the full card. Both mount it only if there is a `videoUrl`; without one
  // they show an empty band instead.
  return (
    <NodeFlexLayer nodeId={id} className="sn-media-slot" placeholderClassName="sn-media-placeholder">
      <NodeVideoPreview
        videoSrc={data.videoUrl}
        previewAssetId={data.videoAssetId}
        fallback={t('canvas.card.standby_none', '（暂无待机视频关联）')}
      />
    </NodeFlexLayer>
  );
}

function TitleRow({ id, data }: InteractionNodeProps) {
  const { t } = useLanguage();
  const { label, fxSlotCount, extensionMountCount } = data;
  const effectsTitle = t('canvas.card.fx_title', '已配置 {n} 个成片效果', { n: fxSlotCount });
  const extensionsTitle = t(
    'canvas.card.extensions_title',
    '含扩展挂载：{n} 个扩展视图绑定（在节点属性的「交互游戏层」卡片中管理）',
    { n: extensionMountCount },
  );
  // Counts are compared with 0 because React would print a bare 0 on the card. The upload button
  // gives way once the node has a video, while the layout button stays.
  return (
    <div className="sn-title-row">
      <span className="sn-title">{label}</span>
      {fxSlotCount > 0 && (
        <span className="sn-title-badge" title={effectsTitle}>
          FX
        </span>
      )}
      {extensionMountCount > 0 && (
        <span className="sn-title-badge" title={extensionsTitle}>
          <Puzzle size={10} />
          <span>{t('canvas.card.extension', '扩展')}</span>
        </span>
      )}
      {!data.videoUrl && <NodeVideoUploadButton nodeId={id} />}
      <button
        type="button"
        className="sn-title-button nodrag nopan"
        title={t('canvas.card.stage_title', '进入自由画面排版与动效编辑（亦可双击本节点进入）')}
        onClick={(event) => {
          event.stopPropagation();
          // The editor is told the node's kind and id. An empty label is replaced by the general
          // name, so that the editor has something to show.
          openStageEditor({
            targetType: 'interaction',
            targetId: id,
            targetLabel: label || t('canvas.interaction', '交互节点'),
          });
        }}
      >
        <i className="sn-icon is-layers" />
        <span>{t('canvas.card.stage', '画面排版')}</span>
      </button>
    </div>
  );
}

function ExitRowView({ row, position }: { row: ExitRow; position: number }) {
  const { name, handleId, unlockText, conditions, effects } = row;
  // The height is set from `factLines`, and the two `sn-facts` spans below appear under the same
  // conditions that it counts. With an unlock text, two conditions and one effect there are 2
  // lines, the first with three pills and the second with one. A third kind of line would need a
  // change in both places.
  return (
    <div className="sn-exit-row" style={rowHeight(row)}>
      <span className="sn-exit-name">
        {position}. {name}
      </span>
      {(unlockText || conditions.length > 0) && (
        <span className="sn-facts">
          {unlockText && (
            <span className="sn-pill is-unlock">
              <Lock size={9} />
              {unlockText}
            </span>
          )}
          <Pills kind="condition" texts={conditions} />
        </span>
      )}
      {effects.length > 0 && (
        <span className="sn-facts">
          <Pills kind="effect" texts={effects} />
        </span>
      )}
      <SourceHandle id={handleId} />
    </div>
  );
}

/** Shows each text in a pill. A branch may have the same condition twice, so the keys include the index. */
function Pills({ kind, texts }: { kind: 'condition' | 'effect'; texts: readonly string[] }) {
  return texts.map((text, index) => (
    <span key={`${index} ${text}`} className={`sn-pill is-${kind}`}>
      {text}
    </span>
  ));
}

/** The handle of the connection that the story takes when the viewer doesn't choose in time. */
function TimeoutHandle({ isShown = false }: { isShown?: boolean }) {
  const { t } = useLanguage();
  // The id is the same with and without the icon, so a connection stays attached when the card
  // turns into a tile or shell. Since the id is fixed, a node can have just one such handle.
  return (
    <Handle
      id={TIMEOUT_HANDLE_ID}
      type="source"
      position={Position.Bottom}
      className="sn-handle-host sn-timeout-handle"
      title={isShown ? t('canvas.card.timeout_title', '超时自动连接') : undefined}
    >
      {isShown && <AlarmClock size={11} />}
    </Handle>
  );
}
