/**
 * The settings of one view of an extension. The forms keep no copy: a change is merged into the latest stored settings.
 */
import { useMemo } from 'react';
import type { OfficialExtensionDefinition } from '#core';
import type {
  ConfigSchema,
  PloqExtensionBinding,
  PloqExtensionView,
  PloqRuntimeExtension,
  PloqSnapshot,
} from '#schema';
import { ErrorLine } from '#studio/components/inspector/PropertyRow.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { NoSchemaConfigNotice, useRefusal } from '#studio/layout/inspector/layers/cardParts.tsx';
import { LayerInspectorRenderer } from '#studio/layout/inspector/layers/LayerInspectorRenderer.tsx';
import { readViewSchema } from '#studio/player-extensibility/mounts/interactionLayers.ts';
import { officialSchema } from '#studio/player-extensibility/mounts/officialTexts.ts';
import * as RuntimeExtensionService from '#studio/player-extensibility/mounts/runtimeExtensionService.ts';
import { slotLabelOf } from '#studio/player-extensibility/mounts/slots.ts';
import { useExtensionViewMounts } from '#studio/player-extensibility/mounts/useExtensionViewMounts.ts';
import { hasViewConfigSchemas } from '#studio/player-extensibility/mounts/viewConfig.ts';
import { officialViewSchema } from './renderTargets.ts';

/**
 * Binds `t` to the key prefix that the texts here share: `text('view_label', …)` looks up
 * `left_sidebar.inspect_ext.view_label`.
 */
const textsOf = (t: TranslateFn) => (key: string, fallback: string, values?: { count: number }) =>
  t(`left_sidebar.inspect_ext.${key}`, fallback, values);

interface ExtensionViewConfigPageProps {
  snapshot: PloqSnapshot;
  extension: PloqRuntimeExtension;
  view: PloqExtensionView | undefined;
  /** The mount whose settings are edited; without one, the settings of the view itself. */
  binding?: PloqExtensionBinding;
}

/**
 * Edits one of two stores. With a binding, the form reads the binding's `config` and writes
 * through `updateBindingConfig`; without one, it reads the view's entry in `viewConfigs` and
 * writes through `setViewConfig`. Reading and writing must switch together, or the form would show
 * one store while changing the other.
 */
export function ExtensionViewConfigPage({ snapshot, extension, view, binding }: ExtensionViewConfigPageProps) {
  const { t } = useLanguage();
  const text = textsOf(t);
  const actions = useExtensionViewMounts();
  // The fallback only lets the calls below run without a view. `hasFields` is false in that case,
  // so no form can store settings under this id.
  const viewId = view?.id ?? '';
  // For a `hudItem` view, `withButtonStyle` can build a new object on each call; the memo keeps
  // the same schema between renders until a dependency changes.
  const schema = useMemo(
    () => withButtonStyle(readViewSchema(extension, viewId), view, t),
    [extension, viewId, view, t],
  );
  // Selects the wording only; `onChange` takes the same path for both kinds. Views of the
  // `interaction` slot are described as templates copied at mounting, all others as kept in step
  // with their mounts. A binding outranks both in `scope` and hides both notices.
  const isLive = view !== undefined && view.slot !== 'interaction';
  const scope = binding
    ? `${text('binding_label', '此处挂载')}：${binding.id}`
    : isLive
      ? text('view_config_live_label', '视图配置（实时同步到已挂载实例）')
      : text('view_config_label', '视图配置（挂载时复制为初始配置）');
  // Needs a view as well as fields, since the schema is read even without a view. When this is
  // false, the note depends on whether `hasViewConfigSchemas` holds for the extension as a whole.
  const hasFields = view !== undefined && Object.keys(schema).length > 0;
  return (
    <>
      <div className="prop-group">
        <p className="prop-status">{`${text('view_label', '视图')}：${viewId || '—'} · ${scope}`}</p>
        {hasFields && !binding && isLive && (
          <p className="prop-status">
            {text(
              'view_config_sync_notice',
              '该挂载位是全作品唯一的：这里的参数会实时同步到已挂载实例，预览与真机同一套。',
            )}
          </p>
        )}
        {hasFields && !binding && !isLive && (
          <TemplateNotice viewId={viewId} bindings={extension.bindings}>
            {text(
              'view_config_notice',
              '这里的参数随作品保存；挂到交互节点时会复制一份作为初始配置，之后两边各自独立。',
            )}
          </TemplateNotice>
        )}
        {!hasFields && (hasViewConfigSchemas(extension) ? <NoFieldsNotice /> : <NoSchemaConfigNotice />)}
      </div>
      {hasFields && (
        <SettingsForm
          key={`${extension.id}:${viewId}`}
          extensionId={extension.id}
          snapshot={snapshot}
          schema={schema}
          config={binding?.config ?? extension.viewConfigs[viewId] ?? {}}
          onChange={(change) =>
            binding
              ? actions.updateBindingConfig(extension.id, binding.id, change)
              : actions.setViewConfig(extension.id, viewId, change)
          }
        />
      )}
    </>
  );
}

interface OfficialInspectConfigPaneProps {
  snapshot: PloqSnapshot;
  definition: OfficialExtensionDefinition;
  view: PloqExtensionView;
}

/**
 * Counterpart of ExtensionViewConfigPage for official extensions. The stored settings come from
 * the binding found for the view, as there is no `viewConfigs` here, and changes go to
 * `setOfficialViewConfig`.
 */
export function OfficialInspectConfigPane({ snapshot, definition, view }: OfficialInspectConfigPaneProps) {
  const { t } = useLanguage();
  const text = textsOf(t);
  const actions = useExtensionViewMounts();
  const { id } = definition;
  const schema = useMemo(
    () => withButtonStyle(officialSchema(t, definition.id, officialViewSchema(definition, view.id)), view, t),
    [definition, view, t],
  );
  // The work may have no record of this extension. The form then starts from an empty config, and
  // a change can still be sent, because it is addressed by extension and view id and not by a
  // binding.
  const bindings = snapshot.officialExtensions?.find((record) => record.id === id)?.bindings ?? [];
  const hasFields = Object.keys(schema).length > 0;
  return (
    <>
      <div className="prop-group">
        <p className="prop-status">{`${text('view_label', '视图')}：${view.id} · ${slotLabelOf(view.slot)}`}</p>
        {view.slot === 'interaction' && (
          <TemplateNotice viewId={view.id} bindings={bindings}>
            {text(
              'official_interaction_template',
              '交互视图参数为挂载模板：挂到交互节点时复制一份作为初始配置，之后各节点独立。',
            )}
          </TemplateNotice>
        )}
        {!hasFields && <NoFieldsNotice />}
      </div>
      {hasFields && (
        <SettingsForm
          key={`${id}:${view.id}`}
          extensionId={id}
          snapshot={snapshot}
          schema={schema}
          config={RuntimeExtensionService.findViewBinding(bindings, view.id)?.config ?? {}}
          onChange={(change) => actions.setOfficialViewConfig(id, view.id, change)}
        />
      )}
    </>
  );
}

/** Adds a setting for the look of the view's button in the player's bar, unless the view declares its own `style`. */
function withButtonStyle(schema: ConfigSchema, view: PloqExtensionView | undefined, t: TranslateFn): ConfigSchema {
  // A missing view also ends here, so callers needn't check for one first.
  if (view?.slot !== 'hudItem' || 'style' in schema) return schema;
  // A view may declare no `button`, which leaves both values undefined. `defaultMode` is passed on
  // only for the kind `custom`. The new field is placed before the spread so that it comes first
  // in the schema, and the check above ensures that the spread can't overwrite it.
  const { modes, kind } = view.button ?? {};
  return {
    style: {
      type: 'host',
      label: t('left_sidebar.controls.hud_button_style', '按钮外观'),
      description: t(
        'left_sidebar.controls.hud_button_style_hint',
        '图标 / 贴图由宿主统一绘制（与星路图按钮同款），只有「自定义」需要扩展自己画。',
      ),
      host: { id: 'hud-button-style', props: { modes, defaultMode: kind === 'custom' ? kind : undefined } },
    },
    ...schema,
  };
}

interface TemplateNoticeProps {
  viewId: string;
  bindings: readonly PloqExtensionBinding[];
  children: string;
}

/**
 * Warns that the settings are a template, and adds how many mounts already exist if there are any.
 */
function TemplateNotice({ viewId, bindings, children }: TemplateNoticeProps) {
  const text = textsOf(useLanguage().t);
  // A binding without a `viewId` counts for whichever view is shown. For view `b`, enabled
  // bindings with `b` and with no id plus a disabled one with `b` and an enabled one with `c` give
  // 2.
  const count = bindings.filter((binding) => binding.enabled && (binding.viewId ?? viewId) === viewId).length;
  return (
    <p className="prop-status is-warning">
      {children} {count > 0 && text('view_config_mounted', '当前已挂载 {count} 处，各自保留自己的参数。', { count })}
    </p>
  );
}

function NoFieldsNotice() {
  const text = textsOf(useLanguage().t);
  return (
    <p className="prop-note">{text('no_config', '该视图无需配置：扩展按视图声明配置项，本视图未声明任何可配项')}</p>
  );
}

interface SettingsFormProps {
  extensionId: string;
  snapshot: PloqSnapshot;
  schema: ConfigSchema;
  config: Record<string, unknown>;
  onChange: (change: RuntimeExtensionService.ConfigChange) => void;
}

/**
 * Runs each change through `attempt` and shows the refusal under the form. Callers key this
 * component by extension and view, so moving to another view mounts a new form and the old refusal
 * doesn't carry over.
 */
function SettingsForm({ onChange, ...form }: SettingsFormProps) {
  const { refusal, attempt } = useRefusal();
  return (
    <>
      <LayerInspectorRenderer
        {...form}
        nodeId=""
        resources={form.snapshot.resources}
        onChange={(change) => attempt(() => onChange(change))}
      />
      <ErrorLine text={refusal} />
    </>
  );
}
