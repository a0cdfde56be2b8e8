/*
 * Wraps the intent editor and its test bench as host controls and registers the built-in controls
 * and actions. The two wrappers take options, hints and prompt from the node, the value and the
 * context, and place the editor in a WideField. registerBuiltinHostInspectors has to run before a
 * schema's id can find any of them.
 */
import type { ReactNode } from 'react';
import { IntentTestBench } from '#studio/player-extensibility/intents/IntentTestBench.tsx';
import { OptionIntentEditor } from '#studio/player-extensibility/intents/OptionIntentEditor.tsx';
import { registerBuiltinHostActions } from './builtinActions.ts';
import { hintsOf, promptOf } from '#studio/registries/host-inspector/hostContext.ts';
import { registerHudButtonStyleHostInspector } from './HudButtonStyleHost.tsx';
import { registerPickerHostInspectors } from './pickers.tsx';
import { type HostInspectorProps, registerHostInspectorComponent } from '#studio/registries/host-inspector/registry.ts';

/** Puts the name above an editor that takes the whole width of the panel. */
function WideField({ label, help, children }: Pick<HostInspectorProps, 'label' | 'help'> & { children: ReactNode }) {
  return (
    <section className="prop-rows" aria-label={label}>
      {label && (
        <div>
          <h4 className="prop-label">{label}</h4>
          {help && <p className="prop-help">{help}</p>}
        </div>
      )}
      {children}
    </section>
  );
}

/**
 * The value passes through hintsOf before the editor gets it, while the editor's changes go to
 * onChange as they are.
 */
function OptionIntentsHost({ value, onChange, context, node, label, help }: HostInspectorProps) {
  const { options, exitsWithoutSticker } = node;
  const editor = { options, exitsWithoutSticker, value: hintsOf(value), prompt: promptOf(context), onChange };
  return (
    <WideField label={label} help={help}>
      <OptionIntentEditor {...editor} />
    </WideField>
  );
}

const DEFAULT_LEAD_MARGIN = 30;

/** How strictly answers are judged, in percent. An invalid value gives the default. */
function resolveLeadMargin(value: unknown): number {
  // Number turns a text "45" into 45, null into 0 and undefined into NaN; the last two both end as
  // 30.
  const margin = Number(value);
  return Number.isFinite(margin) && margin > 0 ? margin : DEFAULT_LEAD_MARGIN;
}

/**
 * Takes neither value nor onChange, so it stores nothing through its own key. Hints and margin
 * come from the record's optionIntents and leadMargin.
 */
function IntentTrialHost({ context, node, label: name, help }: HostInspectorProps) {
  // The node's data may be missing and its label may be of any type, hence the empty object here
  // and the string check below.
  const { label } = context.hostNodeData ?? {};
  const { fallbackOptionId } = context.data;
  return (
    <WideField label={name} help={help}>
      <IntentTestBench
        options={node.options}
        exitsWithoutSticker={node.exitsWithoutSticker}
        hints={hintsOf(context.data.optionIntents)}
        leadMargin={resolveLeadMargin(context.data.leadMargin)}
        fallbackOptionId={typeof fallbackOptionId === 'string' ? fallbackOptionId : undefined}
        prompt={promptOf(context)}
        nodeId={node.interactionId}
        nodeTitle={typeof label === 'string' ? label : undefined}
        chapterIndex={node.chapterIndex}
        chapterTitle={node.chapterTitle}
      />
    </WideField>
  );
}

/**
 * Lives as long as the module, so a second call registers nothing twice.
 */
let isRegistered = false;

/** Registers the built-in controls and actions that schemas can name by id. */
export function registerBuiltinHostInspectors(): void {
  if (isRegistered) return;
  isRegistered = true;
  registerBuiltinHostActions();
  registerPickerHostInspectors();
  registerHudButtonStyleHostInspector();
  // Schemas refer to these ids in host.id, so renaming one turns the controls that use it into a
  // note.
  registerHostInspectorComponent({ id: 'option-intents', title: '逐分支识别线索', render: OptionIntentsHost });
  registerHostInspectorComponent({ id: 'intent-trial', title: '试说与调试', render: IntentTrialHost });
}
