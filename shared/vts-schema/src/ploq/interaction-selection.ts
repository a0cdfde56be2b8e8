/**
 * Tells AI callers and extension developers how the outcome of an interaction is chosen: extensions report result
 * values, then the host picks the exit and applies its effects.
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
