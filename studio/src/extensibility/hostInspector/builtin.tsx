import { OptionIntentEditor } from '#studio/player-extensibility/intents/OptionIntentEditor.tsx';
import { registerBuiltinHostActions } from './builtinActions.ts';
import { hintsOf, promptOf } from './hostContext.ts';
import { registerHudButtonStyleHostInspector } from './HudButtonStyleHost.tsx';
import { registerPickerHostInspectors } from './pickers.tsx';
import { type HostInspectorProps, registerHostInspectorComponent } from './registry.ts';

export function OptionIntentsHost({ value, onChange, context, node }: HostInspectorProps) {
  return (
    <OptionIntentEditor options={node.options} value={hintsOf(value)} onChange={onChange} prompt={promptOf(context)} />
  );
}

let isRegistered = false;

/** What panels may name by id from the start. */
export function registerBuiltinHostInspectors(): void {
  if (isRegistered) return;
  isRegistered = true;
  registerBuiltinHostActions();
  registerPickerHostInspectors();
  registerHudButtonStyleHostInspector();
  registerHostInspectorComponent({ id: 'option-intents', title: '逐分支识别线索', render: OptionIntentsHost });
}
