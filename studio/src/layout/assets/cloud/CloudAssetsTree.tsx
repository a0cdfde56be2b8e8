/*
 * Turns the cloud data of a work into one flat list of rows and draws those near the viewport. The
 * state from useCloudAssetsData passes through cloudRows with the filter, and the kind of each row
 * picks the component that draws it. Opening a node changes that same data, so a click leads to a
 * new state and then to a new list. An error banner, a loading panel or a prompt to bind a key
 * covers the times when there is something to report or no key to show.
 */
import { useVirtualizer } from '@tanstack/react-virtual';
import { KeyRound } from 'lucide-react';
import { useEffect, useMemo, useRef } from 'react';
import { Banner } from '#studio/components/Banner.tsx';
import { EmptyPanel, LoadingPanel } from '#studio/components/EmptyPanel.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { onDownloadSettled } from '#studio/state/downloads/queue.ts';
import { AssetHoverPreview } from '../AssetHoverPreview.tsx';
import type { AssetPanelProps } from '../AssetPanel.tsx';
import { ROW_HEIGHT } from '../tree/AssetTreeRow.tsx';
import { useAssetHoverPreview } from '../useAssetHoverPreview.ts';
import { CloudAssetLeafRow } from './CloudAssetLeafRow.tsx';
import { useCloudAssetsData } from './cloudAssetsData.ts';
import { CloudFolderRow, CloudHintRow, CloudLoadMoreButton } from './CloudFolderRow.tsx';
import { type CloudRow, cloudRows } from './rows.ts';

/** Shows the cloud libraries and canvases of each bound key. Their assets can be previewed, dragged and downloaded. */
export function CloudAssetsTree({ pool, kind, searchQuery }: Pick<AssetPanelProps, 'pool' | 'kind' | 'searchQuery'>) {
  const { t } = useLanguage();
  const { work, projectRoot, refresh } = pool;
  const [state, data] = useCloudAssetsData(work);
  const { keys, error } = state;
  // `data` stays the same object for a work, so a new `state` is what brings the result of a load
  // or toggle into the rows. Scrolling renders CloudRows alone and doesn't build this list again.
  const rows = useMemo(
    () => cloudRows({ state, data, filter: { kind, searchQuery }, projectRoot, t }),
    [state, data, kind, searchQuery, projectRoot, t],
  );
  // This is the pool's `refresh`, not the one of the cloud data. React uses what onDownloadSettled
  // returns as the effect's cleanup.
  useEffect(() => onDownloadSettled(() => void refresh()), [refresh]);

  // Null `keys` means not listed yet, while an empty array means that none is bound. If the first
  // listing fails, `keys` stays null and the banner replaces the loading panel.
  return (
    <>
      {error && (
        <div className="px-3 pb-1.5">
          <Banner tone="err" text={error.message} onRetry={error.retry} />
        </div>
      )}
      {rows.length > 0 && <CloudRows rows={rows} projectRoot={projectRoot} />}
      {keys?.length === 0 && <CloudKeysEmptyState />}
      {!keys && !error && <LoadingPanel />}
    </>
  );
}

function CloudRows({ rows, projectRoot }: { rows: readonly CloudRow[]; projectRoot: string }) {
  const { t } = useLanguage();
  const hover = useAssetHoverPreview();
  const scroller = useRef<HTMLDivElement>(null);
  const inView = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    // Rows aren't measured, so this must equal the height that placeOf sets, or they would overlap
    // or leave gaps. Row 10 starts at 10 × ROW_HEIGHT.
    estimateSize: () => ROW_HEIGHT,
    overscan: 4,
  });
  return (
    <>
      <div
        ref={scroller}
        className="asset-scroller asset-tree"
        role="tree"
        aria-label={t('left_sidebar.resources.source_cloud', '云素材')}
        onScroll={hover.cancelHoverPreview}
      >
        <div style={{ height: inView.getTotalSize() }}>
          {inView.getVirtualItems().map(({ index, start: top }) => {
            const row = rows[index]!;
            // The key is the row's id and not its index, so a row keeps its element and focus when
            // nodes above it open or close.
            if (row.kind === 'asset') return <CloudAssetLeafRow key={row.id} {...{ row, top, hover }} />;
            if (row.kind === 'hint') return <CloudHintRow key={row.id} {...row} top={top} />;
            if (row.kind === 'more') return <CloudLoadMoreButton key={row.id} {...row} top={top} />;
            return <CloudFolderRow key={row.id} row={row} top={top} />;
          })}
        </div>
      </div>
      <AssetHoverPreview projectRoot={projectRoot} target={hover.hoverTarget} />
    </>
  );
}

/**
 * KEYS_CHANGED_EVENT makes useCloudAssetsData list the keys again, so this panel goes once a key
 * is found.
 */
function CloudKeysEmptyState() {
  const { t } = useLanguage();
  return (
    <EmptyPanel
      icon={<KeyRound />}
      title={t('left_sidebar.resources.cloud_empty_title', '还没有绑定秘钥')}
      actions={
        <StudioButton onClick={() => dialogRegistry.open('builtin.dialog.canvasAssetKeys')}>
          <KeyRound />
          {t('left_sidebar.resources.cloud_go_settings', '去配置秘钥')}
        </StudioButton>
      }
    >
      {t(
        'left_sidebar.resources.cloud_empty_desc',
        '秘钥在画布端「账户中心 → 秘钥配置」创建。绑定后即可按「秘钥 → 画布 → 素材」浏览并下载云素材。',
      )}
    </EmptyPanel>
  );
}
