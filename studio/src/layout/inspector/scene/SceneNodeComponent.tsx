/*
 * Puts together the inspector of a scene from separate cards and turns what happens in them into
 * updates of the node. The cards hold no copy of the scene: they draw from data, and changes go
 * out through onUpdateNode, as plain fields for simple values and as functions of the latest node
 * for handles and ending stages. Optional cards are mounted by the record itself:
 * AddSceneComponent writes a first value for a field, which makes its card appear, and clearing
 * the field takes the card away.
 */
import { AudioLines, FolderTree, Timer, WandSparkles } from 'lucide-react';
import { canEndStory, sceneLength } from '#core';
import type { PloqChapter, PloqHandle, PloqResources, PloqScene, PloqSnapshot } from '#schema';
import type { ComponentSchema } from '#studio/components/inspector/schema.ts';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { ViewBoundary } from '#studio/components/ViewBoundary.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { isScene } from '#studio/state/edits/connections.ts';
import { withoutField } from '#studio/state/edits/records.ts';
import { openStageEditor } from '#studio/state/view/openStageEditor.ts';
import { focusWorkScreen } from '#studio/state/view/workScreens.ts';
import { InspectorSchemaRenderer } from '../InspectorSchemaRenderer.tsx';
import { AddComponentMenu, MenuRow } from '../node-cards/AddComponentMenu.tsx';
import { CinematicFxEditor } from '../node-cards/CinematicFxEditor.tsx';
import { useContributedSchemas } from '../node-cards/contributedSchemas.ts';
import {
  createNodeGroupComponentSchema,
  createNodeGroupPatch,
  getChapterExistingGroupNames,
  isGrouped,
} from '../node-cards/nodeGroup.tsx';
import { createZoneMusicComponentSchema, ZONE_MUSIC_MOUNT_PATCH } from '../node-cards/zoneMusic.ts';
import type { UpdateNode } from '../nodeUpdate.ts';
import { SceneBasicFields } from './SceneBasicFields.tsx';
import { SceneEndingSection } from './SceneEndingSection.tsx';
import { createTimelineHandle, midVideoHandles } from './timelineHandles.ts';
import { TimelineHandleList } from './TimelineHandles.tsx';

export interface SceneNodeComponentProps {
  data: PloqScene;
  onUpdateNode: UpdateNode;
  resources?: PloqResources | undefined;
  snapshot?: PloqSnapshot | undefined;
  /**
   * Not read here; it travels with the other surroundings to the schema renderer.
   */
  baseEndingTheme?: Record<string, unknown> | undefined;
  onJumpToThemes?: ((nodeType?: string) => void) | undefined;
}

/** The inspector of a scene: its video, its ending, the exits before its end, and further cards. */
export function SceneNodeComponent({ data, onUpdateNode, ...surroundings }: SceneNodeComponentProps) {
  const { t } = useLanguage();
  const { snapshot } = surroundings;

  // The change is applied to the handles as they are when written, not as they were drawn, so
  // edits made in between survive. A node that isn't a scene yields null instead of fields.
  const editHandles = (change: (scene: PloqScene) => PloqHandle[]) =>
    onUpdateNode((node) => (isScene(node) ? { handles: change(node) } : null));
  // The shared wiring for cards that are described by schemas: zone music, grouping and those
  // contributed by extensions.
  const panels = (components: ComponentSchema[]) => (
    <InspectorSchemaRenderer
      {...surroundings}
      components={components}
      data={data}
      nodeId={data.id}
      nodeKind="scene"
      onUpdateNode={onUpdateNode}
    />
  );
  // The list gets only the handles that midVideoHandles picks, but updates and removals go by id
  // over the full array, so the others are kept. Without a snapshot canEndStory can't be asked,
  // and the ending card is shown. useContributedSchemas is a hook although it is called within the
  // markup, so it must not move behind a condition as the cards above it do.
  return (
    <>
      <SceneBasicFields data={data} {...surroundings} onUpdateNode={onUpdateNode} />
      {/* A chapter may end with its first scene, so that one has the card too. */}
      {(!snapshot || canEndStory(snapshot, data)) && (
        <SceneEnding data={data} snapshot={snapshot} onUpdateNode={onUpdateNode} />
      )}
      <TimelineHandleList
        handles={midVideoHandles(data)}
        duration={sceneLength(data) ?? 0}
        onUpdateHandle={(handleId, change) =>
          editHandles(({ handles }) =>
            handles.map((handle) => (handle.id === handleId ? { ...handle, ...change(handle) } : handle)),
          )
        }
        onRemoveHandle={(handleId) => editHandles(({ handles }) => handles.filter(({ id }) => id !== handleId))}
      />
      {data.zoneMusic && panels([createZoneMusicComponentSchema(t)])}
      {isGrouped(data) && panels([createNodeGroupComponentSchema(t, getChapterExistingGroupNames(snapshot, data.id))])}
      {data.fx && (
        <UnityComponent
          title={t('inspector.scene.fx_component_title', '转场与镜头动效')}
          help={t('inspector.component_help.scene_fx', '设置场景进入和离开时的画面效果。预设的强度在选择效果后调整。')}
          onRemove={() => onUpdateNode({ fx: undefined })}
        >
          <CinematicFxEditor fx={data.fx} slots={['enter', 'exit']} onUpdate={(fx) => onUpdateNode({ fx })} />
        </UnityComponent>
      )}
      <ViewBoundary>{panels(useContributedSchemas('scene', data))}</ViewBoundary>
      <AddSceneComponent
        data={data}
        onUpdateNode={onUpdateNode}
        onAddHandle={() => editHandles((scene) => [...scene.handles, createTimelineHandle(scene)])}
      />
    </>
  );
}

/**
 * Finds the chapter that holds the scene and names the one after it. With two chapters, a scene of
 * the first gives the second's name and a scene of the second gives undefined.
 */
function nameNextChapter({ id }: PloqScene, chapters: readonly PloqChapter[] = []): string | undefined {
  const index = chapters.findIndex(({ scenes }) => scenes.some((scene) => scene.id === id));
  // An index of -1 has to be caught, or an unknown scene would be told that the first chapter
  // comes next.
  const next = index < 0 ? undefined : chapters[index + 1];
  // An empty title falls through to the label.
  return next && (next.title || next.label);
}

type SceneEndingProps = Pick<SceneNodeComponentProps, 'data' | 'snapshot' | 'onUpdateNode'>;

/**
 * Connects the ending card to the node: it settles the ending type once, and the stage editor, the
 * restore action and the shared screens all use that same value.
 */
function SceneEnding({ data, snapshot, onUpdateNode }: SceneEndingProps) {
  const { t } = useLanguage();
  const { id, label, endingStage } = data;
  // Anything but 'victory' counts as a bad ending, including a scene on which no type was ever
  // set.
  const endingType = data.endingType === 'victory' ? 'victory' : 'failure';
  // Works on the latest node, so a stage saved for the other ending type after this was drawn
  // isn't lost.
  const restoreInherit = () =>
    onUpdateNode((node) => {
      // Takes out the shown type only. Restoring failure on a scene with both stages leaves the
      // victory one; if failure was the only one, nothing remains and the whole field is cleared.
      // Entries without a value count as nothing.
      const others = withoutField((isScene(node) && node.endingStage) || {}, endingType);
      return { endingStage: Object.values(others).some(Boolean) ? others : undefined };
    });
  // The ending variant sent to the stage editor is the type shown on the card, so the editor gets
  // the stage whose layers the card counts. An unnamed scene is introduced by the kind of its
  // ending.
  return (
    <SceneEndingSection
      endingType={endingType}
      endingStage={endingStage}
      nextChapter={nameNextChapter(data, snapshot?.chapters)}
      onUpdateEndingType={(type) => onUpdateNode({ endingType: type })}
      onOpenStageEditor={() =>
        openStageEditor({
          targetType: 'ending',
          targetId: id,
          targetLabel:
            label ||
            (endingType === 'victory'
              ? t('inspector.scene.ending_good_name', '通关好结局')
              : t('inspector.scene.ending_bad_name', '失败坏结局')),
          endingVariant: endingType,
        })
      }
      onRestoreInherit={restoreInherit}
      onOpenDefaults={() => focusWorkScreen(endingType === 'victory' ? 'good' : 'bad')}
    />
  );
}

interface AddSceneComponentProps extends Pick<SceneNodeComponentProps, 'data' | 'onUpdateNode'> {
  /**
   * Separate from onUpdateNode because a new handle must be appended to the latest list, which the
   * parent does with editHandles.
   */
  onAddHandle: () => void;
}

/**
 * Offers the cards that a scene can take on. Exits may be added repeatedly, so their row is never
 * disabled; effects, music and grouping exist once per scene and are marked as added.
 */
function AddSceneComponent({ data, onUpdateNode, onAddHandle }: AddSceneComponentProps) {
  const { t } = useLanguage();
  /** The props that disable the menu entry of a card that the scene already has. */
  const single = (isMounted: boolean) =>
    isMounted && { disabled: true, badge: t('inspector.common.added', '已添加'), badgeTone: 'muted' as const };
  return (
    <div className="inspector-foot">
      <AddComponentMenu
        triggerLabel={t('inspector.scene.add_component', '添加组件 +')}
        triggerTitle={t('inspector.scene.add_component_title', '点击在当前节点上挂载新功能组件')}
        sections={(close) => {
          // Wraps each row's action so that the menu closes after the card was added.
          const closing = (action: () => void) => () => {
            action();
            close();
          };
          // The effects card starts from an empty object, which is enough to show it, since the
          // parent only asks whether fx is there. Music and grouping start from prepared patches
          // instead. The guards test for undefined, so an fx without any chosen effect still
          // counts as added.
          return [
            {
              title: t('inspector.scene.group_timeline', '时间轴与触发'),
              content: (
                <MenuRow
                  icon={Timer}
                  label={t('inspector.scene.add_timeline_item', '中途触发')}
                  onClick={closing(onAddHandle)}
                />
              ),
            },
            {
              title: t('inspector.interaction.group_effects', '视听效果增强'),
              content: (
                <>
                  <MenuRow
                    icon={WandSparkles}
                    label={t('inspector.scene.add_fx_item', '转场与镜头动效')}
                    {...single(data.fx !== undefined)}
                    onClick={closing(() => onUpdateNode({ fx: {} }))}
                  />
                  <MenuRow
                    icon={AudioLines}
                    label={t('inspector.zoneMusic.add_item', '背景音乐 (连贯播放)')}
                    {...single(data.zoneMusic !== undefined)}
                    onClick={closing(() => onUpdateNode(ZONE_MUSIC_MOUNT_PATCH))}
                  />
                </>
              ),
            },
            {
              title: t('inspector.interaction.group_organization', '组织管理'),
              content: (
                <MenuRow
                  icon={FolderTree}
                  label={t('inspector.nodeGroup.add_item', '路径图合并分组')}
                  {...single(isGrouped(data))}
                  onClick={closing(() => onUpdateNode(createNodeGroupPatch()))}
                />
              ),
            },
          ];
        }}
      />
    </div>
  );
}
