/*
 * Shows the templates that await review and lets the user open one online, make a local draft of
 * it, approve it or reject it. The eligibility state decides whether the list loads and whether
 * the buttons work. Both ways of trying a template run through `making`, which gets a function
 * that fetches a ticket and hands it to the desktop bridge. Approving and rejecting set
 * `decision`, which opens the dialog, and the dialog in turn refreshes the list. An open dialog or
 * a draft in progress disables the buttons of the whole list, not just those of one card.
 */
import { ClipboardCheck } from 'lucide-react';
import { useState } from 'react';
import type { CatalogItem } from '#studio/auth/template-service/catalog.ts';
import { useSignedInUserId, useTemplateReviewEligibilityState } from '#studio/auth/template-service/eligibility.ts';
import { type ReviewAction, type ReviewItem, templateReviewApi } from '#studio/auth/template-service/review.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { useHintCompletion } from '#studio/settings/onboarding/scheduler.ts';
import { trackTemplateAssets } from '#studio/state/downloads/templateAssets.ts';
import type { OpenedProject } from '#studio/state/saving/projectFolder.ts';
import { DraftFeedback } from '../catalog/DraftFeedback.tsx';
import { WelcomeTemplateListLayout } from '../catalog/ListLayout.tsx';
import { TemplateCard } from '../catalog/TemplateCard.tsx';
import { useTemplateUseConfirmation } from '../catalog/useConfirmation.tsx';
import { useDraftMaking } from '../catalog/useDraftMaking.ts';
import { useWelcomeTemplateList } from '../catalog/useTemplateList.ts';
import { actionLabel, reviewErrorText, TemplateReviewDecisionDialog } from './DecisionDialog.tsx';

/**
 * Uses the runtime's default locale with at most one decimal: 1,572,864 bytes are 1.5 MiB, while
 * 10,000 bytes round down to 0 MiB.
 */
const inMebibytes = (bytes: number) =>
  `${(bytes / 2 ** 20).toLocaleString(undefined, { maximumFractionDigits: 1 })} MiB`;

/** Lists the submitted templates that wait for a decision. Only users who may review see this section. */
export function WelcomeTemplateReviewSection({ onReady }: { onReady: (project: OpenedProject) => void }) {
  const { t } = useLanguage();
  const { status, eligible } = useTemplateReviewEligibilityState();
  // Loading depends on `eligible`, but a pending check asks the list to retain its data, so that a
  // repeated check need not empty the section. With any other status a disabled list is not asked
  // to retain it.
  const list = useWelcomeTemplateList(templateReviewApi.items, {
    identity: useSignedInUserId(),
    enabled: eligible,
    retainDataWhenDisabled: status === 'pending',
  });
  const making = useDraftMaking(list.isCurrent, onReady);
  // Undefined while no dialog is open. The item is held here and not looked up in the list, so a
  // refresh can't take it away from an open dialog.
  const [decision, setDecision] = useState<{ item: ReviewItem; action: ReviewAction }>();
  // Turns true with the first decision and stays so until the section unmounts.
  const [hasDecided, setDecided] = useState(false);
  useHintCompletion('templateReviewDecided', hasDecided);

  const tryOut = (item: CatalogItem, how: 'download' | 'online') => {
    const make = async (requestId: string) => {
      // Checked before the ticket is requested, so a missing bridge fails without a call to the
      // service. The error rejects the promise of `make`.
      const bridge = globalThis.vantoroDesktop?.templates;
      if (!bridge) throw new Error(t('templateReview.noBridge', '桌面审核下载服务不可用，请更新或重启 Studio。'));
      const request = { templateId: item.id, ticket64hex: (await templateReviewApi.ticket(item.id)).ticket };
      // The list may have stopped being current while the ticket was fetched. Returning undefined
      // then ends the attempt before the bridge is called.
      if (!list.isCurrent()) return undefined;
      if (how === 'online') return bridge.openOnlineReview(request);
      // Template "t1" with request "r1" gives "template-review-assets:t1:r1", so a second attempt
      // at the same template has a batch of its own as long as its request id differs.
      const batchId = `template-review-assets:${item.id}:${requestId}`;
      const fallbackLabel = t('welcomeTemplates.assetsBatch', '模板素材：{title}', { title: item.title });
      // The tracker and the bridge must get the same `requestId`, as it is what links the download
      // to its batch.
      return trackTemplateAssets({ batchId, requestId, fallbackLabel }, () =>
        bridge.downloadReview({ ...request, requestId }),
      );
    };
    void making.start({ item, showsProgress: how === 'download', make });
  };
  // Just the download asks for confirmation first; opening online calls `tryOut` directly.
  const confirmation = useTemplateUseConfirmation(list.isCurrent, (item) => tryOut(item, 'download'));
  // Also passed to the list layout, so the list is held while a decision is open. A running draft
  // is left out here and blocks the buttons and the refresh separately.
  const isHeld = !eligible || decision !== undefined;
  const button = { size: 'compact', disabled: isHeld || making.isBusy || confirmation.pending } as const;

  return (
    <>
      <WelcomeTemplateListLayout
        list={list}
        hintAnchor="template-review-section"
        title={t('templateReview.title', '模版审核')}
        description={t(
          'templateReview.copy',
          '直接在列表审核通过或填写原因驳回。使用模版体验为可选操作，会创建普通草稿，修改不影响投稿。',
        )}
        loadingText={t('templateReview.loading', '正在加载待审核模版…')}
        describeError={errorText}
        empty={{
          icon: ClipboardCheck,
          text: t('templateReview.empty', '暂无待审核模版'),
          guidance: t(
            'templateReview.hintBody',
            '搜索并翻页查找待审核模版，直接审核通过或填写原因驳回。可选点击使用模版，确认后下载素材并创建独立本地草稿体验，体验不是审核前提。下载进度按实际素材字节显示，100% 后仍需等待创建并打开草稿。具有独立审核资格的账号也可审核自己的投稿。',
          ),
          hintAnchor: 'template-review-empty',
        }}
        disabled={isHeld}
        refreshDisabled={making.isBusy}
        feedback={<DraftFeedback state={making} describeError={reviewErrorText} />}
        card={(item) => (
          <TemplateCard key={item.id} item={item} icon={ClipboardCheck} bytes={inMebibytes(item.assetBytes)}>
            <StudioButton
              {...button}
              title={t('templateReview.openOnlineHint', '在线打开云端草稿：不下载素材，直接预览与编辑。')}
              loading={making.busyId === item.id}
              onClick={() => tryOut(item, 'online')}
            >
              {t('welcomeTemplates.openOnline', '在线打开')}
            </StudioButton>
            <StudioButton
              {...button}
              title={t('templateReview.optional', '可选：创建普通草稿体验，不影响投稿。')}
              loading={making.busyId === item.id}
              onClick={() => confirmation.request(item)}
            >
              {t('welcomeTemplates.use', '使用模版')}
            </StudioButton>
            <StudioButton {...button} variant="primary" onClick={() => setDecision({ item, action: 'approve' })}>
              {actionLabel('approve')}
            </StudioButton>
            <StudioButton {...button} onClick={() => setDecision({ item, action: 'reject' })}>
              {actionLabel('reject')}
            </StudioButton>
          </TemplateCard>
        )}
      />
      {confirmation.dialog}
      {decision && (
        <TemplateReviewDecisionDialog
          {...decision}
          onRefresh={list.refresh}
          onDecided={() => setDecided(true)}
          onClose={() => setDecision(undefined)}
        />
      )}
    </>
  );
}
