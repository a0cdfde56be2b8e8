export * from './targets.ts';
export * from './optionEvents.ts';
export * from './summaries.ts';
export * from './OptionConditionEditor.tsx';
export * from './OptionEffectEditor.tsx';
export * from './OptionEventsPanel.tsx';
