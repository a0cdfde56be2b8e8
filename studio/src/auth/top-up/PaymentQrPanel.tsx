/*
 * Shows one payment order, from the QR code to its outcome. The caller owns the order and its
 * phase; the panel renders them and reports button presses through two callbacks. The paid and
 * closed phases replace the QR code with an ending view, while a failed poll only adds a banner to
 * the waiting view. The countdown runs on the local clock and doesn't touch the phase, so it can
 * say that time is up while the order is still awaited.
 */
import { CircleCheck, CircleX, LoaderCircle } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { Banner } from '#studio/components/Banner.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { formatYuan } from '../amounts.ts';
import { formatCountdown } from './billing.ts';
import type { PaymentState } from './useBillingCheckout.ts';

interface PaymentQrPanelProps {
  state: PaymentState;
  onRestart: () => void;
  onDone: () => void;
}

export function PaymentQrPanel({ state: { phase, order, pollError }, onRestart, onDone }: PaymentQrPanelProps) {
  const { t } = useLanguage();
  const { orderNo, title, qrDataUrl, expireAt } = order;
  // Taken from the order, not from the chosen pack, so it is the sum that the order names: 1990
  // cents are shown as ¥19.90.
  const amount = formatYuan(order.amountCents);
  if (phase === 'paid') {
    const note = t('topUp.paid_note', '{title} · {amount}。积分已到账，永久有效。', { title, amount });
    return (
      <Ending
        icon={<CircleCheck size={40} className="text-ok" />}
        title={t('topUp.paid', '支付成功')}
        note={note}
        action={t('common.done', '完成')}
        onAction={onDone}
      />
    );
  }
  if (phase === 'closed') {
    const text = '订单 {number} 已超时关闭。如果你已完成付款，系统会自动到账，无需重复购买。';
    const note = t('topUp.closed_note', text, { number: orderNo });
    return (
      <Ending
        icon={<CircleX size={40} className="text-faint" />}
        title={t('topUp.closed', '订单已关闭')}
        note={note}
        action={t('topUp.again', '重新选择')}
        onAction={onRestart}
      />
    );
  }
  // Only 'awaiting' gets this far. The QR code stays in place during poll errors, so that the user
  // can still pay.
  return (
    <div className="flex flex-col items-center gap-3 text-center">
      <p className="flex items-baseline gap-3 text-base">
        {title}
        <b className="text-lg font-semibold tabular-nums">{amount}</b>
      </p>
      {/* The background is white in every theme, since some phones can't read QR codes on a dark one. */}
      <img
        src={qrDataUrl}
        alt={t('topUp.qr', '支付二维码')}
        draggable={false}
        className="box-content size-50 rounded-lg bg-[#fff] p-3"
      />
      <p className="text-muted tabular-nums">
        {t('topUp.scan', '请使用手机微信或支付宝扫码支付')}
        {expireAt && <PayCountdown expireAt={expireAt} />}
      </p>
      <p role="status" className="flex items-center gap-2">
        <LoaderCircle size={14} className="animate-spin text-accent" />
        {t('topUp.waiting', '等待支付结果…')}
      </p>
      {pollError && (
        // The reason may end with a full stop, which would stand in the middle of this sentence.
        <Banner
          tone="err"
          text={t('topUp.retrying', '{reason}，正在重试', { reason: pollError.replace(/[.。]$/, '') })}
        />
      )}
      <StudioButton onClick={onRestart}>{t('topUp.back', '返回重选')}</StudioButton>
      <p className="text-xs text-faint select-text">
        {t('topUp.order_number', '订单号 {number}', { number: orderNo })}
      </p>
    </div>
  );
}

/**
 * A component of its own, so that the tick each second renders this text again and not the whole
 * panel.
 */
function PayCountdown({ expireAt }: { expireAt: string }) {
  const { t } = useLanguage();
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  // Worked out from the clock at each tick, not counted down, so late ticks add no drift. With
  // 65,400 ms left, `formatCountdown` gives 01:05. An unreadable date gives NaN, which isn't above
  // 0 and so shows as timed out.
  const remaining = Date.parse(expireAt) - now;
  return remaining > 0
    ? t('topUp.time_left', '，剩余 {time}', { time: formatCountdown(remaining) })
    : t('topUp.time_up', '，已超时');
}

/**
 * The button takes the focus when the view appears, so the keyboard can confirm the outcome at
 * once.
 */
function Ending(props: { icon: ReactNode; title: string; note: string; action: string; onAction: () => void }) {
  return (
    <div className="flex flex-col items-center gap-2 px-4 py-3 text-center [&>svg]:stroke-[1.5]">
      {props.icon}
      <h3 className="text-lg font-semibold">{props.title}</h3>
      <p className="text-muted select-text">{props.note}</p>
      <StudioButton variant="primary" className="mt-2 min-w-24" autoFocus onClick={props.onAction}>
        {props.action}
      </StudioButton>
    </div>
  );
}
