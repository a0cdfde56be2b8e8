/*
 * Lets the user pick a pack of credits and pay for it, in two windows that replace each other.
 * `useCatalog` supplies the packs and the chosen one, `useBillingCheckout` the state of the
 * purchase. As soon as that state holds an order, the payment window takes over; a reset drops the
 * order and brings the packs back. The catalog and the choice live above both windows, so they
 * outlast a trip to the payment window.
 */
import clsx from 'clsx';
import { Coins, LoaderCircle } from 'lucide-react';
import { useCallback, useState } from 'react';
import { Banner } from '#studio/components/Banner.tsx';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useAnswer } from '#studio/components/useAnswer.ts';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { formatCreditsAmount, formatYuan } from '../amounts.ts';
import { useAuth } from '../session/context.ts';
import { type BillingCatalog, type CreditPack, fetchBillingCatalog, pickCreditPackSku } from './billing.ts';
import { PaymentQrPanel } from './PaymentQrPanel.tsx';
import { useBillingCheckout } from './useBillingCheckout.ts';

export function TopUpDialog() {
  const { t } = useLanguage();
  const { user, creditsEstimate, closeCreditsModal, refreshUser } = useAuth();
  const { catalog, error, loadAgain, chosenSku, choose } = useCatalog();
  // Runs once the poll finds the order paid, so that the balance shown elsewhere can follow.
  const { state, start, reset } = useBillingCheckout(() => void refreshUser());
  const title = t('topUp.title', '充积分');
  const frame = { title, icon: <Coins size={16} />, height: 'fit-content', onClose: closeCreditsModal };
  // True for awaited, paid and closed orders alike. The windows have different keys, so React
  // mounts a new one instead of reshaping the old one.
  if (state.order) {
    return (
      <DialogWindow key="payment" {...frame} width={420}>
        <PaymentQrPanel state={state} onRestart={reset} onDone={closeCreditsModal} />
      </DialogWindow>
    );
  }

  // Undefined before the catalog arrives and when there are no packs. Otherwise it is an element
  // of the same array that is rendered below, which is why `pack === chosen` can mark the button.
  const chosen = catalog?.creditPacks.find(({ skuId }) => skuId === chosenSku);
  // Without enabled payments nothing is payable: the footer then offers only to close the dialog,
  // and `whyNotPayable` gives the reason.
  const payable = catalog?.paymentsEnabled ? chosen : undefined;
  // The button is disabled meanwhile, so that a second press can't create a second order.
  const isCreating = state.phase === 'creating';
  const footer = payable ? (
    <StudioButton variant="primary" disabled={isCreating} onClick={() => void start(payable.skuId)}>
      {isCreating
        ? t('topUp.creating', '正在创建订单…')
        : t('topUp.pay', '立即支付 {price}', { price: formatYuan(payable.priceCents) })}
    </StudioButton>
  ) : (
    <StudioButton onClick={closeCreditsModal}>{t('onboarding.got_it', '知道了')}</StudioButton>
  );
  return (
    <DialogWindow key="packs" {...frame} width={520} footer={footer}>
      <div className="flex flex-col gap-3">
        <p className="text-muted">{t('topUp.purpose', '积分用于智能体的输入、输出与缓存。')}</p>
        {error !== undefined && <Banner tone="err" text={error} onRetry={loadAgain} />}
        <p className="text-base tabular-nums">
          {describeBalance(t, catalog?.me?.credits ?? user?.credits ?? 0, creditsEstimate)}
        </p>
        {!catalog && error === undefined && <LoaderCircle size={18} className="m-auto h-36 animate-spin text-muted" />}
        <div className="grid grid-cols-2 gap-2 empty:hidden">
          {catalog?.creditPacks.map((pack) => (
            <PackButton key={pack.skuId} pack={pack} isChosen={pack === chosen} onClick={() => choose(pack.skuId)} />
          ))}
        </div>
        <p className="text-xs text-faint">{t('topUp.permanent', '购买的积分永久有效。')}</p>
        {catalog && !payable && <p className="text-warn">{whyNotPayable(t, catalog, chosen)}</p>}
        {state.message && <Banner tone="err" text={state.message} />}
      </div>
    </DialogWindow>
  );
}

/** Loads the packs on sale, again when the account or the estimate changes. Meanwhile the last ones stay visible. */
function useCatalog() {
  const { user, creditsEstimate } = useAuth();
  const ask = useCallback(async () => {
    const catalog = await fetchBillingCatalog();
    // The catalog's own balance comes first, since it arrived together with the packs; the
    // session's balance stands in when the answer has none.
    const balance = catalog.me?.credits ?? user?.credits ?? 0;
    return { catalog, sku: pickCreditPackSku(catalog.creditPacks, balance, creditsEstimate) };
  }, [user, creditsEstimate]);
  const { value, error, askAgain } = useAnswer(ask);
  const [shown, setShown] = useState(value);
  // Set during rendering, so React renders again before it shows an outdated list. The catalogs
  // are compared, not the whole values: `choose` makes a new object around the same catalog, and
  // comparing objects would undo the user's choice at once. A new catalog does replace the choice
  // with its own suggestion.
  if (value && value.catalog !== shown?.catalog) setShown(value);
  // Does nothing before the first catalog has arrived.
  const choose = (sku: string) => setShown(shown && { ...shown, sku });
  return { catalog: shown?.catalog, chosenSku: shown?.sku, choose, error, loadAgain: askAgain };
}

/**
 * Joins up to three parts. A balance of -1.5 with an estimate of 10 reads as a debt of 1.50, an
 * estimate of 10 and a gap of 10 - (-1.5) = 11.50, so a debt widens the gap. When the balance
 * covers the estimate, the last part is left out.
 */
function describeBalance(t: TranslateFn, balance: number, estimate: number | undefined): string {
  const parts = [
    balance < 0
      ? t('topUp.in_debt', '当前欠费 {credits} 积分，充值后优先抵扣', { credits: formatCreditsAmount(-balance) })
      : t('topUp.balance', '当前余额 {credits}', { credits: formatCreditsAmount(balance) }),
  ];
  if (typeof estimate === 'number') {
    parts.push(t('topUp.estimate', '本次预估约 {credits} 积分', { credits: formatCreditsAmount(estimate) }));
    const gap = estimate - balance;
    if (gap > 0) parts.push(t('topUp.lacking', '还差约 {credits} 积分', { credits: formatCreditsAmount(gap) }));
  }
  return parts.join(' · ');
}

/**
 * Called only when nothing is payable. If a pack is chosen, payments must be disabled, so the text
 * names the choice along with the contact advice.
 */
function whyNotPayable(t: TranslateFn, { creditPacks }: BillingCatalog, chosen: CreditPack | undefined): string {
  if (creditPacks.length === 0) return t('topUp.no_packs', '积分包暂未上架，请联系运营充积分。');
  const contact = t('topUp.contact', '当前内测请联系运营充积分。');
  if (!chosen) return contact;
  const choice = { credits: formatCreditsAmount(chosen.credits), price: formatYuan(chosen.priceCents), contact };
  return t('topUp.chosen', '已选 {credits} 积分，{price}。{contact}', choice);
}

function PackButton({ pack, isChosen, onClick }: { pack: CreditPack; isChosen: boolean; onClick: () => void }) {
  const { t } = useLanguage();
  return (
    <button
      type="button"
      aria-pressed={isChosen}
      className={clsx(
        'flex flex-col gap-0.5 rounded-lg border px-4 py-3 text-left tabular-nums',
        isChosen ? 'border-accent bg-accent-soft' : 'border-line bg-raised/40 hover:bg-raised',
      )}
      onClick={onClick}
    >
      <span className="flex items-center justify-between gap-2 text-lg font-semibold">
        {t('billing.credits', '{amount} 积分', { amount: formatCreditsAmount(pack.credits) })}
        {pack.highlighted && (
          <span className="rounded-sm bg-accent px-1.5 text-2xs leading-4 font-medium text-on-accent">
            {t('topUp.recommended', '推荐')}
          </span>
        )}
      </span>
      <span className="text-muted">{formatYuan(pack.priceCents)}</span>
    </button>
  );
}
