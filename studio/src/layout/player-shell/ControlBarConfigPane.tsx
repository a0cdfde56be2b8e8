/*
 * Lets the author arrange the buttons that lie over the film. The upper section sets their size,
 * spacing and distance from the top; the lower one mounts them and puts them in order. Both write
 * through the actions of `useExtensionViewMounts` and take their values from the snapshot handed
 * to the pane. Edits run inside `attempt`, and each section has its own, so a refusal is explained
 * below the section where it happened. Apart from the refusals, the drag in progress is the only
 * state here.
 */
import clsx from 'clsx';
import { ArrowDown, ArrowUp, GripVertical } from 'lucide-react';
import { useState } from 'react';
import { type ControlLayout, HUD_BUTTON_GAP_MAX, HUD_MIN_TOP_MAX, HudStyleSchema, type PloqSnapshot } from '#schema';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { DebouncedNumberField } from '#studio/components/inputs/DebouncedFields.tsx';
import { SliderInput } from '#studio/components/inputs/SliderInput.tsx';
import { ErrorLine, PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useRefusal } from '#studio/layout/inspector/layers/cardParts.tsx';
import { useExtensionViewMounts } from '#studio/player-extensibility/mounts/useExtensionViewMounts.ts';
import { moduleInspectorTracker } from '#studio/registries/signals/usageFlags.ts';
import { ShellPane } from './ShellPane.tsx';
import { type HudRow, listHudRows } from './shellViews.ts';

/**
 * One table for two settings that are chosen separately: size `m` may go with a gap of 16. The
 * Chinese texts are fallbacks for translations whose keys are built from `size`, such as
 * `hud_gap_xl`.
 */
const GRADES = [
  { size: 's', sizeName: '小', height: '24 px', gap: 4, gapName: '紧' },
  { size: 'm', sizeName: '中', height: '32 px（与胶囊等高）', gap: 8, gapName: '中' },
  { size: 'l', sizeName: '大', height: '40 px（顶部对齐）', gap: 12, gapName: '松' },
  { size: 'xl', sizeName: '超大', height: '50 px（顶部对齐）', gap: 16, gapName: '更松' },
] as const;

/**
 * Calls a hook, so it has to be called while a component is drawn, not in an event handler. The
 * function it returns may be used anywhere.
 */
function useControlsText() {
  const { t } = useLanguage();
  return (key: string, fallback: string) => t(`left_sidebar.controls.${key}`, fallback);
}

/** The buttons over the film: their look, which of them show, and in what order. */
export function ControlBarConfigPane({ snapshot }: { snapshot: PloqSnapshot }) {
  // Without a `controlLayout` the schema is given `undefined` and has to supply the whole style
  // itself. The section relies on `size`, `gap` and `minTop` being there.
  return (
    <ShellPane title={useControlsText()('hud_title', '控制器按钮')} hintAnchor="control-bar-config-pane">
      <ControlBarStyleSection style={HudStyleSchema.parse(snapshot.main.controlLayout?.hudStyle)} />
      <HudItemSection rows={listHudRows(snapshot)} />
    </ShellPane>
  );
}

function ControlBarStyleSection({ style }: { style: ControlLayout['hudStyle'] }) {
  const text = useControlsText();
  const actions = useExtensionViewMounts();
  const { refusal, attempt } = useRefusal();
  // Sends the changed keys alone, so the other parts of the style aren't written again with values
  // from an older draw.
  const change = (patch: Partial<typeof style>) =>
    attempt(() => {
      // Comes before the marker, so that an edit refused by an exception isn't recorded as a
      // chosen size.
      actions.setHudStyle(patch);
      moduleInspectorTracker.markHudSizeSelected();
    });
  // A gap of 10 differs from 4, 8, 12 and 16, so it is custom and the word for that stands out. A
  // typed 12 equals a grade and isn't. The number field shows the gap in both cases.
  const isCustomGap = GRADES.every(({ gap }) => gap !== style.gap);
  const minTopLabel = text('hud_min_top', '距顶部最小值');
  return (
    <div className="prop-group">
      <PropertyRow label={text('hud_size', '按钮尺寸')}>
        <SegmentedControl
          options={GRADES.map(({ size, sizeName, height }) => ({
            value: size,
            label: text(`hud_size_${size}`, sizeName),
            description: text(`hud_height_${size}`, height),
          }))}
          value={style.size}
          onChange={(size) => change({ size })}
        />
      </PropertyRow>
      <PropertyRow label={text('hud_gap', '按钮间距')}>
        <SegmentedControl<number>
          options={GRADES.map(({ size, gap, gapName }) => ({
            value: gap,
            label: text(`hud_gap_${size}`, gapName),
            description: `${gap} px`,
          }))}
          value={style.gap}
          onChange={(gap) => change({ gap })}
        />
        <span className={clsx('prop-status', isCustomGap && 'font-semibold text-text')}>
          {text('hud_gap_custom', '自定义')}
        </span>
        <DebouncedNumberField
          className="unity-input"
          ariaLabel={text('hud_gap_input', '按钮间距（px）')}
          min={0}
          max={HUD_BUTTON_GAP_MAX}
          value={style.gap}
          onCommit={(gap) => change({ gap })}
        />
        <span className="unity-unit">px</span>
      </PropertyRow>
      <PropertyRow
        label={minTopLabel}
        help={text('hud_min_top_hint', '实际顶部取「设备状态栏高度」与此值的较大者；没状态栏的设备就按这个值。')}
      >
        <SliderInput
          title={minTopLabel}
          unit="px"
          max={HUD_MIN_TOP_MAX}
          value={style.minTop}
          onChange={(minTop) => change({ minTop })}
        />
      </PropertyRow>
      <ErrorLine text={refusal} />
    </div>
  );
}

/**
 * Lists the buttons in the order of `rows`. They can be reordered by dragging or with the arrows,
 * and both ways end in `move`. The arrows also make this possible without a pointer.
 */
function HudItemSection({ rows }: { rows: readonly HudRow[] }) {
  const { t } = useLanguage();
  const text = useControlsText();
  const actions = useExtensionViewMounts();
  const { refusal, attempt } = useRefusal();
  // The dragged row and, while the pointer is over a row, the id of that one. Undefined when no
  // row is being dragged, which also lets the handlers tell rows from things dragged in from
  // elsewhere.
  const [drag, setDrag] = useState<{ id: string; overId?: string }>();
  // Names the row to move and the one it should go beside. Which side that means is left to
  // `moveControlItem`.
  const move = (id: string, besideId: string) => attempt(() => actions.moveControlItem(id, besideId));
  // Both rows have to be placed, so a placed row can't be moved past one that isn't. At the ends
  // of the list `rows[index - 1]` or `rows[index + 1]` is undefined, which disables the arrow
  // there.
  const arrow = (row: HudRow, neighbour: HudRow | undefined) => ({
    disabled: !row.isPlaced || !neighbour?.isPlaced,
    onClick: () => neighbour && move(row.id, neighbour.id),
  });
  return (
    <div className="prop-group border-t border-line pt-3">
      {rows.length === 0 && (
        <p className="prop-note">{text('hud_empty_hint', '还没有可用的控制器按钮：安装扩展后在这里勾选')}</p>
      )}
      {rows.map((row, index) => (
        <div
          key={row.id}
          className={clsx('shell-row', drag?.id === row.id ? 'opacity-50' : drag?.overId === row.id && 'border-accent')}
          role="group"
          aria-label={row.label}
          draggable={row.isPlaced}
          onDragStart={({ dataTransfer }) => {
            dataTransfer.effectAllowed = 'move';
            // Some browsers start a drag only if it carries data. The drop handler doesn't read
            // this; it takes the id from `drag`.
            dataTransfer.setData('text/plain', row.id);
            setDrag({ id: row.id });
          }}
          onDragOver={(event) => {
            // A browser allows a drop only where this event is prevented. Returning early
            // therefore keeps foreign text and files from being accepted by the list.
            if (!drag) return;
            event.preventDefault();
            // The event repeats even while the pointer rests, so the state is set only when
            // another row is reached. Otherwise the list would be drawn again each time.
            if (drag.overId !== row.id) setDrag({ id: drag.id, overId: row.id });
          }}
          onDragLeave={() => setDrag(drag && { id: drag.id })}
          onDrop={(event) => {
            // Keeps the browser from handling the dropped data itself. `drag` isn't cleared here,
            // because `onDragEnd` follows both a drop and an abandoned drag.
            event.preventDefault();
            if (drag) move(drag.id, row.id);
          }}
          onDragEnd={() => setDrag(undefined)}
        >
          <GripVertical />
          <Checkbox
            label={row.label}
            checked={row.isMounted}
            onChange={(isOn) => attempt(() => row.setMounted(isOn, actions))}
          >
            <span>
              {row.label}
              <small>{`${row.span} ${text('hud_span_unit', '格')}${row.isOfficial ? ` · ${text('official_tag', '官方')}` : ''}`}</small>
            </span>
          </Checkbox>
          <IconButton label={t('inspector.extView.move_up', '上移')} {...arrow(row, rows[index - 1])}>
            <ArrowUp />
          </IconButton>
          <IconButton label={t('inspector.extView.move_down', '下移')} {...arrow(row, rows[index + 1])}>
            <ArrowDown />
          </IconButton>
        </div>
      ))}
      <ErrorLine text={refusal} />
    </div>
  );
}
