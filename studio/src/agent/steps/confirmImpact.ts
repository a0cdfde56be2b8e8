import { translate } from '#studio/i18n/language.tsx';

/** Tells the author what an approved call will change. Calls for runtime extensions change the work, not sources. */
export function describeConfirmImpact(name: string): string {
  const text = (key: string) => translate(`agent.impact.${key}`);
  const own = text(name);
  if (own) return own;
  if (name.startsWith('preview_')) return text('preview');
  if (name.startsWith('simulator_')) return text('simulator');
  if (/^(?:fs_|extensions_(?!.*Runtime|setViewConfig))/.test(name)) return text('sources');
  return text(name.startsWith('graph_') ? 'graph' : 'work');
}
