/*
 * Lays out the inspector card of one sticker as a series of sections that share the same `entity`
 * and `update` props. The sticker's type selects its own inspector and decides which common
 * sections appear and in what order. Data that several sections need, such as the variable
 * candidates, is gathered once from the stage session and passed down through context, so those
 * sections must be rendered inside the provider.
 */
import { useMemo } from 'react';
import type { StageEntity } from '#schema';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useStageSession } from '#studio/layout/stage/session/session.ts';
import { StageInspectorActionSection } from '../behaviour/ClickActionSection.tsx';
import { StageInspectorDraggableSection } from '../behaviour/DragSection.tsx';
import { StageInspectorVisibilitySection } from '../behaviour/VisibilitySection.tsx';
import { STAGE_ENTITY_INSPECTORS } from '../kinds/inspectors.ts';
import { StageInspectorSignalSection } from '../signals/SignalSection.tsx';
import type { StickerSectionProps } from './edits.ts';
import { type CardSurroundings, CardSurroundingsContext, stageKindOf } from './surroundings.ts';
import { TransformSection } from './TransformSection.tsx';
import { stageVariableCandidates } from './variableCandidates.ts';

export function StageEntityCardBody({ entity }: { entity: StageEntity }) {
  const { t } = useLanguage();
  const updateEntity = useStageSession((session) => session.updateEntity);
  // Binds the session's update to this sticker's id, so the sections pass only a patch and need
  // not know which sticker they edit.
  const sticker: StickerSectionProps = { entity, update: (patch) => updateEntity(entity.id, patch) };
  const KindInspector = STAGE_ENTITY_INSPECTORS[entity.type];
  // A canvas gets only the name, its own inspector and the transform; click action, dragging,
  // visibility and signals are left out.
  const isContent = entity.type !== 'canvas';
  // Buttons and polygons show the click action above their own inspector, other content below it.
  // The two conditions exclude each other, so the section never appears twice.
  const isForTapping = entity.type === 'button' || entity.type === 'polygon';
  return (
    <CardSurroundingsContext value={useSurroundings()}>
      <div className="border-b border-line px-3 py-2">
        <PropertyRow label={t('stage.inspector.name', '组件名称')}>
          <DebouncedTextField
            ariaLabel={t('stage.inspector.name', '组件名称')}
            placeholder={t('stage.inspector.name', '组件名称')}
            value={entity.name}
            onCommit={(name) => sticker.update({ name })}
          />
        </PropertyRow>
      </div>
      {isForTapping && <StageInspectorActionSection {...sticker} />}
      <KindInspector {...sticker} />
      {isContent && !isForTapping && <StageInspectorActionSection {...sticker} />}
      <TransformSection {...sticker} />
      {isContent && (
        <>
          <StageInspectorDraggableSection {...sticker} />
          <StageInspectorVisibilitySection {...sticker} />
          <StageInspectorSignalSection {...sticker} />
        </>
      )}
    </CardSurroundingsContext>
  );
}

function useSurroundings(): CardSurroundings {
  const stageKind = useStageSession(({ context }) => stageKindOf(context));
  const outputs = useStageSession((session) => session.outputs);
  const resources = useStageSession((session) => session.resources);
  const locals = useStageSession((session) => session.localVariables);
  const storyVariables = useStageSession(({ snapshot }) => snapshot?.variables.importantInfo);
  // Keeps the context value the same object until one of the inputs changes. A new object on each
  // render would make React re-render every consumer of the context.
  return useMemo(() => {
    // The empty fallback is created inside the memo on purpose: made outside and used as a
    // dependency, a fresh array would defeat the memo on each render.
    const candidates = stageVariableCandidates(storyVariables ?? [], locals, stageKind === 'loading');
    return { stageKind, outputs, resources, candidates };
  }, [stageKind, outputs, resources, locals, storyVariables]);
}
