/*
 * Finds the interactions in all chapters that carry an enabled interrogation record, and shows
 * each as a button that leads to its node. The scan starts from the chapters of the open work and
 * yields flat rows, each with the index of its chapter. The name of the evidence is looked up at
 * rendering, so a renamed prop shows up without a new scan. A click uses the stored index to open
 * the right chapter before it focuses the node.
 */
import { useMemo } from 'react';
import { OFFICIAL_DETECTIVE_ID, PRESENTED_PROP_VARIABLE } from '#core';
import { isPlainObject, type PloqChapter } from '#schema';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { useWork } from '#studio/state/document/openWork.ts';
import { focusChapterNode } from '#studio/state/view/navigation.ts';
import { getView, selectChapter } from '#studio/state/view/viewState.ts';

/** The key of the extension's record in older works. */
const LEGACY_KEY = 'ext.detective.present';

function collectInterrogations(chapters: readonly PloqChapter[]) {
  return chapters.flatMap(({ title, interactions }, chapterIndex) =>
    interactions.flatMap(({ id, label, ext, stage }) => {
      // The current key wins, and the older one is read only if the current one is null or
      // undefined.
      const config = ext?.[OFFICIAL_DETECTIVE_ID] ?? ext?.[LEGACY_KEY];
      if (!isPlainObject(config) || config.enabled !== true) return [];
      // An interaction without a stage has no exits to read, and then the record alone names the
      // evidence.
      const conditions = stage?.outputs.flatMap(({ requiredConditions }) => requiredConditions) ?? [];
      // Only an exit that demands one certain piece counts. The preset made without evidence
      // writes the operator != and is passed over here.
      const wanted = conditions.find(
        ({ variableName, operator, value }) => variableName === PRESENTED_PROP_VARIABLE && operator === '==' && value,
      );
      const prompt = typeof config.prompt === 'string' ? config.prompt : '';
      return [
        {
          id,
          label,
          prompt,
          // The player decides by the exits' conditions, so the evidence in the record may be outdated.
          propId: wanted?.value ?? config.correctPropId,
          chapterIndex,
          chapterTitle: title || translate('mystery.chapter', '第一章'),
        },
      ];
    }),
  );
}

/**
 * focusChapterNode gets only the node's id, so the chapter must be switched first. A chapter that
 * is already open is not selected again.
 */
function reveal(nodeId: string, chapterIndex: number): void {
  if (chapterIndex !== getView().selectedChapterIndex) selectChapter(chapterIndex);
  focusChapterNode(nodeId);
}

/** Lists the interactions that the interrogation preset has made. */
export function InterrogationNodeList() {
  const { t } = useLanguage();
  const chapters = useWork((work) => work.chapters);
  const props = useWork(({ variables }) => variables.props);
  const items = useMemo(() => collectInterrogations(chapters ?? []), [chapters]);
  return (
    <section className="detective-block">
      <h3>
        {t('left_sidebar.detective.scenes', '审讯对质场次')} <span className="studio-badge">{items.length}</span>
      </h3>
      {items.length === 0 && (
        <p className="prop-note">
          {t('left_sidebar.detective.no_scenes', '当前工程尚未设置对质节点，可在画布中选中交互节点一键挂载')}
        </p>
      )}
      {items.map(({ id, label, prompt, propId, chapterIndex, chapterTitle }) => (
        <button
          key={id}
          type="button"
          className="detective-card"
          title={t('left_sidebar.detective.focus', '点击定位画布该节点')}
          onClick={() => reveal(id, chapterIndex)}
        >
          <span className="detective-card-row">
            <strong>{label || id}</strong>
            <span className="studio-badge max-w-[45%]">{chapterTitle}</span>
          </span>
          <span>“{prompt || t('left_sidebar.detective.show_evidence', '请出示现场证据')}”</span>
          <span>
            {t('left_sidebar.detective.key_evidence', '关键物证：{name}', {
              name: props?.find((prop) => prop.id === propId)?.name ?? t('inspector.host.unspecified', '未指定'),
            })}
          </span>
        </button>
      ))}
    </section>
  );
}
