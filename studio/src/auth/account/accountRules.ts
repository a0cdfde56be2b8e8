/** Tells phone numbers and e-mail addresses, which sign in with a code, from user names, which need a password. */
import { translate } from '#studio/i18n/language.tsx';

export type AccountKind = 'phone' | 'email' | 'username';

export interface AccountIdentity {
  kind: AccountKind;
  /** The text in the form that the backend expects. */
  normalized: string;
  valid: boolean;
  /** Whether the kind is clear already, even if the text isn't complete yet. */
  confident: boolean;
}

const PHONE_RE = /^1[3-9]\d{9}$/;
const DOMAIN_LABEL = '[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?';
const EMAIL_RE = new RegExp(`^[a-z0-9.!#$%&'*+/=?^_\`{|}~-]+@${DOMAIN_LABEL}(?:\\.${DOMAIN_LABEL})+$`);
const USERNAME_RE = /^(?![\d-]+$)[\u4e00-\u9fffA-Za-z0-9][\u4e00-\u9fffA-Za-z0-9_-]{1,63}$/;

/** Ranges of the first three digits of mobile numbers in mainland China. */
const PHONE_RANGES = [
  [130, 139],
  [145, 153],
  [155, 159],
  [162, 162],
  [165, 167],
  [170, 178],
  [180, 193],
  [195, 199],
] as const;
const PHONE_CONFIDENT_LENGTH = 7;

export function identifyAccount(raw: string | null | undefined): AccountIdentity {
  const text = (raw ?? '').trim();
  const at = text.indexOf('@');
  if (at > 0) {
    const normalized = text.toLowerCase();
    const valid = EMAIL_RE.test(normalized);
    return { kind: 'email', normalized, valid, confident: valid || isConfidentEmail(text, at) };
  }
  const phone = normalizePhone(text);
  if (/^\d+$/.test(phone)) {
    const valid = PHONE_RE.test(phone);
    return { kind: 'phone', normalized: phone, valid, confident: valid || isConfidentPhone(phone) };
  }
  return { kind: 'username', normalized: text, valid: USERNAME_RE.test(text), confident: text !== '' };
}

const normalizePhone = (raw: string): string => raw.replace(/[\s()-]/g, '').replace(/^\+?86/, '');

function isConfidentPhone(digits: string): boolean {
  const prefix = Number(digits.slice(0, 3));
  return (
    digits.length >= PHONE_CONFIDENT_LENGTH && PHONE_RANGES.some(([first, last]) => prefix >= first && prefix <= last)
  );
}

function isConfidentEmail(text: string, at: number): boolean {
  const domain = text.slice(at + 1);
  const dot = domain.indexOf('.');
  return dot > 0 && dot < domain.length - 1;
}

export const usesOtp = (kind: AccountKind): boolean => kind !== 'username';

const KIND_LABELS: Record<AccountKind, string> = { phone: '手机号', email: '邮箱', username: '用户名' };

/** The name of an account kind, for use within a sentence. */
export const accountKindLabel = (kind: AccountKind): string => translate(`auth.kind_${kind}`, KIND_LABELS[kind]);

export interface PasswordStrength {
  level: 0 | 1 | 2 | 3;
  color: string;
}

const MIN_PASSWORD_LENGTH = 8;
const LEVELS: readonly PasswordStrength[] = [
  { level: 0, color: 'var(--color-muted)' },
  { level: 1, color: 'var(--color-err)' },
  { level: 2, color: 'var(--color-warn)' },
  { level: 3, color: 'var(--color-ok)' },
];

/** Rates a password as advice to the user; the backend decides what it accepts. */
export function evaluatePassword(raw: string | null | undefined): PasswordStrength {
  const text = raw ?? '';
  if (text.length < MIN_PASSWORD_LENGTH) return LEVELS[0]!;
  const kinds = [/[a-z]/, /[A-Z]/, /[0-9]/, /[^a-zA-Z0-9]/].filter((kind) => kind.test(text)).length;
  const isMonotonous = new Set(text).size <= 4;
  const score = kinds + Number(text.length >= 12) + Number(text.length >= 16) - Number(isMonotonous);
  return LEVELS[score >= 5 ? 3 : score >= 3 ? 2 : 1]!;
}
