/** The colours of a small badge, by what the badge means. */

export type SemanticRole = 'muted' | 'accent' | 'accent2' | 'ok' | 'warn' | 'err';

export interface SemanticBadgeStyle {
  background: string;
  border: string;
  color: string;
}

export function getSemanticVar(role: SemanticRole): string {
  return role === 'accent2' ? 'var(--accent-2)' : `var(--${role})`;
}

/** A faint background in the role's colour, or a neutral one. */
function getSemanticRingVar(role: SemanticRole): string {
  if (role === 'accent' || role === 'accent2') return 'rgba(255, 255, 255, 0.16)';
  return role === 'muted' ? 'var(--panel-2)' : `var(--${role}-ring)`;
}

/** Only "ok", "warn" and "err" have a colour; the other roles look neutral. */
export function getSemanticBadgeStyle(role: SemanticRole): SemanticBadgeStyle {
  if (role === 'muted' || role === 'accent' || role === 'accent2') {
    return { background: 'var(--hover)', border: '1px solid var(--border)', color: 'var(--text)' };
  }
  const color = getSemanticVar(role);
  return { background: getSemanticRingVar(role), border: `1px solid ${color}`, color };
}
