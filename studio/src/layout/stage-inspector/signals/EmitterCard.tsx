import type { StageSignalEmitter } from '#schema';
import { Checkbox, DebouncedTextField } from '#studio/components/inputs/index.ts';
import { type Edit, editField } from '../card/edits.ts';
import { DeleteButton, Measure, Note, optionsOf, Select } from '../card/rows.tsx';
import { useCardSurroundings } from '../card/surroundings.ts';
import { localCandidates } from '../card/variableCandidates.ts';
import { createMutation } from './actionList.ts';
import { DelayField, MutationFields } from './fields.tsx';
import type { StickersBySignal } from './wiring.ts';

const EVENTS = [
  ...optionsOf(
    {
      click: '点击',
      double_click: '双击',
      hold: '长按',
      press: '按下',
      release: '抬手',
      drag_reach_target: '目标达成',
      drag_release: '松手释放',
    },
    '瞬态手势',
  ),
  ...optionsOf({ anim_start: '动效开播', anim_complete: '播完/循环' }, '动效生命周期'),
  ...optionsOf({ entity_enter: '贴片创建入场', entity_exit: '贴片销毁退场' }, '贴片生命周期'),
  ...optionsOf({ drag_move: '运动流', hold_stream: '长按持续流' }, '连续流'),
];

interface EmitterCardProps {
  emitter: StageSignalEmitter;
  listeners: StickersBySignal;
  edit: Edit<StageSignalEmitter>;
  onDelete: () => void;
}

export function EmitterCard({ emitter, listeners, edit, onDelete }: EmitterCardProps) {
  const variables = localCandidates(useCardSurroundings().candidates);
  const { mutation } = emitter;
  const signal = emitter.signalName.trim();
  const heardBy = listeners.get(signal);
  const mutationOf = (latest: StageSignalEmitter) => latest.mutation ?? createMutation(variables[0]?.name);
  return (
    <div className="sticker-box" role="group" aria-label="发射规则">
      <div className="sticker-line">
        <Select ariaLabel="触发事件" value={emitter.event} options={EVENTS} onChange={(event) => edit({ event })} />
        <DeleteButton label="删除此发射规则" onClick={onDelete} />
      </div>
      <div className="sticker-line">
        <span className="unity-unit">➜ 广播:</span>
        <DebouncedTextField
          ariaLabel="信号名称"
          className="basis-16!"
          placeholder="信号名称 (如: 开启宝箱)"
          value={emitter.signalName}
          onCommit={(signalName) => edit({ signalName })}
        />
        {emitter.event === 'hold_stream' ? (
          <Measure
            before="间隔:"
            unit="ms"
            title="长按持续发射的间隔时间（毫秒，默认 100ms）"
            placeholder="100"
            min={10}
            max={60_000}
            step={10}
            value={emitter.intervalMs}
            onCommit={(interval) => edit({ intervalMs: Math.round(interval) })}
          />
        ) : (
          <DelayField seconds={emitter.delaySec} title="触发后延时多少秒广播该信号 (0 为立即广播)" edit={edit} />
        )}
      </div>
      {heardBy && <Note tone="ok">{`已连接 ${heardBy.length} 个监听贴片: 「${heardBy.join(', ')}」`}</Note>}
      {signal && !heardBy && <Note>（当前暂无贴片监听此信号，可在其他贴片中添加响应）</Note>}
      <Checkbox
        title={variables.length > 0 ? '配置已存在的局部变量运算' : '请先在底部本画面局部变量区添加变量'}
        checked={mutation !== undefined}
        disabled={!mutation && variables.length === 0}
        onChange={(isOn) => edit((latest) => ({ mutation: isOn ? mutationOf(latest) : undefined }))}
      >
        附加运算:
      </Checkbox>
      {mutation && variables.length === 0 && <Note>请先在底部「本画面局部变量」添加变量</Note>}
      {mutation && variables.length > 0 && (
        <MutationFields mutation={mutation} variables={variables} edit={editField(edit, 'mutation', mutationOf)} />
      )}
    </div>
  );
}
