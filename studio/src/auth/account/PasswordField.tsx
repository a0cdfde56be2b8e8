/*
 * Renders a password input with a button that reveals the text and, on request, a strength meter.
 * The parent owns the value; only the choice to show it is kept here, so each field starts hidden
 * and is revealed on its own. The meter just displays the rating from `evaluatePassword` and
 * blocks nothing.
 */
import { Eye, EyeOff } from 'lucide-react';
import { useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { evaluatePassword } from './accountRules.ts';

export interface PasswordFieldProps {
  value: string;
  onChange: (value: string) => void;
  placeholder?: string;
  readOnly?: boolean;
  showStrength?: boolean;
}

/**
 * Fallback labels indexed by the strength level, 0 to 3, so their order must match the levels.
 */
const STRENGTHS = ['太短', '弱', '中', '强'];

export function PasswordField({ value, onChange, placeholder, readOnly, showStrength }: PasswordFieldProps) {
  const { t } = useLanguage();
  const [isShown, setIsShown] = useState(false);
  const action = isShown ? t('auth.hide_password', '隐藏密码') : t('auth.show_password', '显示密码');
  // The reveal button needs `type="button"`, since a button in a form submits it by default. The
  // meter is left out while the value is empty.
  return (
    <div className="flex w-full flex-col gap-1.5">
      <div className="relative">
        <input
          className="studio-input pr-8"
          type={isShown ? 'text' : 'password'}
          value={value}
          placeholder={placeholder}
          readOnly={readOnly}
          onChange={(event) => onChange(event.target.value)}
        />
        <button
          type="button"
          className="absolute inset-y-0 right-0 flex w-8 items-center justify-center text-muted hover:text-text"
          title={action}
          aria-label={action}
          onClick={() => setIsShown(!isShown)}
        >
          {isShown ? <EyeOff size={14} /> : <Eye size={14} />}
        </button>
      </div>
      {showStrength && value && <StrengthMeter password={value} />}
    </div>
  );
}

/**
 * Fills as many of the three bars as the level says: 'abcdefgh' has level 1 and fills one, while a
 * password under 8 characters has level 0 and fills none.
 */
function StrengthMeter({ password }: { password: string }) {
  const { t } = useLanguage();
  const { level, color } = evaluatePassword(password);
  return (
    <div className="flex items-center gap-1 text-xs" style={{ color }}>
      {[1, 2, 3].map((step) => (
        <span
          key={step}
          className="h-1 flex-1 rounded-full"
          style={{ background: level >= step ? color : 'var(--color-line-strong)' }}
        />
      ))}
      <span className="pl-1">{t(`auth.strength_${level}`, STRENGTHS[level])}</span>
    </div>
  );
}
