/** What an author sells: chapters and exits. */
import { z } from 'zod';

/**
 * The check refuses and never trims: " e" fails instead of becoming "e". A parsed id is therefore
 * exactly the stored one, and comparing ids by equality stays reliable.
 */
export const StableIdSchema = z
  .string()
  .min(1)
  .refine(hasNoOuterSpace, { error: 'Stable IDs must not contain outer whitespace' });

/** Ids of the records exchanged with the granting service. */
const Id = z.string().min(1).max(255).refine(hasNoOuterSpace);

/**
 * Must remain a function declaration. The schemas above use it while the module loads, which works
 * only because declarations are hoisted; a `const` here would throw.
 */
function hasNoOuterSpace(text: string): boolean {
  return text === text.trim();
}

export const PloqAccessMethodSchema = z.enum(['coins', 'ad', 'subscription']);

/** How long an unlock lasts. */
export const PloqEntitlementScopeSchema = z.enum(['permanent', 'session', 'action']);
export type PloqEntitlementScope = z.infer<typeof PloqEntitlementScopeSchema>;

export const PloqCommercialOverrideFieldSchema = z.enum(['mode', 'methods', 'coinPrice']);

/**
 * Zero is a valid price and differs from an absent one.
 */
export const PloqCoinPriceSchema = z.int().min(0);

/**
 * A set drops repeats, so ['ad', 'ad'] has size 1 against length 2 and is refused. Overrides use
 * this schema as well: they may leave the list out, but may not send an empty one.
 */
const MethodsSchema = z
  .array(PloqAccessMethodSchema)
  .min(1)
  .refine((methods) => new Set(methods).size === methods.length, { error: 'Duplicate access methods' });

/**
 * Both shapes are strict, so a chapter target that also carries an `exitId` is refused instead of
 * losing the extra field.
 */
export const PloqCommercialTargetSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('enterChapter'), chapterUnitId: StableIdSchema }),
  z.strictObject({
    kind: z.literal('selectExit'),
    chapterUnitId: StableIdSchema,
    interactionId: StableIdSchema,
    exitId: StableIdSchema,
  }),
]);
export type PloqCommercialTarget = z.infer<typeof PloqCommercialTargetSchema>;

/** A key for comparing targets: equal targets have equal keys. */
export function commercialTargetKey(target: PloqCommercialTarget): string {
  // JSON keeps the borders between ids, which may contain any separator themselves. Joined with
  // colons, the ids "a:b", "c" and "a", "b:c" would give the same key. A field added to a target
  // must be added here too, or different targets would count as duplicates.
  return JSON.stringify(
    target.kind === 'enterChapter'
      ? [target.kind, target.chapterUnitId]
      : [target.kind, target.chapterUnitId, target.interactionId, target.exitId],
  );
}

/**
 * The price is compared with undefined, not tested for truth, so coins at price 0 pass. A price
 * without coins passes as well. The issue's path points at `coinPrice`, since the error belongs to
 * the missing field and not to the policy as a whole.
 */
const RestrictedPolicySchema = z
  .strictObject({
    mode: z.literal('restricted'),
    methods: MethodsSchema,
    coinPrice: PloqCoinPriceSchema.optional(),
  })
  .refine(({ methods, coinPrice }) => !methods.includes('coins') || coinPrice !== undefined, {
    path: ['coinPrice'],
    error: 'Coins require an explicit price',
  });

/**
 * "inherit" and "free" are strict and carry nothing else: a free policy with a `coinPrice` is
 * refused.
 */
export const PloqCommercialPolicySchema = z.discriminatedUnion('mode', [
  z.strictObject({ mode: z.literal('inherit') }),
  z.strictObject({ mode: z.literal('free') }),
  RestrictedPolicySchema,
]);
export type PloqCommercialPolicy = z.infer<typeof PloqCommercialPolicySchema>;

/**
 * Inheriting is refused here but allowed in a point's policy, which shares the same schema.
 */
export const PloqCommercialDefaultsSchema = z.strictObject({
  /** How many chapters are free by default, counted from the first. */
  freeChapterCount: z.int().min(0),
  policy: PloqCommercialPolicySchema.refine(({ mode }) => mode !== 'inherit', {
    error: 'Work defaults cannot inherit',
  }),
});

export const PloqCommercialPointSchema = z.strictObject({
  /** Never changes once the point exists. */
  pointId: StableIdSchema,
  target: PloqCommercialTargetSchema,
  label: z.string(),
  /** What an unlock grants; points that share a key are unlocked together. */
  entitlementKey: StableIdSchema,
  scope: PloqEntitlementScopeSchema,
  policy: PloqCommercialPolicySchema,
  /** Has no effect. Kept so that older works stay unchanged. */
  overridableFields: z.array(PloqCommercialOverrideFieldSchema).default([]),
});
export type PloqCommercialPoint = z.infer<typeof PloqCommercialPointSchema>;

/**
 * The checks that need more than one point live here, since a point's own schema can't see its
 * neighbours. Each point is compared with those before it, so an issue lands on the later point of
 * a clashing pair. One point can get several issues.
 */
export const PloqCommercialSchema = z
  .strictObject({
    points: z.array(PloqCommercialPointSchema),
    defaults: PloqCommercialDefaultsSchema.optional(),
  })
  .superRefine(({ points }, context) => {
    const ids = new Set<string>();
    const targets = new Set<string>();
    const scopes = new Map<string, PloqEntitlementScope>();
    points.forEach((point, index) => {
      const report = (member: keyof PloqCommercialPoint, message: string) =>
        context.addIssue({ code: 'custom', path: ['points', index, member], message });
      const target = commercialTargetKey(point.target);
      if (ids.has(point.pointId)) report('pointId', 'Duplicate commercial point ID');
      if (targets.has(target)) report('target', 'Multiple policies for one target');
      // The first point with a key finds no entry and is compared with its own scope, so it never
      // reports.
      if ((scopes.get(point.entitlementKey) ?? point.scope) !== point.scope) {
        report('scope', 'Shared entitlement must use the same scope');
      }
      ids.add(point.pointId);
      targets.add(target);
      // Stored even after a mismatch, so the next point is compared with the latest scope. The
      // scopes permanent, session, session give one issue, at index 1; permanent, session,
      // permanent give two, at 1 and 2.
      scopes.set(point.entitlementKey, point.scope);
    });
  });
export type PloqCommercial = z.infer<typeof PloqCommercialSchema>;

/** The policy fields that the granting service may override. */
export const PloqCommercialOverrideSchema = z.strictObject({
  mode: z.enum(['inherit', 'free', 'restricted']).optional(),
  methods: MethodsSchema.optional(),
  coinPrice: PloqCoinPriceSchema.optional(),
});

/**
 * Bare fields, so that two strict objects can spread them. Spreading brings no rule along, so each
 * schema must add the `selectsPoint` refinement itself.
 */
const pointSelector = {
  pointId: Id.optional(),
  target: PloqCommercialTargetSchema.optional(),
};
/**
 * Either field is enough, and both together pass too.
 */
const selectsPoint = (value: { pointId?: string; target?: PloqCommercialTarget }) =>
  value.pointId !== undefined || value.target !== undefined;
const NO_POINT = { error: 'Supply pointId or target' };

export const PloqCommercialPointSelectorSchema = z.strictObject(pointSelector).refine(selectsPoint, NO_POINT);

/**
 * `expectedCoinPrice` and `adSessionId` are optional whatever the method is; this schema doesn't
 * tie them to it.
 */
export const PloqCommercialUnlockRequestSchema = z
  .strictObject({
    ...pointSelector,
    contentRevision: Id,
    policyRevision: Id,
    idempotencyKey: Id,
    method: PloqAccessMethodSchema,
    expectedCoinPrice: PloqCoinPriceSchema.optional(),
    adSessionId: Id.optional(),
  })
  .refine(selectsPoint, NO_POINT);

/**
 * `override` may be null but not absent: a state without an override has to say so.
 */
export const PloqCommercialPointStateSchema = z.strictObject({
  pointId: Id,
  target: PloqCommercialTargetSchema,
  entitlementKey: z.string().min(1),
  scope: PloqEntitlementScopeSchema,
  contentRevision: Id,
  policyRevision: Id,
  override: PloqCommercialOverrideSchema.nullable(),
});
