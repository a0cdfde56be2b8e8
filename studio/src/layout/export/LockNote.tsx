/*
 * Shows the text that lockWarning gives for the snapshot as a warning card, and renders nothing
 * when there is no such text.
 */
import { Lock } from 'lucide-react';
import type { PloqSnapshot } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { lockWarning } from '#studio/state/export/lockWarning.ts';

export function LockNote({ snapshot }: { snapshot: PloqSnapshot }) {
  const warning = lockWarning(useLanguage().t, snapshot);
  if (!warning) return null;
  return (
    <section className="packaging-card">
      <div className="packaging-hint is-warn">
        <Lock />
        <p>{warning}</p>
      </div>
    </section>
  );
}
