import type { ReactNode } from 'react';

/** A card of rows under a small heading. */
export function SettingsGroup({ title, children }: { title?: ReactNode; children: ReactNode }) {
  return (
    <section className="mb-6 last:mb-0">
      {title && <h3 className="mb-2 text-xs font-medium text-muted">{title}</h3>}
      <div className="divide-y divide-line rounded-lg border border-line bg-raised/40">{children}</div>
    </section>
  );
}

export interface SettingsRowProps {
  title?: ReactNode;
  desc?: ReactNode;
  control?: ReactNode;
  /** Content below the title, over the whole width. */
  children?: ReactNode;
}

export function SettingsRow({ title, desc, control, children }: SettingsRowProps) {
  return (
    <div className="flex flex-col gap-3 px-4 py-3">
      {(title || desc || control) && (
        <div className="flex min-h-control flex-wrap items-center gap-x-6 gap-y-2">
          {/* In a narrow window a wide control wraps below the text, which would otherwise get one word per line. */}
          <div className="min-w-0 flex-1 basis-40">
            {title && <div className="text-base">{title}</div>}
            {desc && <div className="text-muted">{desc}</div>}
          </div>
          {control && <div className="ml-auto flex flex-none items-center gap-2">{control}</div>}
        </div>
      )}
      {children}
    </div>
  );
}
