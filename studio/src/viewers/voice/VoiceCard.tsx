/*
 * Lays out the blocks that the voice viewer is built from: a titled section whose header holds an
 * icon and an optional extra, and a definition list of label and value pairs.
 */
import type { ReactNode } from 'react';

interface VoiceCardProps {
  icon: ReactNode;
  title: string;
  /** At the right of the title. */
  extra?: ReactNode;
  children: ReactNode;
}

export function VoiceCard({ icon, title, extra, children }: VoiceCardProps) {
  return (
    <section className="voice-card">
      <header>
        {icon}
        <h3>{title}</h3>
        {extra}
      </header>
      {children}
    </section>
  );
}

/**
 * The label doubles as the React key, so two rows of one list must not share a label.
 */
export function FactRows({ rows }: { rows: readonly (readonly [label: string, value: string])[] }) {
  return (
    <dl className="voice-facts">
      {rows.map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
