/*
 * Renders inspector cards for two cases in which an interaction does not show a game layer yet: an
 * extension was added but its view is still to be picked, or a binding exists that belongs to no
 * node. Both cards change the work through the `mounts` passed in, and run those calls inside
 * `attempt`, so an error that is thrown ends up as the text of the card's alert. Views, schema and
 * settings are worked out from the props on each render. The cards keep no copy of them, so a
 * change shows when the parent passes a new extension or mount.
 */
import {
  type PloqExtensionView,
  type PloqResources,
  type PloqRuntimeExtension,
  type PloqSnapshot,
  runtimeExtensionDisplayName,
} from '#schema';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { defaultConfigFromSchema } from '#studio/player-extensibility/mounts/configFields.ts';
import { readViewSchema } from '#studio/player-extensibility/mounts/interactionLayers.ts';
import type { ExtensionViewMount } from '#studio/player-extensibility/mounts/nodeMounts.ts';
import { createMountTarget, switchableViewsForBinding } from '#studio/player-extensibility/mounts/planning.ts';
import type * as RuntimeExtensionService from '#studio/player-extensibility/mounts/runtimeExtensionService.ts';
import { viewsForSlot } from '#studio/player-extensibility/mounts/slots.ts';
import type { ExtensionViewMounts } from '#studio/player-extensibility/mounts/useExtensionViewMounts.ts';
import { readExtensionConfigSchema, viewConfigFor } from '#studio/player-extensibility/mounts/viewConfig.ts';
import { CardAlert, CardTitle, NoSchemaConfigNotice, useRefusal } from './cardParts.tsx';
import { LayerInspectorRenderer } from './LayerInspectorRenderer.tsx';

interface CardProps {
  /**
   * The interaction that a view gets bound to from the card.
   */
  nodeId: string;
  mounts: ExtensionViewMounts;
}

/**
 * Puts the view's own help above the general hint about the slot, with a blank line between them.
 * Without a view, or for a view that has no help, the hint stands alone.
 */
const helpOf = (t: TranslateFn, view: PloqExtensionView | undefined) => {
  const hint = t(
    'inspector.extView.slot_hint_interaction',
    '交互游戏层：盖在交互节点上的游戏层（不是弹窗面），每个节点只能挂一个，再添加会自动换掉旧的；上层的 Esc / 星路图等弹窗打开时它照常显示，不会被挤掉。',
  );
  return view?.help ? `${view.help}\n\n${hint}` : hint;
};

interface ViewSelectProps {
  views: readonly PloqExtensionView[];
  /**
   * Id of the current view. The card for a new mount leaves it out, as no view is chosen there
   * yet.
   */
  value?: string;
  onChange: (view: PloqExtensionView) => void;
}

function ViewSelect({ views, value, onChange }: ViewSelectProps) {
  const { t } = useLanguage();
  const label = t('inspector.extView.view_label', '视图');
  const slot = t('inspector.interaction.custom_layer_tag', '交互游戏层');
  return (
    <PropertyRow label={label}>
      <RowSelect
        ariaLabel={label}
        value={value}
        options={views.map(({ id }) => ({ value: id, label: `${slot} · ${id}` }))}
        placeholder={t('inspector.extView.view_placeholder', '选择视图')}
        onChange={(id) => {
          const view = views.find((candidate) => candidate.id === id);
          // The select reports an id, but callers need the whole view. An id that is not in the
          // list is ignored.
          if (view) onChange(view);
        }}
      />
    </PropertyRow>
  );
}

export interface NewMountCardProps extends CardProps {
  extension: PloqRuntimeExtension;
  onDone: () => void;
}

/** Asks which view of an extension the node gets. */
export function NewMountCard({ extension, nodeId, mounts, onDone }: NewMountCardProps) {
  const { t } = useLanguage();
  const { refusal, attempt } = useRefusal();
  const views = viewsForSlot(extension.views, 'interaction');
  // Picking a view mounts it at once, without a button to confirm. `onDone` comes after
  // `mountView`, so a refusal that is thrown skips it: the card stays open with the reason and
  // another view can be picked.
  const mount = (view: PloqExtensionView) =>
    attempt(() => {
      mounts.mountView(extension.id, createMountTarget(extension, view, nodeId), 'interaction');
      onDone();
    });
  return (
    <UnityComponent
      title={
        <CardTitle
          name={runtimeExtensionDisplayName(extension)}
          badge={t('inspector.extView.tag_new', '新挂载')}
          tone="accent"
        />
      }
      help={helpOf(t, undefined)}
      onRemove={onDone}
      removeTitle={t('inspector.extView.remove_title', '移除挂载')}
    >
      <ViewSelect views={views} onChange={mount} />
      <CardAlert>{refusal}</CardAlert>
    </UnityComponent>
  );
}

export interface PendingMountCardProps extends CardProps {
  mount: ExtensionViewMount;
  /**
   * The card does not read the resources or the snapshot itself. They reach the settings form
   * through `surroundings`.
   */
  resources?: PloqResources | undefined;
  snapshot: PloqSnapshot;
}

/**
 * A view that isn't bound to an interaction yet. All interactions show this card, until the author binds the view to
 * one.
 */
export function PendingMountCard({ mount, nodeId, mounts, ...surroundings }: PendingMountCardProps) {
  const { t } = useLanguage();
  const { refusal, attempt } = useRefusal();
  const { extension, binding, view } = mount;
  // Serves the claim button, which passes the current view, and the view list, which passes
  // another one. Choosing from the list therefore binds to this node as well. The target carries
  // the id and the settings of the pending binding, so that what was set before binding goes
  // along.
  const bindHere = (chosen: PloqExtensionView) => {
    const target = { view: chosen, nodeId, config: binding.config, bindingId: binding.id };
    attempt(() => mounts.mountView(extension.id, target, 'interaction'));
  };
  // Takes a function from the stored settings to the new ones. The form merges its edit into what
  // is stored, whereas the button for the view's settings ignores that and replaces it.
  const update = (change: RuntimeExtensionService.ConfigChange) =>
    attempt(() => mounts.updateBindingConfig(extension.id, binding.id, change));

  const views = switchableViewsForBinding(extension, binding);
  const schema = readViewSchema(extension, view.id);
  const viewConfig = viewConfigFor(extension, view.id);
  const defaults = defaultConfigFromSchema(readExtensionConfigSchema(extension, view.id));
  // The button that overwrites the settings appears only if the extension holds settings for this
  // view and they differ from the binding's. Settings that the binding lacks count as their
  // defaults: with the default `{ speed: 1 }`, an empty binding equals a view config of `{ speed:
  // 1 }`, and the button stays away. Key order matters to the text comparison. Spreading the
  // defaults first gives their keys the same order, however the binding holds them.
  const hasOtherViewConfig =
    Object.keys(extension.viewConfigs[view.id] ?? {}).length > 0 &&
    JSON.stringify(viewConfig) !== JSON.stringify({ ...defaults, ...binding.config });
  return (
    <UnityComponent
      title={
        <CardTitle
          name={runtimeExtensionDisplayName(extension)}
          badge={t('inspector.extView.tag_pending', '待绑定')}
          tone="warn"
        />
      }
      help={helpOf(t, view)}
      onRemove={() => attempt(() => mounts.removeMount(extension.id, binding.id))}
      removeTitle={t('inspector.extView.remove_title', '移除挂载')}
    >
      {views.length > 1 && <ViewSelect views={views} value={view.id} onChange={bindHere} />}
      {Object.keys(schema).length > 0 ? (
        <LayerInspectorRenderer
          extensionId={extension.id}
          schema={schema}
          config={binding.config}
          nodeId={nodeId}
          {...surroundings}
          onChange={update}
        />
      ) : (
        <NoSchemaConfigNotice />
      )}
      <div className="prop-actions">
        <StudioButton size="compact" variant="primary" onClick={() => bindHere(view)}>
          {t('inspector.extView.claim_btn', '绑定到本节点')}
        </StudioButton>
        {hasOtherViewConfig && (
          <StudioButton size="compact" onClick={() => update(() => viewConfig)}>
            {t('inspector.extView.use_view_config', '用视图配置覆盖此处')}
          </StudioButton>
        )}
      </div>
      <CardAlert>{refusal}</CardAlert>
    </UnityComponent>
  );
}
