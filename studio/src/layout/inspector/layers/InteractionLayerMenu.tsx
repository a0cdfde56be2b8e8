/*
 * Fills the add menu with rows that put a game layer on an interaction: first the official
 * extensions that have an interaction view, then a searchable list of the snapshot's extensions. A
 * pick from either part goes through `run`, which closes the menu and reports an error as a
 * notice. Official rows mount directly, while the others go through `pickExtensionMount`, which
 * also gets `onChooseView` for extensions with several views.
 */
import { Gamepad2 } from 'lucide-react';
import { listOfficialExtensions } from '#core';
import type { PloqSnapshot } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { listInteractionLayers } from '#studio/player-extensibility/mounts/interactionLayers.ts';
import { officialName } from '#studio/player-extensibility/mounts/officialTexts.ts';
import { useExtensionViewMounts } from '#studio/player-extensibility/mounts/useExtensionViewMounts.ts';
import { MenuRow } from '../node-cards/AddComponentMenu.tsx';
import { buildExtensionMountMenuEntries, type ExtensionMountMenuEntry, pickExtensionMount } from './mountActions.ts';
import { SearchableMenuList } from './SearchableMenuList.tsx';

export interface InteractionLayerMenuProps {
  nodeId: string;
  snapshot: PloqSnapshot | undefined;
  close: () => void;
  /** Called when the picked extension has several views that can be mounted. */
  onChooseView: (extensionId: string) => void;
}

/** The part of the add menu that puts game layers on an interaction. */
export function InteractionLayerMenu({ nodeId, snapshot, close, onChooseView }: InteractionLayerMenuProps) {
  const { t } = useLanguage();
  const mounts = useExtensionViewMounts();
  // Closes the menu before mounting, so it is gone whether or not the mount succeeds. A reason for
  // refusal could no longer be shown in the menu, hence the notice.
  const run = (mount: () => void) => {
    close();
    try {
      mount();
    } catch (error) {
      notify('error', error as Error);
    }
  };
  const slot = t('inspector.interaction.custom_layer_tag', '交互游戏层');
  const slotAdded = `${slot} · ${t('inspector.common.added', '已添加')}`;

  const layers = listInteractionLayers(snapshot, nodeId);
  // One interaction view is enough to be listed, whatever slots the other views are for.
  const official = listOfficialExtensions().filter(({ views }) => views.some((view) => view.slot === 'interaction'));
  // Without a snapshot there are no entries and the searchable section is left out, but the
  // official rows are still drawn.
  const entries = buildExtensionMountMenuEntries(snapshot?.runtimeExtensions ?? [], nodeId);
  return (
    <>
      {official.map((definition) => {
        const { id } = definition;
        // Compares extensions, not views: one layer of the extension among the node's layers is
        // enough to disable its row.
        const isAdded = layers.some(({ extensionId }) => extensionId === id);
        return (
          <MenuRow
            key={id}
            icon={Gamepad2}
            label={officialName(t, definition)}
            badge={isAdded ? slotAdded : slot}
            badgeTone={isAdded ? 'muted' : 'accent'}
            disabled={isAdded}
            title={isAdded ? t('inspector.interaction.layer_already_added', '当前节点已挂载此交互层') : id}
            onClick={() => run(() => mounts.mountInteractionLayer(id, nodeId))}
          />
        );
      })}
      {entries.length > 0 && (
        <ExtensionMountMenuSection
          entries={entries}
          onPick={(entry) => run(() => pickExtensionMount(entry, mounts, onChooseView))}
        />
      )}
    </>
  );
}

interface ExtensionMountMenuSectionProps {
  entries: readonly ExtensionMountMenuEntry[];
  onPick: (entry: ExtensionMountMenuEntry) => void;
}

/** The work's own extensions that are on. Those that can't be mounted here are listed with the reason. */
function ExtensionMountMenuSection({ entries, onPick }: ExtensionMountMenuSectionProps) {
  const { t } = useLanguage();
  const slot = t('inspector.interaction.custom_layer_tag', '交互游戏层');
  // The keys are the reasons that an unavailable action can have, and the matching record is
  // spread into the menu item. For `already-mounted` the hint itself says that the view was added;
  // for `no-eligible-view` the hint is just the slot, and the tooltip explains why the row is
  // disabled. A further reason needs its own record here.
  const obstacles = {
    'already-mounted': {
      hint: `${slot} · ${t('inspector.common.added', '已添加')}`,
      title: t('inspector.extView.menu_mounted_hint', '该扩展的本类型视图已挂载（可在卡片中配置）'),
    },
    'no-eligible-view': {
      hint: slot,
      title: t('inspector.extView.menu_no_eligible_hint', '该扩展没有本设置位可挂的视图（挂载类型不匹配，不可挂）'),
    },
  };
  return (
    <SearchableMenuList
      items={entries.map(({ extensionId, name, action }) => ({
        id: extensionId,
        label: name,
        icon: Gamepad2,
        ...(action.kind === 'unavailable'
          ? { ...obstacles[action.reason], disabled: true }
          : { hint: slot, title: t('inspector.extView.menu_add_hint', '把该扩展的本类型视图挂载到当前设置位') }),
      }))}
      onPick={(id) => {
        // The list hands back only an id, so the entry is looked up again for the action it
        // carries.
        const entry = entries.find(({ extensionId }) => extensionId === id);
        if (entry) onPick(entry);
      }}
      placeholder={t('inspector.extView.menu_search_placeholder', '搜索扩展')}
      emptyLabel={t('inspector.extView.menu_search_empty', '没有匹配的扩展')}
    />
  );
}
