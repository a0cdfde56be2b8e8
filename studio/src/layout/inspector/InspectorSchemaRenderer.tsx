/*
 * Builds one inspector context per render from the caller's record and callbacks, then draws each
 * visible schema as a panel with it. The panel type decides the frame: a card that follows a
 * parent, a bare group, or a titled card. The last two share the same content, a list of property
 * controls followed by action buttons.
 */
import { useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { ActionButtonsControl } from './host-controls/ActionButtonsControl.tsx';
import { createInspectorContext, type InspectorContextInput } from '#studio/components/inspector/context.ts';
import { InheritableSection } from './InheritableSection.tsx';
import { PropertyControlDispatcher } from './PropertyControlDispatcher.tsx';
import { RecentWrites } from '#studio/components/inspector/recentWrites.ts';
import type { ComponentSchema, InspectorContext } from '#studio/components/inspector/schema.ts';
import { UnityComponent, type UnityComponentProps } from '#studio/components/inspector/UnityComponent.tsx';

/**
 * The renderer supplies t and recentWrites itself, so callers cannot pass them.
 */
export interface InspectorSchemaRendererProps extends Omit<InspectorContextInput, 't' | 'recentWrites'> {
  components: readonly ComponentSchema[];
  appearance?: UnityComponentProps['appearance'];
}

/** Draws inspector panels from their schemas. The caller holds the edited record, and gets every edit. */
export function InspectorSchemaRenderer({
  components,
  appearance = 'default',
  ...surroundings
}: InspectorSchemaRendererProps) {
  const { t } = useLanguage();
  // The context is made anew on each render, so the record of recent writes is kept in state to
  // outlive it. The initializer function creates it once per mount.
  const [recentWrites] = useState(() => new RecentWrites());
  const context = createInspectorContext({ ...surroundings, t, recentWrites });
  // Only an explicit false hides a panel; a missing visibleIf shows it. A missing order counts as
  // 0, so orders 5, none and -1 are drawn as -1, none, 5, and equal orders keep their given
  // sequence.
  return components
    .filter((component) => component.visibleIf?.(context) !== false)
    .toSorted((a, b) => (a.order ?? 0) - (b.order ?? 0))
    .map((component) => (
      <InspectorPanel key={component.id} schema={component} context={context} appearance={appearance} />
    ));
}

interface InspectorPanelProps {
  schema: ComponentSchema;
  context: InspectorContext;
  appearance: UnityComponentProps['appearance'];
}

function InspectorPanel({ schema, context, appearance }: InspectorPanelProps) {
  const { type = 'section', onRemove } = schema;
  // An inheritable section without inheritance settings falls through to the bare group below,
  // since its type is not 'section'.
  if (type === 'inheritable_section' && schema.inheritance) {
    return <InheritableSection schema={schema} context={context} />;
  }
  // A bare group has no title, help, collapse or remove button, and it ignores appearance.
  if (type !== 'section') {
    return (
      <div className="prop-group">
        <PanelContent schema={schema} context={context} />
      </div>
    );
  }
  return (
    <UnityComponent
      title={typeof schema.title === 'function' ? schema.title(context) : schema.title}
      help={schema.help}
      defaultCollapsed={schema.defaultCollapsed}
      onRemove={onRemove && (() => onRemove(context))}
      appearance={appearance}
    >
      <PanelContent schema={schema} context={context} />
    </UnityComponent>
  );
}

/**
 * The wrapper div stays even when the dispatcher draws nothing for a hidden property, so its hint
 * anchor remains in the page.
 */
function PanelContent({ schema, context }: Pick<InspectorPanelProps, 'schema' | 'context'>) {
  return (
    <>
      {schema.properties.map((property) => (
        <div key={property.key} className="prop-anchor" data-hint-anchor={property.hintAnchor}>
          <PropertyControlDispatcher schema={property} context={context} />
        </div>
      ))}
      {schema.actions?.length ? <ActionButtonsControl actions={schema.actions} context={context} /> : null}
    </>
  );
}
