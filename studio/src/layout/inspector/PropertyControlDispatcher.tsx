import type { ComponentType } from 'react';
import { isDisabled } from '#studio/components/inspector/context.ts';
import type {
  InspectorContext,
  PropertyControlSchema,
  PropertyControlType,
} from '#studio/components/inspector/schema.ts';
import { useLatest } from '#studio/components/useLatest.ts';
import { AssetPickerFieldControl } from './declarative/controls/AssetPickerFieldControl.tsx';
import {
  SegmentedFieldControl,
  SelectFieldControl,
  ToggleFieldControl,
} from './declarative/controls/ChoiceFieldControls.tsx';
import type { FieldControlProps } from './declarative/controls/fieldControl.ts';
import { TimeoutModeControl } from './declarative/controls/TimeoutModeControl.tsx';
import {
  ColorFieldControl,
  NumberFieldControl,
  SliderFieldControl,
  TextFieldControl,
} from './declarative/controls/TypedFieldControls.tsx';
import { ActionButtonsControl } from './host-controls/ActionButtonsControl.tsx';
import { HostControlRenderer } from './host-controls/HostControlRenderer.tsx';

const FIELD_CONTROLS: Partial<Record<PropertyControlType, ComponentType<FieldControlProps>>> = {
  text: TextFieldControl,
  textarea: TextFieldControl,
  number: NumberFieldControl,
  slider: SliderFieldControl,
  timeout: TimeoutModeControl,
  toggle: ToggleFieldControl,
  select: SelectFieldControl,
  segmented: SegmentedFieldControl,
  color: ColorFieldControl,
  asset: AssetPickerFieldControl,
};

export interface PropertyControlDispatcherProps {
  schema: PropertyControlSchema;
  context: InspectorContext;
  /** Disables the control, as when its whole card is disabled. Controls of type "custom" and "host" ignore it. */
  disabled?: boolean;
}

/**
 * Draws the control that edits one property. Each node gets controls of its own, so that a draft is neither shown in
 * nor committed to the node that is selected next.
 */
export function PropertyControlDispatcher(props: PropertyControlDispatcherProps) {
  return <PropertyControl key={props.context.nodeId} {...props} />;
}

function PropertyControl({ schema, context, disabled = false }: PropertyControlDispatcherProps) {
  // Typed text may be committed long after this render, so it is written into the node's latest record.
  const latestContext = useLatest(context);
  if (schema.visibleIf?.(context) === false) return null;
  if (schema.type === 'host') return <HostControlRenderer schema={schema} context={context} />;

  const isOff = disabled || isDisabled(schema, context);
  if (schema.type === 'button' || schema.type === 'button_group') {
    return <ActionButtonsControl schema={schema} context={context} disabled={isOff} />;
  }

  const stored = context.getValue(schema.key);
  const value = stored === undefined ? schema.defaultValue : stored;
  const onChange = (next: unknown) => {
    latestContext.current.setValue(schema.key, next);
    schema.onChange?.(next, latestContext.current);
  };
  if (schema.type === 'custom') {
    const Custom = schema.render;
    return Custom && <Custom value={value} onChange={onChange} context={context} schema={schema} />;
  }
  const Field = FIELD_CONTROLS[schema.type];
  return Field && <Field schema={schema} value={value} disabled={isOff} onChange={onChange} context={context} />;
}
