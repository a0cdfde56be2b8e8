/*
 * Shows variables and props in two columns while a work is being played. The open work supplies
 * the declarations and the runtime state supplies the values; `LiveValues` joins them through
 * `readVariables` and `isPropHeld`. It hands the results to memoized rows and tiles, so a new
 * value redraws the entries it changes and not the whole list. Until there are both a work and an
 * active run, a hint takes the place of the columns.
 */
import clsx from 'clsx';
import { memo, type ReactNode } from 'react';
import { type PloqProp, resolveAssetUrl } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useRuntimeState } from '#studio/registries/signals/runtimeState.ts';
import { useWork } from '#studio/state/document/openWork.ts';
import { isPropHeld, readVariables, type VariableReading } from './readings.ts';

/** The live values of variables and props while the work plays in the simulator. */
export function RuntimeDataPanel() {
  const { t } = useLanguage();
  return (
    <div className="side-pane">
      <header className="side-pane-head justify-between">
        <h2 className="truncate">{t('viewport.runtime.panel_title', '试玩运行时数据')}</h2>
        <span className="text-2xs text-ok">{t('viewport.runtime.live_badge', '● 实时同步')}</span>
      </header>
      <div className="side-pane-body p-3">
        <LiveValues />
      </div>
    </div>
  );
}

/**
 * Subscribes to the runtime state here and not in the panel, so that the stream of values doesn't
 * redraw the header around it.
 */
function LiveValues() {
  const { t } = useLanguage();
  const declared = useWork((work) => work.variables);
  const { active, variables: values } = useRuntimeState();
  // `declared` is missing when no work is open, and `active` is false when none is being played;
  // either way there is nothing to read.
  if (!declared || !active) {
    return (
      <p className="text-faint">
        {t('viewport.runtime.pending', '切换到「试玩」tab 启动沙箱后，变量与道具的实时值会显示在这里。')}
      </p>
    );
  }
  // Readings are rebuilt on each render, so they are spread into plain props: `memo` compares
  // those one by one, while a fresh object would defeat it. The key is taken out first because
  // React keeps it for itself.
  return (
    <div className="grid grid-cols-[repeat(auto-fit,minmax(140px,1fr))] items-start gap-4">
      <Column
        title={t('viewport.runtime.vars_title', '变量')}
        whenEmpty={t('viewport.runtime.no_vars', '本项目未声明变量。')}
      >
        {readVariables(declared, values).map(({ key, ...reading }) => (
          <VariableRow key={key} {...reading} />
        ))}
      </Column>
      <Column
        title={t('viewport.runtime.props_title', '道具')}
        whenEmpty={t('viewport.runtime.no_props', '本项目未声明道具。')}
      >
        {declared.props.map((prop) => (
          <PropTile key={prop.id} prop={prop} isHeld={isPropHeld(values, prop.id)} />
        ))}
      </Column>
    </div>
  );
}

/**
 * `children` must be an array, as its length is both the count in the heading and the test for
 * emptiness. Callers therefore pass a single `map` result and nothing beside it.
 */
function Column({ title, whenEmpty, children }: { title: string; whenEmpty: string; children: ReactNode[] }) {
  return (
    <section aria-label={title}>
      <h3 className="mb-2 text-xs font-semibold text-muted">
        {title} <span className="font-normal text-faint">{children.length}</span>
      </h3>
      {children.length > 0 ? (
        <ul className="flex flex-col gap-1.5">{children}</ul>
      ) : (
        <p className="text-xs text-faint">{whenEmpty}</p>
      )}
    </section>
  );
}

// The row has a fixed size, so a changing value lays out this row alone, and nothing if the row is scrolled away.
const VariableRow = memo(function VariableRow({ label, isLocal, text, meter, level }: Omit<VariableReading, 'key'>) {
  const { t } = useLanguage();
  const shown = isLocal ? t('play.runtime_monitor.temporary', '[临时] {name}', { name: label }) : label;
  // Strict containment measures the row as if it had no content, so without the fixed height it
  // would collapse to nothing.
  return (
    <li className="h-9 [contain:strict] [content-visibility:auto]">
      <div className={clsx('truncate', isLocal && 'text-accent')} title={shown}>
        {shown}
      </div>
      <div className="flex items-center gap-2">
        <VarMeter meter={meter} level={level} />
        <span className="max-w-full truncate font-mono text-xs text-muted">{text}</span>
      </div>
    </li>
  );
});

/**
 * Picks one of four signs: a dot for a boolean, a short line for a text, a dashed line for a
 * number without a range, and a bar otherwise. A level of 40 fills 40% of the bar.
 */
function VarMeter({ meter, level }: Pick<VariableReading, 'meter' | 'level'>) {
  if (meter === 'boolean')
    return <span className={clsx('size-2 flex-none rounded-full', level ? 'bg-ok' : 'bg-line-strong')} />;
  if (meter === 'string') return <span className="h-px w-2 flex-none bg-line-strong" />;
  // Compares with undefined and not for falsiness, because 0 is a real level and must draw an
  // empty bar.
  if (level === undefined) return <span className="min-w-6 flex-1 border-t border-dashed border-line-strong" />;
  return (
    <span className="h-1 min-w-6 flex-1 overflow-hidden rounded-full bg-line">
      <span className="block h-full bg-accent" style={{ width: `${level}%` }} />
    </span>
  );
}

/**
 * Redrawn when the prop object or `isHeld` changes, so the values of variables don't touch the
 * tiles.
 */
const PropTile = memo(function PropTile({ prop, isHeld }: { prop: PloqProp; isHeld: boolean }) {
  const { t } = useLanguage();
  // If no URL comes back, a ▣ sign fills a box of the same size, which keeps the names aligned.
  const icon = useWork(({ resources }) => resolveAssetUrl(resources, 'images', prop.iconAssetId ?? ''));
  return (
    <li
      className={clsx(
        'flex items-center gap-2 rounded-md border p-1.5',
        isHeld ? 'border-ok/50 bg-ok/10' : 'border-line text-muted',
      )}
      title={prop.description || prop.name}
    >
      {icon ? (
        <img src={icon} alt={prop.name} className="size-7 flex-none rounded-sm object-cover" />
      ) : (
        <span className="grid size-7 flex-none place-items-center text-lg">▣</span>
      )}
      <span className="min-w-0">
        <span className="block truncate">{prop.name}</span>
        <span className={clsx('block text-2xs', isHeld ? 'text-ok' : 'text-faint')}>
          {isHeld ? t('viewport.runtime.prop_held', '已持有') : t('viewport.runtime.prop_missing', '未持有')}
        </span>
      </span>
    </li>
  );
});
