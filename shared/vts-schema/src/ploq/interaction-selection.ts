/**
 * How the outcome of an interaction is chosen, as told to AI callers and to the authors of extensions: extensions report
 * result values, the host picks the exit and applies its effects.
 */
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
