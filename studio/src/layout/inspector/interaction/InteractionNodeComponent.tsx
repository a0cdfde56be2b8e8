/*
 * Puts together the inspector of an interaction from hand-written cards and from panels described
 * by schemas. The node's data comes in as a prop, and edits leave through onUpdateNode, either
 * directly or by way of the mutations built on it, so a card appears or vanishes when the changed
 * data returns. The menu at the end adds the cards that are drawn conditionally further up. Facts
 * that the node itself doesn't hold, such as its connections and the variables, are taken from the
 * snapshot.
 */
import { useMemo, useState } from 'react';
import type { PloqInteraction, PloqResources, PloqSnapshot, PloqTheme } from '#schema';
import type { ComponentSchema } from '#studio/components/inspector/schema.ts';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { ViewBoundary } from '#studio/components/ViewBoundary.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { CommercialExitControl } from '#studio/layout/commercial/TargetControls.tsx';
import { hasInteractionLayer } from '#studio/player-extensibility/mounts/nodeMounts.ts';
import { openStageEditor } from '#studio/state/view/openStageEditor.ts';
import { buildVariableDisplayNames, extractVariableOptions } from '../conditions/targets.ts';
import { InspectorSchemaRenderer } from '../InspectorSchemaRenderer.tsx';
import { InteractionLayerCards } from '../layers/InteractionLayerCards.tsx';
import { InteractionLayerMenu } from '../layers/InteractionLayerMenu.tsx';
import { CinematicFxEditor } from '../node-cards/CinematicFxEditor.tsx';
import { useContributedSchemas } from '../node-cards/contributedSchemas.ts';
import { createNodeGroupComponentSchema, getChapterExistingGroupNames, isGrouped } from '../node-cards/nodeGroup.tsx';
import { createZoneMusicComponentSchema } from '../node-cards/zoneMusic.ts';
import type { UpdateNode } from '../nodeUpdate.ts';
import { InteractionAddComponentDropdown } from './InteractionAddComponentDropdown.tsx';
import { InteractionBranchesSection } from './InteractionBranchesSection.tsx';
import { createInteractionNodeMutations } from './mutations.ts';
import { collectMountedResultVariableNames, findConnectedExits } from './nodeFacts.ts';
import { createBgmComponentSchema, createBuiltInInteractionComponents } from './sections.ts';

export interface InteractionNodeComponentProps {
  data: PloqInteraction;
  onUpdateNode: UpdateNode;
  resources?: PloqResources | undefined;
  snapshot?: PloqSnapshot | undefined;
  /** The work's active theme for interactions. */
  baseTheme?: Record<string, unknown> | undefined;
  onJumpToThemes?: ((nodeType?: string) => void) | undefined;
}

/** The inspector of an interaction: its branches, its question, and what is seen and heard meanwhile. */
export function InteractionNodeComponent({ data, onUpdateNode, ...surroundings }: InteractionNodeComponentProps) {
  const { t } = useLanguage();
  const { id, label, stage } = data;
  // The surroundings stay together in one object because the schema panels receive them whole;
  // only the fields needed here are taken out.
  const { snapshot, resources, baseTheme } = surroundings;
  // Links two siblings: the layer menu sets the extension whose view is to be chosen, the layer
  // cards receive it, and they clear it once the choice is made.
  const [choosingExtensionId, setChoosingExtensionId] = useState<string>();
  // The cast checks nothing at run time, so the fields of the theme are treated as optional
  // wherever they are read.
  const theme = baseTheme as Partial<PloqTheme> | undefined;
  const mutations = createInteractionNodeMutations(onUpdateNode, theme);
  // Each call draws its own renderer over the same record, so cards that aren't described by a
  // schema can stand between the panels.
  const panels = (components: ComponentSchema[]) => (
    <InspectorSchemaRenderer
      {...surroundings}
      components={components}
      data={data}
      nodeId={id}
      nodeKind="interaction"
      onUpdateNode={onUpdateNode}
    />
  );
  // Hooks are called inside this markup, so those places must not be moved behind a condition or
  // an early return. The music and effects cards need a stored false, because a missing flag means
  // that the theme is followed. A countdown exists only above zero: 25 seconds counts, while 0, -1
  // and a missing value don't. The hit effect is reachable only if the theme says outright that
  // disabled options aren't hidden. The contributed panels have a boundary of their own, apart
  // from the built-in ones.
  return (
    <>
      <InteractionBranchesSection
        stage={stage}
        connectedExitIds={useMemo(() => findConnectedExits(snapshot, id, stage), [snapshot, id, stage])}
        targets={useBranchTargets(data, snapshot)}
        mutations={mutations}
        renderCommercial={(exitId) => <CommercialExitControl interactionId={id} exitId={exitId} />}
        onOpenStageEditor={(focusOutputId) =>
          openStageEditor({
            targetType: 'interaction',
            targetId: id,
            targetLabel: label || t('inspector.multiselect.interactions', '交互节点'),
            focusOutputId,
          })
        }
      />
      {panels(createBuiltInInteractionComponents(t))}
      {data.inheritThemeBgm === false && panels([createBgmComponentSchema(t, mutations.handleRemoveBgm)])}
      {data.inheritThemeFx === false && (
        <UnityComponent
          title={t('inspector.interaction.fx_component_title', '转场与视觉动效')}
          help={t('inspector.component_help.interaction_fx', '设置交互各阶段的画面效果。预设的强度在选择效果后调整。')}
          onRemove={mutations.handleRemoveFx}
        >
          <CinematicFxEditor
            fx={data.fx ?? {}}
            hasCountdown={(data.timeoutSeconds ?? -1) > 0}
            hitReachable={theme?.layout?.hideDisabledOptions === false}
            hasInputLayer={Object.keys(data.ext ?? {}).length > 0 || hasInteractionLayer(snapshot, id)}
            onUpdate={(fx) => onUpdateNode({ fx })}
          />
        </UnityComponent>
      )}
      {snapshot && (
        <InteractionLayerCards
          nodeId={id}
          snapshot={snapshot}
          resources={resources}
          choosingExtensionId={choosingExtensionId}
          onChosen={() => setChoosingExtensionId(undefined)}
        />
      )}
      {data.zoneMusic && panels([createZoneMusicComponentSchema(t, false)])}
      {isGrouped(data) && panels([createNodeGroupComponentSchema(t, getChapterExistingGroupNames(snapshot, id))])}
      <ViewBoundary>{panels(useContributedSchemas('interaction', data))}</ViewBoundary>
      <InteractionAddComponentDropdown
        data={data}
        onUpdateNode={onUpdateNode}
        mutations={mutations}
        layerMenu={(close) => (
          <InteractionLayerMenu nodeId={id} snapshot={snapshot} close={close} onChooseView={setChoosingExtensionId} />
        )}
      />
    </>
  );
}

/** The variables and props that the node's branches can refer to. */
function useBranchTargets({ id, stage }: PloqInteraction, snapshot: PloqSnapshot | undefined) {
  // Both lists are rebuilt only when the snapshot, the node's id or its stage changes, so other
  // edits of the node hand the same object to the branches.
  return useMemo(() => {
    // The variables that mounted layers fill are collected first, because the options are
    // extracted with them. Without a snapshot, the stage is still passed on and the stored
    // variables are undefined.
    const filled = collectMountedResultVariableNames(snapshot, id);
    return {
      variableOptions: extractVariableOptions(snapshot?.variables, stage, filled),
      variableDisplayNames: buildVariableDisplayNames(snapshot?.variables, stage),
    };
  }, [snapshot, id, stage]);
}
