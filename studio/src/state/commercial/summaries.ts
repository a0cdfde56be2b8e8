/** Unlock rules in a few words, for their editors and for the cards on the canvas. */
import { currentLang, translate } from '#studio/i18n/language.tsx';
import type { PloqCommercial, PloqCommercialPoint, PloqCommercialPolicy } from '#schema';

export interface CommercialSummary {
  mode: PloqCommercialPolicy['mode'];
  modeLabel: string;
  text: string;
  title: string;
}

/** By exit id. */
export type CommercialSummaries = Readonly<Record<string, CommercialSummary>>;

/**
 * Holds keys with their fallback texts instead of finished labels, so each call translates into
 * the language in use at that moment.
 */
const MODE_LABELS: Record<PloqCommercialPolicy['mode'], readonly [key: string, text: string]> = {
  inherit: ['commercial.inherit', '继承配置'],
  restricted: ['commercial.own', '单独配置'],
  free: ['commercial.free', '免费'],
};

export function commercialModeLabel(policy?: PloqCommercialPolicy): string {
  // A missing policy counts as free.
  return translate(...MODE_LABELS[policy?.mode ?? 'free']);
}

export function commercialPolicySummary(policy?: PloqCommercialPolicy): string {
  if (policy?.mode !== 'restricted') return commercialModeLabel(policy);
  // All three texts are built before any is picked, so the price may be undefined when coins is
  // not among the methods.
  const ways = {
    coins: translate('commercial.price_of', '{price} 金币', { price: policy.coinPrice }),
    subscription: translate('commercial.subscription', '会员'),
    ad: translate('commercial.ad', '看广告'),
  };
  // The order of the methods is kept: coins at a price of 5 and then ad give "5 金币 · 看广告" with the
  // fallback texts.
  return policy.methods.map((method) => ways[method]).join(' · ');
}

/**
 * One shared object, so repeated calls that find no rules return the same identity.
 */
const NONE: CommercialSummaries = {};

function newCache() {
  // Weak keys let the summaries go together with a rules record that nothing else holds.
  return new WeakMap<PloqCommercial, ReadonlyMap<string, CommercialSummaries>>();
}

/** A cache by language and rules record. An edit creates a new record, so cached summaries never become outdated. */
const summariesOf = { zh: newCache(), en: newCache() };

/** Gives the rules of an interaction's exits. Exits without a rule of their own are left out. */
export function interactionCommercialSummaries(
  commercial: PloqCommercial | undefined,
  interactionId: string,
): CommercialSummaries {
  if (!commercial) return NONE;
  let summaries = summariesOf[currentLang()].get(commercial);
  if (!summaries) {
    summaries = summarizeExits(commercial);
    summariesOf[currentLang()].set(commercial, summaries);
  }
  return summaries.get(interactionId) ?? NONE;
}

function summarizeExits({ points, defaults }: PloqCommercial): ReadonlyMap<string, CommercialSummaries> {
  const summaries = new Map<string, Record<string, CommercialSummary>>();
  for (const point of points) {
    // Entry rules belong to a chapter and have no exit id to be filed under.
    if (point.target.kind !== 'selectExit') continue;
    const { interactionId, exitId } = point.target;
    const ofInteraction = summaries.get(interactionId) ?? {};
    // The record is stored before it is filled; the write below reaches the map because both hold
    // the same object.
    summaries.set(interactionId, ofInteraction);
    ofInteraction[exitId] = summarize(point, defaults?.policy);
  }
  return summaries;
}

function summarize(
  { policy, scope }: PloqCommercialPoint,
  ofWork: PloqCommercialPolicy | undefined,
): CommercialSummary {
  const modeLabel = commercialModeLabel(policy);
  const inherited = ofWork ? commercialPolicySummary(ofWork) : translate('commercial.no_defaults', '未设置作品默认');
  const rule = policy.mode === 'inherit' ? inherited : commercialPolicySummary(policy);
  // A free rule shows its label alone, as the rule text would repeat it. An inherited one names
  // the work's default, such as "继承配置 · 免费".
  const text = policy.mode === 'free' ? modeLabel : `${modeLabel} · ${rule}`;
  const title =
    scope === 'permanent'
      ? translate('commercial.summary_title', '分支付费配置：{text}。后台可覆盖收费配置；实际访问以服务端为准。', {
          text,
        })
      : translate(
          'commercial.summary_expiring',
          '分支付费配置：{text}。非永久权益。后台可覆盖收费配置；实际访问以服务端为准。',
          { text },
        );
  return { mode: policy.mode, modeLabel, text, title };
}
