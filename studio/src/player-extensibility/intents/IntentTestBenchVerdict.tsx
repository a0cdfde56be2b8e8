/*
 * Draws the card that tells the result of a trial. The kind of the verdict picks a tone, and the
 * tone picks the icon and, through `data-tone`, the styling. Below the reason, `verdictRows`
 * supplies a score for each listed option, with a mark on the row that the local rules or the
 * model chose.
 */
import { Check, CircleHelp, CircleX, LoaderCircle, type LucideIcon } from 'lucide-react';
import { type CSSProperties, useEffect, useRef } from 'react';
import type { IntentMatch } from '#core';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { RemoteIntentResult } from './remoteMatching.ts';
import { type IntentVerdict, type VerdictKind, verdictRows } from './verdict.ts';

type Tone = 'hit' | 'running' | 'ambiguous' | 'miss';

/**
 * Kinds that aren't listed here get the tone "miss", so a new kind of success has to be added or
 * it will look like a failure.
 */
const TONES: Partial<Record<VerdictKind, Tone>> = {
  'local-hit': 'hit',
  'remote-hit': 'hit',
  'remote-running': 'running',
  'local-ambiguous': 'ambiguous',
  'remote-low': 'ambiguous',
};
/**
 * The full `Record` makes the type check fail if a tone has no icon.
 */
const ICONS: Record<Tone, LucideIcon> = { hit: Check, running: LoaderCircle, ambiguous: CircleHelp, miss: CircleX };

interface IntentTestBenchVerdictProps {
  verdict: IntentVerdict;
  local: IntentMatch | null;
  remote: RemoteIntentResult | null;
}

/** Shows which branch an answer takes, and why. */
export function IntentTestBenchVerdict({ verdict, local, remote }: IntentTestBenchVerdictProps) {
  const { t } = useLanguage();
  // The certainty is left out when `percent` is 0.
  const { kind, title, optionText, reason, percent } = verdict;
  const tone = TONES[kind] ?? 'miss';
  const Icon = ICONS[tone];
  // A row's number is printed as it is, but its bar is limited to the range from 0 to 100: a score
  // of 120 reads "120%" beside a full bar.
  const rows = verdictRows(verdict, local, remote);
  // Scrolls to the result, which often appears below the visible part of the panel.
  const card = useRef<HTMLDivElement>(null);
  // Runs when the kind changes, for instance from running to a hit, but not when only the texts or
  // scores do. With "nearest", a card that is already in view stays where it is.
  useEffect(() => {
    card.current?.scrollIntoView({ block: 'nearest' });
  }, [kind]);
  return (
    <div ref={card} className="intent-verdict" data-tone={tone} role="status">
      <strong>
        <Icon className={tone === 'running' ? 'animate-spin' : undefined} />
        {title}
      </strong>
      {optionText && (
        <p>
          {t('inspector.intent.takes', '命中分支：')}
          <b>{optionText}</b>
        </p>
      )}
      <p>
        {reason}
        {percent > 0 && t('inspector.intent.certainty', ' · 置信度: {percent}%', { percent })}
      </p>
      {rows.length > 0 && (
        <details open>
          <summary>{t('inspector.intent.scores', '各分支综合匹配与得分明细')}</summary>
          {rows.map((row) => (
            <div key={row.optionId} className="intent-score" data-winner={row.winner}>
              <span title={row.optionText}>{row.optionText}</span>
              {row.winner && (
                <em>
                  {row.winner === 'remote'
                    ? t('inspector.intent.by_model', '云端选中')
                    : t('inspector.intent.by_rules', '本地命中')}
                </em>
              )}
              <output>{row.percent}%</output>
              <i style={{ '--score': `${Math.min(100, Math.max(0, row.percent))}%` } as CSSProperties} />
              <small>{row.reason}</small>
            </div>
          ))}
        </details>
      )}
    </div>
  );
}
