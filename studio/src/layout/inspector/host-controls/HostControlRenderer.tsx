/*
 * Looks up the component that a schema names and renders it with the value, node, config and
 * capabilities drawn from the context. If it isn't registered or lacks a capability, a note with
 * the reason takes its place. A change is written to the record first and then reported to the
 * schema's own onChange.
 */
import { useLatest } from '#studio/components/useLatest.ts';
import { resolvePropertyHelp } from '#studio/components/inspector/context.ts';
import type { InspectorContext, PropertyControlSchema } from '#studio/components/inspector/schema.ts';
import { joined } from '#studio/i18n/language.tsx';
import { collectCapabilities, resolveNode } from '#studio/registries/host-inspector/hostContext.ts';
import { getHostInspectorComponent, isHostInspectorAvailable } from '#studio/registries/host-inspector/registry.ts';

export interface HostControlRendererProps {
  schema: PropertyControlSchema;
  context: InspectorContext;
}

/** Draws a studio control that a schema names by id, or says why it isn't available. */
export function HostControlRenderer({ schema, context }: HostControlRendererProps) {
  const latestContext = useLatest(context);
  const id = schema.host?.id ?? '';
  const component = getHostInspectorComponent(id);
  const capabilities = collectCapabilities(context);
  if (!component || !isHostInspectorAvailable(id, capabilities)) {
    const { t } = context;
    // A component that was found can only be here because the capability check failed, so the note
    // names what it requires. Otherwise the id is at fault, or was never declared.
    const reason = component
      ? t('inspector.host.not_granted', '当前作品/环境未开通该控件所需能力：{names}', {
          names: joined(component.requires ?? []),
        })
      : t('inspector.host.unknown', '未知控件：{id}', {
          id: id || t('inspector.host.undeclared', '(未声明 host.id)'),
        });
    return (
      <div role="note" className="prop-note">
        {schema.label}：{reason}
      </div>
    );
  }
  const Control = component.render;
  return (
    <Control
      value={context.getValue(schema.key)}
      onChange={(value) => {
        // Reads the context at the time of the call, so a control that reports late doesn't write
        // through an outdated one.
        latestContext.current.setValue(schema.key, value);
        schema.onChange?.(value, latestContext.current);
      }}
      context={context}
      node={resolveNode(context)}
      config={schema.host?.props ?? {}}
      capabilities={capabilities}
      label={schema.label}
      help={resolvePropertyHelp(schema, undefined, context)}
    />
  );
}
