import type { PloqSnapshot } from '#schema';
import { joined, translate } from '#studio/i18n/language.tsx';

const MAX_NAMES = 3;

/** What an author calls the things in which two states of the work differ: nodes, else a chapter, else a part of the work. */
export function changedNames(before: PloqSnapshot, after: PloqSnapshot): string {
  if (before.chapters === after.chapters) return partName(before, after);
  const chapters = changed(before.chapters, after.chapters);
  const nodesIn = (work: PloqSnapshot) =>
    work.chapters
      .filter(({ unitId }) => chapters.some((chapter) => chapter.unitId === unitId))
      .flatMap(({ scenes, interactions }) => [...scenes, ...interactions]);
  const nodes = before.chapters.length === after.chapters.length ? changed(nodesIn(before), nodesIn(after)) : [];
  const names = nodes.length > 0 ? nodes.map(({ label }) => label) : chapters.map(({ title, label }) => title || label);
  return firstNames(names);
}

/** The first few, and how many there are. */
export function firstNames(names: readonly string[]): string {
  const shown = joined([...new Set(names)].slice(0, MAX_NAMES));
  if (names.length <= MAX_NAMES) return shown;
  return translate('undo.more', '{names} 等 {count} 项', { names: shown, count: names.length });
}

/** What goes or comes often changes others along with it, as chapters get new numbers: then it alone counts. */
function changed<T extends { id?: string; unitId: string }>(before: readonly T[], after: readonly T[]): T[] {
  const idOf = ({ id, unitId }: T) => id ?? unitId;
  const [old, now] = [new Map(before.map((one) => [idOf(one), one])), new Map(after.map((one) => [idOf(one), one]))];
  const gone = before.filter((one) => !now.has(idOf(one)));
  const come = after.filter((one) => !old.has(idOf(one)));
  return gone.length + come.length > 0 ? [...gone, ...come] : after.filter((one) => old.get(idOf(one)) !== one);
}

function partName(before: PloqSnapshot, after: PloqSnapshot): string {
  if (before.variables !== after.variables) return translate('undo.variables', '变量');
  if (before.markdown !== after.markdown) return translate('undo.text', '文稿');
  if (before.main.themes !== after.main.themes) return translate('undo.themes', '主题');
  return translate('undo.settings', '作品设置');
}
