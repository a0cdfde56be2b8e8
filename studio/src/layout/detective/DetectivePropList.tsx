/*
 * Lists the evidence of the open work as cards that can be filtered by category, with a dialog for
 * adding more. The list reads the clues from the work and keeps only the filter and the dialog's
 * open state itself, so added and deleted clues show up without further steps. Each card can
 * delete its clue or insert an interrogation about it into a chapter, and both go through the
 * work's edit functions.
 */
import { Plus, Sparkles, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { getPropCategoryLabel, type PloqProp } from '#schema';
import { onFirstClick } from '#studio/components/doubleClick.ts';
import { notify } from '#studio/components/notice.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { joined, useLanguage } from '#studio/i18n/language.tsx';
import { translateReport } from '#studio/i18n/reports.ts';
import { useOpenWork, useWork } from '#studio/state/document/openWork.ts';
import { withoutProp } from '#studio/state/document/variableDeletion.ts';
import { CreatePropModal } from './CreatePropModal.tsx';
import { insertInterrogationPreset } from './presets.ts';
import { useInsertPreset } from './useInsertPreset.ts';

/** The evidence of the case. */
export function DetectivePropList() {
  const { t } = useLanguage();
  // Falls back to an empty list when the selector gives nothing, so the counts and the filter
  // below need no checks.
  const props = useWork(({ variables }) => variables.props) ?? [];
  // Holds `all` or a category, matching the keys of `filters`.
  const [filter, setFilter] = useState('all');
  const [isCreating, setCreating] = useState(false);
  // Worked out in each render and not stored. With 5 clues of which 2 are testimony, that filter
  // shows 2 cards, while the badge and the first button still count all 5.
  const shown = props.filter(({ category }) => filter === 'all' || category === filter);
  // The keys serve as filter values and their order is the order of the buttons. Apart from `all`,
  // a key must equal a clue's `category` exactly, or its button would match nothing.
  const filters = {
    all: t('left_sidebar.detective.all', '全部 ({count})', { count: props.length }),
    physical: t('left_sidebar.detective.physical', '核心物证'),
    testimony: t('left_sidebar.detective.testimony', '人证口供'),
    timeline: t('left_sidebar.detective.timeline', '时间线'),
  };
  return (
    <section className="detective-block">
      <h3>
        {t('left_sidebar.detective.evidence', '案件物证库')} <span className="studio-badge">{props.length}</span>
        <StudioButton size="compact" className="ml-auto" onClick={() => setCreating(true)}>
          <Plus /> {t('left_sidebar.detective.add', '录入物证')}
        </StudioButton>
      </h3>
      <div className="preset-chips">
        {Object.entries(filters).map(([value, label]) => (
          <button
            key={value}
            type="button"
            className="preset-chip"
            aria-pressed={value === filter}
            onClick={() => setFilter(value)}
          >
            {label}
          </button>
        ))}
      </div>
      {shown.length === 0 && (
        <p className="prop-note">
          {t('left_sidebar.detective.no_evidence', '暂无已录入物证，点击上方「录入物证」添加案情线索')}
        </p>
      )}
      {shown.map((prop) => (
        <PropCard key={prop.id} prop={prop} />
      ))}
      <CreatePropModal isOpen={isCreating} onClose={() => setCreating(false)} />
    </section>
  );
}

/**
 * Shows one clue. The lines for characters and description are left out when there is nothing to
 * show.
 */
function PropCard({ prop }: { prop: PloqProp }) {
  const { id, name, category, relatedCharacters, description } = prop;
  const { t } = useLanguage();
  const { edit } = useOpenWork();
  const insertPreset = useInsertPreset();
  // `insertPreset` supplies the work and the chapter index, and this card adds the clue that the
  // interrogation is about. The two messages are for a missing chapter and for success.
  const interrogate = () =>
    insertPreset((work, chapterIndex) => insertInterrogationPreset(work, chapterIndex, prop), {
      noChapter: t('left_sidebar.detective.interrogate_no_chapter', '生成对质环节失败，请确认当前章节是否存在'),
      done: () =>
        t('left_sidebar.detective.interrogated', '已在画布一键生成针对物证「{name}」的审讯对质链路！', { name }),
    });
  // The clue is removed by id from the work that `edit` passes in, not from the list on screen.
  // The notice appears only if the edit went through; it can still use `name`, which was read from
  // the props before the deletion.
  const remove = () => {
    if (edit((work) => withoutProp(work, id)))
      notify('success', t('left_sidebar.detective.removed', '已删除物证「{name}」', { name }));
  };
  return (
    <article className="detective-card" aria-label={name}>
      <div className="detective-card-row">
        <strong title={name}>{name}</strong>
        <span className="studio-badge max-w-[45%]">{translateReport(getPropCategoryLabel(category))}</span>
      </div>
      {relatedCharacters.length > 0 && (
        <p>{t('left_sidebar.detective.people', '涉案人物：{names}', { names: joined(relatedCharacters) })}</p>
      )}
      {description && <p>{description}</p>}
      <div className="detective-card-row justify-end">
        <StudioButton
          size="compact"
          title={t('left_sidebar.detective.interrogate_tip', '在画布一键生成针对物证「{name}」的审讯对质节点', {
            name,
          })}
          onClick={interrogate}
        >
          <Sparkles /> {t('left_sidebar.detective.interrogate', '生成对质')}
        </StudioButton>
        <IconButton label={t('left_sidebar.detective.remove', '删除物证')} onClick={onFirstClick(remove)}>
          <Trash2 />
        </IconButton>
      </div>
    </article>
  );
}
