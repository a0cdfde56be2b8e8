/*
 * Draws one button per view and reports a click through `onViewChange`; the current view is marked
 * as pressed but kept by the parent. The download button also carries a live count from the
 * download store.
 */
import { Cloud, Download, FolderOpen } from 'lucide-react';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { isUnfinished, tasksForProject, useCloudDownloadCenter } from '#studio/state/downloads/store.ts';

export type AssetView = 'local' | 'cloud' | 'downloads';

interface AssetSourceBarProps {
  projectRoot: string;
  view: AssetView;
  onViewChange: (view: AssetView) => void;
}

/** The buttons at the foot of the asset panel that switch its view. */
export function AssetSourceBar({ projectRoot, view, onViewChange }: AssetSourceBarProps) {
  const { t } = useLanguage();
  // `as const` keeps the ids as literal types, so that `onViewChange` accepts them. As plain
  // strings they wouldn't fit `AssetView`.
  const views = [
    ['local', t('left_sidebar.resources.source_local', '本地素材'), FolderOpen],
    ['cloud', t('left_sidebar.resources.source_cloud', '云素材'), Cloud],
    ['downloads', t('left_sidebar.resources.cloud_download_menu', '下载'), Download],
  ] as const;
  return (
    <div className="asset-sources">
      {views.map(([id, label, Icon]) => (
        <StudioButton
          key={id}
          variant="ghost"
          size="compact"
          title={label}
          aria-pressed={id === view}
          onClick={() => onViewChange(id)}
        >
          <Icon />
          {label}
          {id === 'downloads' && <CloudDownloadTabBadge projectRoot={projectRoot} />}
        </StudioButton>
      ))}
    </div>
  );
}

function CloudDownloadTabBadge({ projectRoot }: { projectRoot: string }) {
  // Only this project's unfinished tasks count. The store is read in this small component, so a
  // progress update redraws the badge and not the whole bar.
  const count = tasksForProject(useCloudDownloadCenter().tasks, projectRoot).filter(isUnfinished).length;
  // The comparison yields `false` for none, which React leaves out. A bare `count &&` would print
  // a 0.
  return count > 0 && <span className="studio-badge is-accent">{count}</span>;
}
