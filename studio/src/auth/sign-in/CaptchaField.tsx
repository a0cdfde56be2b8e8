/*
 * Shows a picture with digits to copy and reports both the typed answer and the id of the picture
 * to the form that owns them. A picture is fetched at mount, after each click on it and at each
 * change of `refreshToken`. The fetched result stays in local state, while the answer lives with
 * the parent and comes back through `value`. A new picture empties the answer, because the old
 * digits don't belong to it.
 */
import { RefreshCw } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { type CaptchaChallenge, fetchCaptcha } from '../account/accountApi.ts';
import { digitsOf } from '../account/OtpInput.tsx';

export interface CaptchaFieldProps {
  value: string;
  onChange: (answer: string) => void;
  /** Called with the id of each new image, or with "" when loading failed. */
  onChallengeChange: (captchaId: string) => void;
  disabled?: boolean;
  /** Each change loads another image. */
  refreshToken?: number;
}

export function CaptchaField({
  value,
  onChange,
  onChallengeChange,
  disabled = false,
  refreshToken = 0,
}: CaptchaFieldProps) {
  const { t } = useLanguage();
  const [clicks, setClicks] = useState(0);
  // Names one load: "0/0" at first, "0/1" after a click, "1/1" after a refresh by the parent. The
  // result is stored with this name, so `isLoading` turns true in the very render that asks for
  // another picture, without a flag to set.
  const load = `${refreshToken}/${clicks}`;
  const [loaded, setLoaded] = useState<{ load: string; challenge?: CaptchaChallenge; error?: string }>();
  const { challenge, error } = loaded ?? {};
  const isLoading = loaded?.load !== load;

  // An effect event sees the callbacks and `load` of the latest render without restarting the
  // fetch when the parent passes new functions. A failure keeps the typed digits and reports "" as
  // the id.
  const show = useEffectEvent((next: { challenge: CaptchaChallenge } | { error: string }) => {
    setLoaded({ load, ...next });
    if ('error' in next) return onChallengeChange('');
    onChange('');
    onChallengeChange(next.challenge.captchaId);
  });
  useEffect(() => {
    // Cleared when a newer load starts or the field unmounts, so a slow earlier answer can't
    // replace the newer picture.
    let isWanted = true;
    fetchCaptcha().then(
      (next) => isWanted && show({ challenge: next }),
      (failure: unknown) => isWanted && show({ error: errorText(failure) }),
    );
    return () => void (isWanted = false);
  }, [load]);

  return (
    <div className="flex flex-col gap-1.5">
      <label htmlFor="captcha-answer">{t('auth.captcha', '图形验证码')}</label>
      <div className="flex gap-2">
        <input
          id="captcha-answer"
          className="studio-input h-9"
          inputMode="numeric"
          autoComplete="off"
          placeholder={t('auth.captcha_hint', '请输入图中 4 位数字')}
          value={value}
          disabled={disabled}
          onChange={(event) => onChange(digitsOf(event.target.value).slice(0, 4))}
        />
        <button
          type="button"
          title={t('auth.captcha_next', '换一张')}
          className="flex h-9 w-27 flex-none items-center justify-center overflow-hidden rounded-sm border border-line bg-field text-xs text-muted hover:border-line-strong disabled:opacity-60"
          disabled={disabled || isLoading}
          onClick={() => setClicks(clicks + 1)}
        >
          {!isLoading && !challenge ? (
            <span className="px-1 leading-tight text-balance text-err">
              {t('auth.captcha_retry', '加载失败，点击重试')}
            </span>
          ) : challenge ? (
            // The SVG is shown as an image, so that scripts in it can't run.
            <img
              src={`data:image/svg+xml;charset=utf-8,${encodeURIComponent(challenge.svg)}`}
              alt={t('auth.captcha', '图形验证码')}
              draggable={false}
              className="size-full object-cover"
            />
          ) : (
            <RefreshCw size={14} />
          )}
        </button>
      </div>
      {!isLoading && error && <p className="text-xs text-err">{error}</p>}
    </div>
  );
}
