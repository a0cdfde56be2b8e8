/*
 * Provides the form fields for an unlock policy, shared by the editors for a work, a chapter and
 * an exit, together with the default policy and a row for whole numbers. The fields keep no copy
 * of the policy: they show the one passed in and report each edit as a function from the latest
 * policy to the next. The caller decides where that function runs, on a local draft or on the
 * stored work.
 */
import { useState } from 'react';
import type { PloqCommercialPolicy } from '#schema';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { DebouncedNumberField } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';

/**
 * The policy variant with unlock methods and a coin price. The other modes carry no such fields,
 * so code must check `mode` before reading them.
 */
type Restricted = Extract<PloqCommercialPolicy, { mode: 'restricted' }>;
type Method = Restricted['methods'][number];

/**
 * Used for a fresh restricted policy, and when coins are ticked on a policy that has no price.
 */
const DEFAULT_PRICE = 10;

/**
 * A function, so that each caller gets an object and a `methods` array of its own.
 */
export const defaultUnlockPolicy = (): Restricted => ({
  mode: 'restricted',
  methods: ['coins', 'subscription'],
  coinPrice: DEFAULT_PRICE,
});

/** Dictionary key and Chinese text. */
type Text = readonly [key: string, text: string];

/**
 * The modes offered for each subject, in display order. A work has no `inherit`, because its
 * policy is the one that chapters and exits inherit.
 */
const MODES: Record<'work' | 'chapter' | 'exit', { value: PloqCommercialPolicy['mode']; text: Text }[]> = {
  work: [
    { value: 'free', text: ['commercial.all_free', '全部免费'] },
    { value: 'restricted', text: ['commercial.needs_unlock', '需要解锁'] },
  ],
  chapter: [
    { value: 'inherit', text: ['commercial.follow_work', '跟随作品'] },
    { value: 'free', text: ['commercial.free', '免费'] },
    { value: 'restricted', text: ['commercial.own_unlock', '单独解锁'] },
  ],
  exit: [
    { value: 'free', text: ['commercial.free', '免费'] },
    { value: 'inherit', text: ['commercial.inherit', '继承配置'] },
    { value: 'restricted', text: ['commercial.own', '单独配置'] },
  ],
};

/**
 * Sets the order of the checkboxes only. The stored `methods` array follows the order of ticking,
 * as `withMethod` appends.
 */
const METHODS: [Method, Text][] = [
  ['coins', ['commercial.coins', '金币']],
  ['subscription', ['commercial.subscription', '会员']],
  ['ad', ['commercial.ad', '看广告']],
];

interface CommercialPolicyFieldsProps {
  /** The kind of thing that the policy is for. */
  subject: keyof typeof MODES;
  policy: PloqCommercialPolicy;
  /**
   * Takes a function and not a finished policy, so an edit applies to the newest state even if
   * this render is out of date.
   */
  onChange: (change: (latest: PloqCommercialPolicy) => PloqCommercialPolicy) => void;
}

export function CommercialPolicyFields({ subject, policy, onChange }: CommercialPolicyFieldsProps) {
  const { t } = useLanguage();
  const label = subject === 'exit' ? t('commercial.charge', '收费方式') : t('commercial.access', '访问方式');
  // Leaves the latest policy alone if it is no longer restricted. A debounced price may arrive
  // after the mode was switched to free, and must not bring the restricted fields back.
  const changeRestricted = (change: (latest: Restricted) => Restricted) =>
    onChange((latest) => (latest.mode === 'restricted' ? change(latest) : latest));
  return (
    <>
      <PropertyRow label={label}>
        <RowSelect<PloqCommercialPolicy['mode']>
          ariaLabel={label}
          value={policy.mode}
          options={MODES[subject].map(({ value, text }) => ({ value, label: t(...text) }))}
          onChange={(mode) => {
            // Picking the current mode again changes nothing; else the default price would replace the author's.
            if (mode !== policy.mode) onChange(() => (mode === 'restricted' ? defaultUnlockPolicy() : { mode }));
          }}
        />
      </PropertyRow>
      {policy.mode === 'restricted' && (
        <>
          <p className="prop-status">{t('commercial.any_way', '玩家可任选一种方式解锁；会员无需再次支付金币。')}</p>
          <div className="commercial-methods">
            {METHODS.map(([method, text]) => (
              <Checkbox
                key={method}
                checked={policy.methods.includes(method)}
                disabled={policy.methods.every((ticked) => ticked === method)}
                onChange={(isTicked) => changeRestricted((latest) => withMethod(latest, method, isTicked))}
              >
                {t(...text)}
              </Checkbox>
            ))}
          </div>
          {policy.methods.includes('ad') && (
            <p className="prop-status is-warning">
              {t(
                'commercial.ad_hint',
                '广告解锁需播放平台接入真实广告验证；未接入时不会开放此方式，请保留金币或会员作为可用方式。',
              )}
            </p>
          )}
          {policy.methods.includes('coins') && (
            <CountRow
              label={t('commercial.price', '金币价格')}
              value={policy.coinPrice ?? 0}
              onChange={(coinPrice) =>
                changeRestricted((latest) => (latest.methods.includes('coins') ? { ...latest, coinPrice } : latest))
              }
            />
          )}
        </>
      )}
    </>
  );
}

/** Adds or removes an unlock method. The last one can't be removed, and without coins there is no price. */
function withMethod(policy: Restricted, method: Method, isTicked: boolean): Restricted {
  // Removing the method first means that ticking it twice can't store it twice.
  const others = policy.methods.filter((other) => other !== method);
  const methods = isTicked ? [...others, method] : others;
  // The view already disables the last ticked box. This check also covers a latest policy that
  // differs from the one on screen.
  if (methods.length === 0) return policy;
  // Ticking coins on `['subscription']` gives `['subscription', 'coins']` with a price of 10.
  // Unticking them makes this `false`, which spreads to nothing, so a price of 25 is forgotten and
  // ticking again starts at 10.
  const price = methods.includes('coins') && { coinPrice: policy.coinPrice ?? DEFAULT_PRICE };
  // Built from single fields, because spreading `policy` would carry the old `coinPrice` along
  // after coins are removed.
  return { mode: 'restricted', methods, ...price };
}

interface CountRowProps {
  label: string;
  value: number;
  onChange: (value: number) => void;
}

/** A row for a whole number of at least 0. */
export function CountRow({ label, value, onChange }: CountRowProps) {
  const { t } = useLanguage();
  // Set when the last entry was rejected. The row then shows an error that names the value still
  // in force.
  const [isRefused, setRefused] = useState(false);
  // Entries such as 2.5, NaN or a number above 2^53 - 1 never reach the caller. The next valid
  // entry clears the error.
  const commit = (entry: number) => {
    setRefused(!Number.isSafeInteger(entry));
    if (Number.isSafeInteger(entry)) onChange(entry);
  };
  return (
    <PropertyRow
      label={label}
      error={isRefused ? t('common.whole_number', '请输入整数，当前仍为 {value}', { value }) : undefined}
    >
      <DebouncedNumberField ariaLabel={label} min={0} value={value} onCommit={commit} />
    </PropertyRow>
  );
}
