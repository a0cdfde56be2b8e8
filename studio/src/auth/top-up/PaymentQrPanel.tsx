import { CircleCheck, CircleX, LoaderCircle } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { Banner } from '#studio/components/Banner.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { formatYuan } from '../amounts.ts';
import { formatCountdown } from './billing.ts';
import type { PaymentState } from './useBillingCheckout.ts';

interface PaymentQrPanelProps {
  state: PaymentState;
  onRestart: () => void;
  onDone: () => void;
}

export function PaymentQrPanel({ state: { phase, order, pollError }, onRestart, onDone }: PaymentQrPanelProps) {
  const { orderNo, title, qrDataUrl, expireAt } = order;
  const amount = formatYuan(order.amountCents);
  if (phase === 'paid') {
    const note = `${title} · ${amount}。积分已到账，永久有效。`;
    return (
      <Ending
        icon={<CircleCheck size={40} className="text-ok" />}
        title="支付成功"
        note={note}
        action="完成"
        onAction={onDone}
      />
    );
  }
  if (phase === 'closed') {
    const note = `订单 ${orderNo} 已超时关闭。如果你已完成付款，系统会自动到账，无需重复购买。`;
    return (
      <Ending
        icon={<CircleX size={40} className="text-faint" />}
        title="订单已关闭"
        note={note}
        action="重新选择"
        onAction={onRestart}
      />
    );
  }
  return (
    <div className="flex flex-col items-center gap-3 text-center">
      <p className="flex items-baseline gap-3 text-base">
        {title}
        <b className="text-lg font-semibold tabular-nums">{amount}</b>
      </p>
      {/* Phones read a code only on a light ground, whatever the theme. */}
      <img
        src={qrDataUrl}
        alt="支付二维码"
        draggable={false}
        className="box-content size-50 rounded-lg bg-[#fff] p-3"
      />
      <p className="text-muted tabular-nums">
        请使用手机微信或支付宝扫码支付
        {expireAt && <PayCountdown expireAt={expireAt} />}
      </p>
      <p role="status" className="flex items-center gap-2">
        <LoaderCircle size={14} className="animate-spin text-accent" />
        等待支付结果…
      </p>
      {pollError && <Banner tone="err" text={`${pollError}，正在重试`} />}
      <StudioButton onClick={onRestart}>返回重选</StudioButton>
      <p className="text-xs text-faint select-text">订单号 {orderNo}</p>
    </div>
  );
}

function PayCountdown({ expireAt }: { expireAt: string }) {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  const remaining = Date.parse(expireAt) - now;
  return remaining > 0 ? `，剩余 ${formatCountdown(remaining)}` : '，已超时';
}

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
