/*
 * Draws the side pane for the open stage: a header with actions for all stickers, then the sticker
 * list and the stage's local variables. The parts share no props but readiness; they read the
 * stage session and write back through its methods. Until the session says that editing is ready,
 * the header's buttons are disabled and the rest is left out.
 */
import { Eye, Layers, Lock, Plus } from 'lucide-react';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { useStageSession } from '#studio/layout/stage/session/session.ts';
import { AddStickerMenu } from './AddStickerMenu.tsx';
import { stageKindOf } from './card/surroundings.ts';
import { toggleAll } from './layerOrder.ts';
import { StageLocalVariablesSection } from './StageLocalVariablesSection.tsx';
import { StickerList } from './StickerList.tsx';

/**
 * The keys must cover the kinds that `stageKindOf` returns, since the header looks its label up
 * without a fallback.
 */
const modes = (t: TranslateFn) => ({
  story: t('stage.inspector.interaction', '分支交互'),
  ending: t('stage.inspector.ending', '结局画面'),
  loading: t('stage.inspector.start_screen', '开始画面'),
});

/** The stickers of the open stage, the selected one with all its settings, and the stage's own variables. */
export function StageInspectorPane() {
  // The key makes everything anew for another stage, since its stickers may have the same ids.
  const stageKey = useStageSession((session) => session.stageKey);
  // The list and the variables are mounted only once this is true, so their own state, such as an
  // opened section, starts then.
  const isReady = useStageSession((session) => session.presetEditReady);
  return (
    <div key={stageKey} className="side-pane stacks-rows stage-inspector">
      <PaneHeader isReady={isReady} />
      {isReady && (
        <>
          <StickerList />
          <StageLocalVariablesSection />
        </>
      )}
    </div>
  );
}

function PaneHeader({ isReady }: { isReady: boolean }) {
  const { t } = useLanguage();
  const context = useStageSession((session) => session.context);
  // Joined to one text inside the selector: a width of 390 and a height of 844 give `390×844`.
  const frame = useStageSession(({ deviceW, deviceH }) => `${deviceW}×${deviceH}`);
  const count = useStageSession(({ entities }) => entities.length);
  const update = useStageSession((session) => session.updateCurrentStage);
  const stageKind = stageKindOf(context);
  // The target's own label comes first, and an empty one counts as none. Without it an ending gets
  // its own title, and the other kinds, the start screen among them, share the interaction title.
  const title =
    context?.targetLabel ||
    (stageKind === 'ending'
      ? t('stage.inspector.ending_screen_layout', '结局画面排版')
      : t('stage.inspector.interaction_layout', '交互画面排版'));
  // The bulk buttons pass a function to `update`, so `toggleAll` works on the stage it is handed,
  // not on one kept from the last drawing. The line below the header comes from an object keyed by
  // translated labels. The three labels must therefore differ in a language, or two entries would
  // merge into one.
  return (
    <>
      <header className="side-pane-head pr-2">
        <Layers />
        <h2 className="min-w-0 flex-1 truncate" title={title}>
          {title}
        </h2>
        <span className="flex">
          <AddStickerMenu
            align="end"
            sideOffset={4}
            minWidth={220}
            trigger={
              <IconButton
                disabled={!isReady}
                label={t('stage.inspector.add_component', '添加组件 (Add Component)')}
                data-shows-selected
              >
                <Plus />
              </IconButton>
            }
          />
          <IconButton
            disabled={!isReady}
            label={t('stage.inspector.show_hide_all', '全部显/隐')}
            onClick={() => update((stage) => toggleAll(stage, 'editorHidden'))}
          >
            <Eye />
          </IconButton>
          <IconButton
            disabled={!isReady}
            label={t('stage.inspector.lock_unlock_all', '全部锁定/解锁')}
            onClick={() => update((stage) => toggleAll(stage, 'isLocked'))}
          >
            <Lock />
          </IconButton>
        </span>
      </header>
      <div className="flex flex-wrap gap-x-3 border-b border-line px-3 py-1.5 text-xs text-faint">
        {Object.entries({
          [t('stage.inspector.mode', '模式:')]: modes(t)[stageKind],
          [t('stage.inspector.frame', '画幅:')]: frame,
          [t('stage.inspector.stickers', '贴片:')]: count,
        }).map(([name, value]) => (
          <span key={name}>
            {name} <span className="text-muted">{value}</span>
          </span>
        ))}
      </div>
    </>
  );
}
