/*
 * Shows the signals part of a sticker's inspector: its emitters, then its receivers, with buttons
 * to add and delete them. Who sends and who listens to each signal is worked out from the
 * session's entities, not just from this sticker, and passed down: emitter cards get the
 * listeners, receiver cards the senders. List changes go through `editList` into `update` as
 * functions, so they apply to the list found at that moment rather than to the rendered one.
 */
import { Radio, Sparkles } from 'lucide-react';
import { useMemo } from 'react';
import { type StageSignalEmitter, StageSignalEmitterSchema, type StageSignalReceiver } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useStageSession } from '#studio/layout/stage/session/session.ts';
import { collectSignalWiring, freeName, type StickersBySignal } from '#studio/state/stages/signals.ts';
import { editList, type StickerSectionProps } from '../card/edits.ts';
import { ListHead, Note, Section } from '../card/rows.tsx';
import { useCardSurroundings } from '../card/surroundings.ts';
import { createReceiver } from './actionList.ts';
import { EmitterCard } from './EmitterCard.tsx';
import { StageReceiverRowItem } from './ReceiverCard.tsx';

/** Sets which signals the sticker broadcasts, and what it reacts to. */
export function StageInspectorSignalSection({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  // Both lists count together: two emitters and one receiver give 3. The section starts folded
  // when the sum is 0.
  const count = entity.emitters.length + entity.receivers.length;
  return (
    <Section
      title={t('stage.inspector.group_signals', '信号总线与微交互')}
      status={count > 0 ? t('stage.signals.set', '已配置 ({count})', { count }) : t('stage.signals.none', '未配置')}
      isActive={count > 0}
      defaultCollapsed={count === 0}
    >
      <Signals entity={entity} update={update} />
    </Section>
  );
}

/**
 * An empty list gives `false`, which React renders as nothing, so no "(0)" appears.
 */
const counted = ({ length }: readonly unknown[]) => length > 0 && <span className="text-faint">({length})</span>;

function Signals({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  const entities = useStageSession((session) => session.entities);
  // Goes through the stickers again when the session hands out a new `entities` array, not on each
  // render.
  const { senders, listeners } = useMemo(() => collectSignalWiring(entities), [entities]);
  // Turns a change of the list into a patch that holds just `emitters`, so the sticker's other
  // fields aren't written.
  const list = editList<StageSignalEmitter>((change) => update(({ emitters }) => ({ emitters: change(emitters) })));
  return (
    <>
      {entity.ignoreEvents && (
        <Note tone="info">
          {t(
            'stage.signals.click_through_hint',
            '贴片已开启「不响应事件/点击穿透」，运行时不会捕获手势事件，事件将直接穿透到底层交互。',
          )}
        </Note>
      )}
      <ListHead
        addLabel={t('stage.signals.add', '添加发射')}
        addTitle={t('stage.signals.add_signal_sticker', '添加信号发射规则')}
        onAdd={() =>
          list.add(({ length }) => {
            // Numbers by this sticker's own emitters: with two present, the proposal is number 3.
            // Two stickers can therefore propose the same name, which the next line deals with.
            const name = t('stage.signals.signal_2', '信号_{n}', { n: length + 1 });
            // Names that are merely listened to count as taken too. Otherwise a new emitter could
            // at once set off receivers that wait for that name.
            const signalName = freeName(name, new Set([...senders.keys(), ...listeners.keys()]));
            // Gives just the name and lets the schema fill in the other fields with their
            // defaults.
            return StageSignalEmitterSchema.parse({ signalName });
          })
        }
      >
        <Radio />
        <span className="flex-1 basis-20">
          {t('stage.inspector.emitters_title', '广播信号')} {counted(entity.emitters)}
        </span>
      </ListHead>
      {entity.emitters.map((emitter, index) => (
        <EmitterCard
          key={index}
          emitter={emitter}
          listeners={listeners}
          edit={list.at(index)}
          onDelete={() => list.remove(index)}
        />
      ))}
      <StageInspectorReceiversSubSection entity={entity} update={update} senders={senders} />
    </>
  );
}

function StageInspectorReceiversSubSection({
  entity,
  update,
  senders,
}: StickerSectionProps & { senders: StickersBySignal }) {
  const { t } = useLanguage();
  const { stageKind, outputs } = useCardSurroundings();
  // Works like the emitters' list above, but patches `receivers`.
  const list = editList<StageSignalReceiver>((change) => update(({ receivers }) => ({ receivers: change(receivers) })));
  // The first name in map order, or undefined if nothing is sent. `createReceiver` turns undefined
  // into an empty name, and does the same for a missing first output.
  const [firstSignal] = senders.keys();
  return (
    <>
      <ListHead
        addLabel={t('stage.signals.add_2', '添加响应')}
        addTitle={t('stage.signals.add_response_signal', '添加响应规则')}
        onAdd={() => list.add(() => createReceiver(stageKind, firstSignal, outputs[0]?.id))}
      >
        <Sparkles />
        <span className="flex-1 basis-20">
          {t('stage.inspector.receivers_title', '监听信号并响应')} {counted(entity.receivers)}
        </span>
      </ListHead>
      {entity.receivers.map((receiver, index) => (
        <StageReceiverRowItem
          key={index}
          entity={entity}
          receiver={receiver}
          senders={senders}
          edit={list.at(index)}
          onDelete={() => list.remove(index)}
        />
      ))}
    </>
  );
}
