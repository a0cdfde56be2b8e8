/*
 * Draws action buttons, given as a list or derived from a control's schema, and runs them. For an
 * action with a host, start calls the registry by id and passes the result to
 * applyHostActionResult; another action does its work in its own run, whose result isn't used. The
 * running id is the state shared by the row: while it is set, each button is disabled. Errors end
 * as a notice.
 */
import { useState } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { type ButtonVariant, StudioButton } from '#studio/components/StudioButton.tsx';
import { useLatest } from '#studio/components/useLatest.ts';
import { isDisabled, resolvePropertyHelp } from '#studio/components/inspector/context.ts';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import type {
  InspectorActionSchema,
  InspectorContext,
  PropertyControlSchema,
} from '#studio/components/inspector/schema.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { applyHostActionResult } from './builtinActions.ts';
import { buildHostActionArgs } from '#studio/registries/host-inspector/hostContext.ts';
import {
  getHostInspectorAction,
  isHostActionAvailable,
  runHostInspectorAction,
} from '#studio/registries/host-inspector/registry.ts';

export interface ActionButtonsControlProps {
  schema?: PropertyControlSchema;
  actions?: readonly InspectorActionSchema[];
  context: InspectorContext;
  disabled?: boolean;
}

function toStudioVariant(variant: InspectorActionSchema['variant']): ButtonVariant {
  return variant === 'primary' || variant === 'danger' ? variant : 'secondary';
}

/**
 * An empty buttons list counts as none. A control of type button becomes a single action that
 * reports the click to the schema's onChange as the value true.
 */
function actionsOf(schema: PropertyControlSchema | undefined): readonly InspectorActionSchema[] {
  if (schema?.buttons?.length) return schema.buttons;
  if (schema?.type !== 'button') return [];
  const { key, label = '', variant, disabled, onChange } = schema;
  return [{ id: key, label, variant, disabled, run: (context) => onChange?.(true, context) }];
}

function isUnavailable({ host }: InspectorActionSchema, { hostCapabilities }: InspectorContext): boolean {
  if (!host) return false;
  // Without a capability list it is enough that the action is registered. With a list, even an
  // empty one, the registry checks it against the action.
  return hostCapabilities ? !isHostActionAvailable(host.id, hostCapabilities) : !getHostInspectorAction(host.id);
}

/** A row of buttons, of which one runs at a time. */
export function ActionButtonsControl({ schema, actions, context, disabled = false }: ActionButtonsControlProps) {
  const [runningId, setRunningId] = useState<string>();
  // The author may go on editing during a long action, so its result is written into the latest record.
  const latestContext = useLatest(context);
  // Only an explicit false hides an action; without visibleIf the result is undefined and the
  // button stays. A given actions list wins over the schema, even if it is empty.
  const shown = (actions ?? actionsOf(schema)).filter((action) => action.visibleIf?.(context) !== false);
  // Has to stay below the hooks, which React needs to run in the same order on each render.
  if (!shown.length) return null;

  const start = async ({ id, host, run }: InspectorActionSchema) => {
    setRunningId(id);
    try {
      if (host) {
        // The arguments are built from the context the button was drawn with, so the action works
        // on the data as it was at the click.
        const result = await runHostInspectorAction(host.id, buildHostActionArgs(context, host.props));
        applyHostActionResult(latestContext.current, result);
      } else {
        await run?.(context);
      }
    } catch (error) {
      notify('error', errorText(error));
    } finally {
      // Also runs after an error; else one failed action would leave the row disabled.
      setRunningId(undefined);
    }
  };
  const buttons = (
    <div className="prop-actions">
      {shown.map((action) => {
        const isRunning = action.id === runningId;
        return (
          <StudioButton
            key={action.id}
            size="compact"
            variant={toStudioVariant(action.variant)}
            loading={isRunning}
            disabled={
              disabled || runningId !== undefined || isUnavailable(action, context) || isDisabled(action, context)
            }
            onClick={() => start(action)}
          >
            {action.icon}
            {isRunning ? '...' : action.label}
          </StudioButton>
        );
      })}
    </div>
  );
  if (schema?.type !== 'button_group' || !schema.label) return buttons;
  return (
    <PropertyRow label={schema.label} tooltip={schema.tooltip} help={resolvePropertyHelp(schema, undefined, context)}>
      {buttons}
    </PropertyRow>
  );
}
