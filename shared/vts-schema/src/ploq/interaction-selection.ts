/** How an exit is chosen, for AI callers and extension developers: extensions report values, the host chooses. */
export const INTERACTION_SELECTION_MODEL = Object.freeze({
  source: 'stage_output',
  conditionJoin: 'all',
  effectsAppliedOnSubmit: true,
  extensionMustNotApplyEffects: true,
  extensionResultScope: 'stage_local',
  extensionResultSelection: 'first_enabled_stage_output',
  extensionDeclaresBranches: false,
  timeoutOptionId: 'timeout',
  outcomes: Object.freeze(['accepted', 'authorization-pending']),
  errors: Object.freeze(['INVALID_TARGET', 'STALE_INSTANCE', 'ALREADY_SUBMITTED', 'NOT_READY']),
  numberEffectOperators: Object.freeze(['+', '-', '*', '/', '=']),
  scalarEffectOperators: Object.freeze(['=']),
  settledFields: Object.freeze(['selectedOptionId', 'isTimedOut']),
});
