/*
 * Draws one inspector card in either of two states, inherited or own, decided by the record's data
 * under the schema's inheritKey. The state picks the context that the controls read from and
 * disables them while values are inherited. Two buttons switch between the states by writing a
 * patch through the original context's updateFields. The card holds no state, so the switch shows
 * once the caller passes the changed record back in.
 */
import { RotateCcw } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { ActionButtonsControl } from './host-controls/ActionButtonsControl.tsx';
import { CascadingPropertyPipe } from './inheritance.ts';
import { PropertyControlDispatcher } from './PropertyControlDispatcher.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import type { ComponentSchema, InspectorContext } from '#studio/components/inspector/schema.ts';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';

/** A card whose values follow a parent configuration until the author takes a copy of them. */
export function InheritableSection({ schema, context }: { schema: ComponentSchema; context: InspectorContext }) {
  const { inheritance, onRemove } = schema;
  // InspectorPanel chooses this section only when inheritance is set, so this check mainly narrows
  // the type for the code below.
  if (!inheritance) return null;

  const { sourceLabel, onJumpToSource } = inheritance;
  // Decided from the raw record, before the context is wrapped.
  const inherited = CascadingPropertyPipe.isInherited(context.data, inheritance.inheritKey);
  // Controls and actions get this wrapped context, while the title, the source label and both
  // patches work on the plain one.
  const effective = CascadingPropertyPipe.createInheritanceAwareContext(context, inheritance, inherited);
  return (
    <UnityComponent
      title={typeof schema.title === 'function' ? schema.title(context) : schema.title}
      help={schema.help}
      defaultCollapsed={schema.defaultCollapsed}
      onRemove={onRemove && (() => onRemove(context))}
    >
      <InheritanceRow
        label={context.t('inspector.inherit.status_label', '配置来源')}
        inherited={inherited}
        sourceLabel={typeof sourceLabel === 'function' ? sourceLabel(context) : sourceLabel}
        onOverride={() => context.updateFields(CascadingPropertyPipe.makeOverridePatch(inheritance, context))}
        onRestore={() => context.updateFields(CascadingPropertyPipe.makeRestorePatch(inheritance, context))}
        extra={
          onJumpToSource && (
            <StudioButton size="compact" variant="ghost" onClick={() => onJumpToSource(context)}>
              {context.t('inspector.inherit.jump_to_source', '前往配置')}
            </StudioButton>
          )
        }
      />
      {schema.properties.map((property) => (
        <PropertyControlDispatcher key={property.key} schema={property} context={effective} disabled={inherited} />
      ))}
      {schema.actions?.length ? (
        <ActionButtonsControl actions={schema.actions} context={effective} disabled={inherited} />
      ) : null}
    </UnityComponent>
  );
}

interface InheritanceRowProps {
  label: string;
  inherited: boolean;
  /**
   * Shown only while inherited is true.
   */
  sourceLabel: string;
  /**
   * Offered only while values are inherited, so it starts from the state in which the controls are
   * disabled.
   */
  onOverride: () => void;
  /**
   * Offered only once the node has values of its own, which the button's hint says are discarded.
   */
  onRestore: () => void;
  /** Stands beside the override button. */
  extra?: ReactNode;
}

/** Shows whether a section's values are inherited, and changes that. */
function InheritanceRow({ label, inherited, sourceLabel, onOverride, onRestore, extra }: InheritanceRowProps) {
  const { t } = useLanguage();
  // A sourceLabel of "第一章" gives "继承自第一章". The same text is the badge's tooltip, so a label that
  // is cut off can still be read.
  const source = inherited
    ? t('inspector.inherit.from', '继承自{source}', { source: sourceLabel })
    : t('inspector.inherit.own', '本节点独享');
  // The extra element belongs to the inherited branch, so the jump to the source disappears once
  // the node has its own values.
  return (
    <PropertyRow label={label}>
      <span className="prop-badge" title={source}>
        {source}
      </span>
      {inherited ? (
        <>
          <StudioButton size="compact" onClick={onOverride}>
            {t('inspector.inherit.override', '改为独享')}
          </StudioButton>
          {extra}
        </>
      ) : (
        <StudioButton
          size="compact"
          title={t('inspector.inherit.restore_hint', '丢弃本节点的独享配置，重新跟随上层')}
          onClick={onRestore}
        >
          <RotateCcw />
          {t('inspector.inherit.restore', '恢复继承')}
        </StudioButton>
      )}
    </PropertyRow>
  );
}
