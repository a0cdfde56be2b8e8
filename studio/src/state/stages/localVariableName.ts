import type { StageLocalVariable } from '#schema';
import { translateReport } from '#studio/i18n/reports.ts';

/** What the author reads for a variable of a stage. Those of official extensions are named in Chinese alone. */
export function localVariableName({
  name,
  label,
  description,
  source,
}: Pick<StageLocalVariable, 'name' | 'label' | 'description' | 'source'>): string {
  const text = label || description || name;
  return source === 'extension' ? translateReport(text) : text;
}
