/*
 * Shows the searchable template catalog and starts a draft from a card in one of two ways. Using a
 * template asks for confirmation first and then downloads its media with visible progress, while
 * opening online calls the desktop bridge at once and shows none. Both go through the same draft
 * state, which allows one draft at a time. The list's isCurrent is shared with the confirmation
 * and the draft making, so a changed list closes the question and keeps a late draft from being
 * opened.
 */
import { LayoutTemplate } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useAuth } from '#studio/auth/session/context.ts';
import {
  type CatalogItem,
  loadTemplateCatalog,
  TemplateCatalogApiError,
} from '#studio/auth/template-service/catalog.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { trackTemplateAssets } from '#studio/state/downloads/templateAssets.ts';
import type { OpenedProject } from '#studio/state/saving/projectFolder.ts';
import { formatBytes } from '../formatBytes.ts';
import { DraftFeedback } from './DraftFeedback.tsx';
import { WelcomeTemplateListLayout } from './ListLayout.tsx';
import { TemplateCard } from './TemplateCard.tsx';
import { useTemplateUseConfirmation } from './useConfirmation.tsx';
import { useDraftMaking } from './useDraftMaking.ts';
import { useWelcomeTemplateList } from './useTemplateList.ts';

/** What the start page's onboarding hints need to know about the catalog. */
export type TemplatesHintData = Readonly<Record<string, boolean>>;

export interface WelcomeTemplatesSectionProps {
  /**
   * Called with the opened project, but not if the list has changed while the draft was being made
   * or opened.
   */
  onReady: (project: OpenedProject) => void;
  /** Called with a record while the section is shown, and with null when it closes. */
  onHintContextChange: (data: TemplatesHintData | null) => void;
}

/** Lists the published templates, from which an author can start a work. */
export function WelcomeTemplatesSection({ onReady, onHintContextChange }: WelcomeTemplatesSectionProps) {
  const { t } = useLanguage();
  // The user id is the list's identity, so signing in, signing out or switching user starts it
  // again at the first page with an empty search.
  const list = useWelcomeTemplateList(loadTemplateCatalog, { identity: useAuth().user?.userId });
  const making = useDraftMaking(list.isCurrent, onReady);

  // What the author has achieved since the section was mounted. Each change sets a new object,
  // which makes the effect below report again.
  const [done, setDone] = useState({ templateCreated: false, templateOnlineOpened: false });
  // The cleanup also runs before each new report, so the caller gets null and then the new record.
  // Pass a stable callback, since a new one on each render would repeat that pair each time.
  useEffect(() => {
    onHintContextChange({ templateCatalogOpen: true, ...done });
    return () => onHintContextChange(null);
  }, [onHintContextChange, done]);

  const confirmation = useTemplateUseConfirmation(list.isCurrent, (item) => {
    // Runs once the draft is made and about to be opened, not when the author confirms.
    const onOpening = () => setDone((before) => ({ ...before, templateCreated: true }));
    void making.start({ item, showsProgress: true, make: (requestId) => downloadTemplate(item, requestId), onOpening });
  });
  const openOnline = (item: CatalogItem) => {
    // Opening online also yields a draft, so both hints count as done.
    const onOpening = () => setDone({ templateCreated: true, templateOnlineOpened: true });
    // Being async, this rejects instead of throwing when the bridge is missing. The cleanup in
    // start is chained to the returned promise, and a direct throw would skip it.
    const make = async () => templatesBridge().openOnline({ templateId: item.id });
    void making.start({ item, showsProgress: false, make, onOpening });
  };
  // Covers a draft being made, a draft that is ready and about to replace the page, and an open
  // question.
  const disabled = making.isBusy || confirmation.pending;

  return (
    <>
      <WelcomeTemplateListLayout
        list={list}
        hintAnchor="welcome-templates-section"
        title={t('welcomeTemplates.title', '示例模版')}
        description={
          <>
            <p>{t('welcomeTemplates.independent', '使用后生成独立草稿，修改不影响原模版。')}</p>
            <p>{t('welcomeTemplates.offline', '浏览和下载模版需要网络，已创建的草稿可离线编辑。')}</p>
          </>
        }
        loadingText={t('welcomeTemplates.loading', '正在加载模版…')}
        describeError={catalogErrorText}
        empty={{
          icon: LayoutTemplate,
          text: t('welcomeTemplates.empty', '暂无示例模版'),
          guidance: t(
            'welcomeTemplates.hintBody',
            '搜索并翻页浏览已发布模版。点击使用模版后，确认才会下载素材并创建独立本地草稿，再自由修改。下载进度按实际素材字节显示，100% 后仍需等待创建并打开草稿。',
          ),
        }}
        feedback={<DraftFeedback state={making} describeError={errorText} />}
        card={(item) => (
          <TemplateCard key={item.id} item={item} icon={LayoutTemplate} bytes={formatBytes(item.assetBytes)}>
            <StudioButton loading={making.busyId === item.id} disabled={disabled} onClick={() => openOnline(item)}>
              {t('welcomeTemplates.openOnline', '在线打开')}
            </StudioButton>
            <StudioButton variant="primary" disabled={disabled} onClick={() => confirmation.request(item)}>
              {making.failedId === item.id
                ? t('welcomeTemplates.retry', '重试')
                : t('welcomeTemplates.use', '使用模版')}
            </StudioButton>
          </TemplateCard>
        )}
      />
      {confirmation.dialog}
    </>
  );
}

/**
 * Looks the bridge up at each call and throws a translated error if there is none. Inside start
 * that error becomes the failed state of the card.
 */
function templatesBridge() {
  const bridge = globalThis.vantoroDesktop?.templates;
  if (!bridge) throw new Error(translate('welcomeTemplates.noBridge', '桌面模版下载服务不可用，请更新或重启 Studio。'));
  return bridge;
}

/**
 * The request id has to be the one that start created, because start ignores progress events that
 * carry another.
 */
async function downloadTemplate({ id, title }: CatalogItem, requestId: string) {
  const { download } = templatesBridge();
  const fallbackLabel = translate('welcomeTemplates.assetsBatch', '模板素材：{title}', { title });
  // The request id sets a retry apart from the earlier batch of the same template.
  const batch = { batchId: `template-assets:${id}:${requestId}`, requestId, fallbackLabel };
  return trackTemplateAssets(batch, () => download({ templateId: id, requestId }));
}

function catalogErrorText(error: unknown): string {
  // False for an error of another class, which then falls through to the general text, as do the
  // remaining kinds.
  const kind = error instanceof TemplateCatalogApiError && error.kind;
  if (kind === 'network') return translate('welcomeTemplates.networkError', '无法连接模版目录，请检查网络后刷新。');
  if (kind === 'invalid')
    return translate('welcomeTemplates.invalidResponse', '模版目录返回的数据不完整，请刷新重试。');
  return errorText(error);
}
