/*
 * Shows the side pane that puts ready-made story structures on the canvas, above the lists of
 * evidence and interrogations. A table holds one entry for each structure, with its fallback texts
 * and the function that inserts it. A click on a card hands that function to useInsertPreset
 * together with the messages to show, and the hook does the edit, the focus and the notice. The
 * pane keeps no state of its own, so the lists below learn of a new node or clue from the work
 * itself.
 */
import { Scale, Search, Sparkles, SquareCheck, Users } from 'lucide-react';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { DetectivePropList } from './DetectivePropList.tsx';
import { InterrogationNodeList } from './InterrogationNodeList.tsx';
import {
  insertInterrogationPreset,
  insertInvestigationPreset,
  insertMultiCharacterPreset,
  insertVotingDebriefPreset,
} from './presets.ts';
import { useInsertPreset } from './useInsertPreset.ts';

/**
 * The key is the stem of three translation keys, for example search, search_hint and search_tag,
 * and the Chinese texts are their fallbacks. A renamed key therefore needs its translations
 * renamed too.
 */
const PRESET_CARDS = [
  {
    Icon: Users,
    key: 'characters',
    title: '多角色分流与主线汇合',
    tag: '公线+角色暗线',
    description: '生成：案发全员主线 → 认领身份节点 → 侦探/露比/市长 3 条平行暗线 → 全员大厅圆桌公聊汇合点。',
    insert: insertMultiCharacterPreset,
  },
  {
    Icon: Search,
    key: 'search',
    title: '现场搜证与物证绑定',
    tag: '自动注册物证',
    description: '生成：案发书房全景 → 3 处搜证出口（暗格抽屉/死者遗物/窗台鞋印） → 自动在物证库注册并绑定效果。',
    insert: insertInvestigationPreset,
  },
  {
    Icon: Scale,
    key: 'question',
    title: '呈堂证供对质审讯',
    tag: '出示证物对质',
    description: '生成：嫌疑人挑衅 → 对质审讯节点（挂载证物托盘） → 击溃破防招供短片 / 矢口否认狡辩短片。',
    insert: insertInterrogationPreset,
  },
  {
    Icon: SquareCheck,
    key: 'vote',
    title: '全员投票指认与真相复盘',
    tag: '结案大结局',
    description: '生成：指认真凶交互节点 → 胜利结局（案件真相还原全程长视频）与失败结局（真凶逍遥法外）。',
    insert: insertVotingDebriefPreset,
  },
];

/** Tools for authors of murder mysteries: ready-made story structures, the evidence and the interrogations. */
export function DetectiveWorkbenchPane() {
  const { t } = useLanguage();
  return (
    <div className="side-pane">
      <header className="side-pane-head">
        <Scale />
        <h2>{t('left_sidebar.detective.title', '探案工作台')}</h2>
      </header>
      <div className="side-pane-body">
        <DetectivePresetsSection />
        <DetectivePropList />
        <InterrogationNodeList />
      </div>
    </div>
  );
}

function DetectivePresetsSection() {
  const { t } = useLanguage();
  const text = (key: string, fallback: string) => t(`left_sidebar.detective.${key}`, fallback);
  const insertPreset = useInsertPreset();
  // The insert functions are called with a work and a chapter index alone, so the interrogation
  // made from its card has no evidence chosen yet.
  const run = ({ key, title, insert }: (typeof PRESET_CARDS)[number]) => {
    const name = text(key, title);
    insertPreset(insert, {
      noChapter: t('left_sidebar.detective.no_chapter', '生成预制件失败，请确认当前章节是否存在'),
      // The message depends on what the insertion made: the search preset registers 3 clues and
      // reports that number, while the other tables hold no clues, give 0 and get the shorter
      // text.
      done: ({ createdPropsCount: count }) =>
        count > 0
          ? t('left_sidebar.detective.inserted_clues', '已成功在画布插入【{name}】，并自动注册了 {count} 件物证！', {
              name,
              count,
            })
          : t('left_sidebar.detective.inserted', '已成功在画布插入【{name}】！', { name }),
    });
  };
  return (
    <section className="detective-block">
      <h3>
        <Sparkles /> {t('left_sidebar.detective.presets', '一键插入剧本杀预制环节')}
      </h3>
      {PRESET_CARDS.map((card) => (
        <article key={card.title} className="detective-card" aria-label={text(card.key, card.title)}>
          <div className="detective-card-row">
            <card.Icon />
            <strong>{text(card.key, card.title)}</strong>
          </div>
          <p>{text(`${card.key}_hint`, card.description)}</p>
          <div className="detective-card-row justify-between">
            <span className="studio-badge max-w-[45%]">{text(`${card.key}_tag`, card.tag)}</span>
            <StudioButton size="compact" onClick={() => run(card)}>
              {t('left_sidebar.detective.insert', '一键插入画布')}
            </StudioButton>
          </div>
        </article>
      ))}
    </section>
  );
}
