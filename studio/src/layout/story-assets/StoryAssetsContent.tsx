/*
 * Shows a notice until a work is loaded, then passes the settings and chapters as children to the
 * asset browser, which places them above its search.
 */
import { useLanguage } from '#studio/i18n/language.tsx';
import { ProjectMetaHeaderSection } from '#studio/layout/work-settings/ProjectMetaHeader.tsx';
import { useWork } from '#studio/state/document/openWork.ts';
import { AssetBrowser } from './AssetBrowser.tsx';
import { WorkChapters } from './WorkChapters.tsx';

/** The work as a whole: its settings, its chapters and its files. */
export function StoryAssetsContent() {
  const { t } = useLanguage();
  // Checked before `AssetBrowser` is mounted, since that component reads the open work straight
  // away.
  const hasWork = useWork(() => true);
  if (!hasWork) return <p className="panel-empty">{t('left_sidebar.manifest.empty', '未加载项目')}</p>;
  return (
    <AssetBrowser>
      <div className="story-assets-work">
        <ProjectMetaHeaderSection />
        <WorkChapters />
      </div>
    </AssetBrowser>
  );
}
