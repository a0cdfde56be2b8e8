import type { StageLocalVariable } from '#schema';
import { translateReport } from '#studio/i18n/reports.ts';

/** Returns the name that the author sees for a stage's variable. Official extensions name theirs in Chinese only. */
export function localVariableName({
  name,
  label,
  description,
  source,
}: Pick<StageLocalVariable, 'name' | 'label' | 'description' | 'source'>): string {
  const text = label || description || name;
  return source === 'extension' ? translateReport(text) : text;
}
