/*
 * Draws one action with its key caps and the buttons to add, replace, remove or reset them. The
 * row keeps no state: chords and conflicts come from the provider, while edits go through the
 * layer that the parent passes in. The same row therefore serves personal keys and site defaults.
 * Recording a chord is left to the parent, which tells the row whether it is waiting for one.
 */
import clsx from 'clsx';
import { Plus, RotateCcw, X } from 'lucide-react';
import { onFirstClick } from '#studio/components/doubleClick.ts';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { formatChord } from '#studio/state/shortcuts/chords.ts';
import type { ShortcutDefinition } from '#studio/state/shortcuts/definitions.ts';
import { useShortcutContext } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import { labelOf } from './search.ts';
import type { Capture } from './useChordCapture.ts';

/** The key combinations that the rows edit: the user's own, or the defaults that administrators set for all users. */
export interface EditedLayer {
  /**
   * Takes the complete new list of chords, not a change to it. An empty list leaves the action
   * unbound.
   */
  rebind: (actionId: string, chords: readonly string[]) => void;
  reset: (actionId: string) => void;
  /**
   * Decides both whether the row shows its dot and whether its reset button can be used.
   */
  overrides: (actionId: string) => boolean;
}

interface ShortcutRowProps {
  action: ShortcutDefinition;
  layer: EditedLayer;
  /** Set while this row waits for a new chord. */
  capturing: Capture['mode'] | undefined;
  /**
   * Also called by the replace button while it reads as cancel, so the parent has to end a running
   * capture when the same mode is asked for again.
   */
  onCapture: (mode: Capture['mode']) => void;
  /** Notes on what the newly recorded chord changes for other actions. */
  remarks: string[];
}

export function ShortcutRow({ action, layer, capturing, onCapture, remarks }: ShortcutRowProps) {
  const { t } = useLanguage();
  const { bindings, readOnly, findConflicts } = useShortcutContext();
  // An action that isn't configurable shows its chords without remove buttons, and can't be added
  // to or replaced. Its reset button depends on the override alone.
  const { id, configurable } = action;
  // An action without an entry is treated like one with an empty list, and shows the text for
  // unbound.
  const chords = bindings[id] ?? [];
  const label = labelOf(t, action);
  const isOverridden = layer.overrides(id);
  const unbind = t('shortcuts.unbind_one', '解除该键位');

  const keyCap = (chord: string) => {
    // Only the first rival is named in the tooltip, even if several actions conflict.
    const [rival] = findConflicts(chord, id);
    // Filters by value, so every copy of a chord goes at once: removing A from A, B, A leaves B.
    // This matches the caps below, which show a repeated chord once and use it as their React key.
    const others = chords.filter((other) => other !== chord);
    return (
      <kbd
        key={chord}
        className={clsx('shortcut-cap', rival && 'is-conflict')}
        title={rival && t('shortcuts.conflict_with', '与「{name}」冲突', { name: labelOf(t, rival) })}
      >
        {formatChord(chord)}
        {configurable && (
          <button
            type="button"
            title={unbind}
            aria-label={unbind}
            onClick={onFirstClick(() => layer.rebind(id, others))}
          >
            <X size={10} />
          </button>
        )}
      </kbd>
    );
  };

  return (
    <div role="group" aria-label={label} className={clsx('shortcut-row', capturing && 'bg-accent-soft')}>
      <span className="flex flex-wrap items-center gap-x-2">
        {label}
        {isOverridden && (
          <i className="size-1.5 rounded-full bg-accent" title={t('shortcuts.customized', '已自定义')} />
        )}
        {action.writesProject && readOnly && (
          <span className="text-xs text-faint">{t('shortcuts.write_guarded', '无项目时不可用')}</span>
        )}
      </span>
      <span className="flex flex-wrap items-center justify-end gap-1.5">
        {[...new Set(chords)].map(keyCap)}
        {capturing && <span className="text-accent">{t('shortcuts.capturing', '请按下新的组合键…')}</span>}
        {!capturing && chords.length === 0 && <span className="text-faint">{t('shortcuts.unbound', '未绑定')}</span>}
      </span>
      <span className="flex items-center gap-1">
        <IconButton
          label={t('shortcuts.add_binding', '追加键位')}
          disabled={!configurable}
          onClick={() => onCapture('append')}
        >
          <Plus />
        </IconButton>
        <StudioButton size="compact" disabled={!configurable} onClick={() => onCapture('replace')}>
          {capturing === 'replace' ? t('shortcuts.cancel_capture', '取消') : t('shortcuts.rebind', '修改')}
        </StudioButton>
        <IconButton
          label={t('shortcuts.reset_one', '恢复默认')}
          disabled={!isOverridden}
          onClick={() => layer.reset(id)}
        >
          <RotateCcw />
        </IconButton>
      </span>
      {remarks.length > 0 && (
        <p role="status" className="col-span-full text-right text-warn">
          {remarks.join(' ')}
        </p>
      )}
    </div>
  );
}
