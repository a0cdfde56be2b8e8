/*
 * Shows the searchable list of actions and fixed mouse gestures, and connects each row to the
 * provider that holds the bindings. A row asks for a capture, the capture hook hands back the
 * pressed chord, and the chosen layer stores it. The rows then render from the new bindings, with
 * remarks on what the chord changed for other actions. Administrators can switch the layer from
 * their own keys to the site's defaults.
 */
import { Mouse } from 'lucide-react';
import { useState } from 'react';
import { useAuth } from '#studio/auth/session/context.ts';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { SearchField } from '#studio/components/inputs/SearchField.tsx';
import { SettingsGroup } from '#studio/components/settings-frame/SettingsRows.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { buildChordIndex } from '#studio/state/shortcuts/bindings.ts';
import type { ShortcutDefinition } from '#studio/state/shortcuts/definitions.ts';
import { useShortcutContext } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import { findShortcuts, labelOf } from './search.ts';
import { type EditedLayer, ShortcutRow } from './ShortcutRow.tsx';
import { useChordCapture } from './useChordCapture.ts';

/** Every action with its keys, and the search over them. */
export function ShortcutList() {
  const { t } = useLanguage();
  const { user } = useAuth();
  const shortcuts = useShortcutContext();
  const { bindings, syncError, isAdmin, siteOverrides } = shortcuts;
  const [query, setQuery] = useState('');
  const [siteMode, setSiteMode] = useState(false);
  // The checkbox alone isn't enough: a user who stops being an administrator falls back to the
  // personal layer even if the site mode was left on.
  const layer: EditedLayer =
    siteMode && isAdmin
      ? {
          rebind: shortcuts.rebindSite,
          reset: shortcuts.resetSiteAction,
          // Tests for the entry itself, so an action whose site default is an empty list still
          // counts as overridden.
          overrides: (id) => Object.hasOwn(siteOverrides, id),
        }
      : { rebind: shortcuts.rebind, reset: shortcuts.resetAction, overrides: shortcuts.isCustomized };

  // Remembers which action has lost the recorded chord, so that the edited row can name it.
  const [recorded, setRecorded] = useState<{ actionId: string; chord: string; rival?: ShortcutDefinition }>();
  // The conflict is looked up before the rebinding, because afterwards the rival may have lost the
  // chord and would no longer be found. Appending keeps the action's present chords; replacing
  // leaves just the new one.
  const [capture, toggleCapture] = useChordCapture(({ actionId, mode }, chord) => {
    setRecorded({ actionId, chord, rival: shortcuts.findConflicts(chord, actionId)[0] });
    layer.rebind(actionId, mode === 'append' ? [...(bindings[actionId] ?? []), chord] : [chord]);
  });
  // Reads the current bindings, not those at the time of recording, so a remark disappears once
  // the chord is removed or reset.
  const holdsRecorded = (id = '') => recorded && bindings[id]?.includes(recorded.chord);
  // Only the row edited last gets remarks. The rival is named as having lost the chord only if its
  // bindings really lack it now; a rival that kept it is covered by the check for shared chords
  // below.
  const remarksOn = ({ id, scope }: ShortcutDefinition): string[] => {
    if (recorded?.actionId !== id || !holdsRecorded(id)) return [];
    const { chord, rival } = recorded;
    const remarks: string[] = [];
    if (rival && !holdsRecorded(rival.id)) {
      remarks.push(t('shortcuts.taken_from', '该键位原属「{name}」，已从那里解除。', { name: labelOf(t, rival) }));
    }
    // An action of another scope may use the same chord. If both are available, the one that comes first gets the key.
    const holders = buildChordIndex(bindings).get(chord) ?? [];
    // Suppose the holders are A of another scope and then the edited action B: A is both the
    // sharer and the first, so the remark on B says that A gets the key. With B first, the remark
    // still names A as the sharer but B as the one that runs.
    const sharer = holders.find((holder) => holder.scope !== scope);
    if (sharer) {
      const names = { name: labelOf(t, sharer), first: labelOf(t, holders[0]!) };
      remarks.push(t('shortcuts.shared_with', '「{name}」也用这个键位；两者都可用时，只执行「{first}」。', names));
    }
    return remarks;
  };

  // Runs on every render, so the results follow both the typed query and changed bindings. Groups
  // and gestures are counted together for the empty message, since a query may match gestures
  // alone.
  const { groups, gestures } = findShortcuts(query, bindings, t);
  return (
    <div className="flex min-h-0 flex-1 flex-col gap-3">
      <SearchField
        placeholder={t('shortcuts.search_placeholder', '搜索快捷键、动作名称 (如 ⌘Z、缩放)...')}
        value={query}
        onChange={setQuery}
      />
      {syncError && (
        <p role="alert" className="text-warn">
          {t('shortcuts.sync_failed', '无法同步到服务器，当前修改仅在本机生效：{reason}', {
            reason: user ? syncError : t('shortcuts.signed_out', '尚未登录'),
          })}
        </p>
      )}
      {isAdmin && (
        <Checkbox checked={siteMode} onChange={setSiteMode}>
          {t('shortcuts.site_mode', '编辑站点默认值（影响全站未自定义的用户）')}
        </Checkbox>
      )}
      <div className="-mr-2.5 min-h-0 flex-1 overflow-y-scroll">
        {groups.map(({ title, actions }) => (
          <SettingsGroup key={title} title={title}>
            {actions.map((action) => (
              <ShortcutRow
                key={action.id}
                action={action}
                layer={layer}
                capturing={capture?.actionId === action.id ? capture.mode : undefined}
                onCapture={(mode) => toggleCapture({ actionId: action.id, mode })}
                remarks={remarksOn(action)}
              />
            ))}
          </SettingsGroup>
        ))}
        {gestures.length > 0 && (
          <SettingsGroup
            title={
              <span className="flex items-center gap-1">
                <Mouse size={12} />
                {t('shortcuts.group.mouse', '鼠标操作（固定，不可自定义）')}
              </span>
            }
          >
            {gestures.map(({ label, gesture }) => (
              <div key={label} className="shortcut-row">
                {label}
                <span className="col-span-2 text-right text-muted">{gesture}</span>
              </div>
            ))}
          </SettingsGroup>
        )}
        {groups.length + gestures.length === 0 && (
          <p className="py-10 text-center text-faint">{t('shortcuts.search_empty', '未找到匹配的快捷键动作')}</p>
        )}
      </div>
    </div>
  );
}
