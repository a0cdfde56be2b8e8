import { useLanguage } from '#studio/i18n/language.tsx';
import { ProjectMetaHeaderSection } from '#studio/layout/work-settings/ProjectMetaHeader.tsx';
import { useWork } from '#studio/state/document/openWork.ts';
import { WorkChapters } from './WorkChapters.tsx';

/** The work as a whole: its settings, its chapters and its files. */
export function StoryAssetsContent() {
  const { t } = useLanguage();
  const hasWork = useWork(() => true);
  if (!hasWork) return <p className="panel-empty">{t('left_sidebar.manifest.empty', '未加载项目')}</p>;
  return (
    <div className="story-assets">
      <header className="story-assets-head">
        <h2>{t('left_sidebar.story_assets.title', '作品与资产')}</h2>
      </header>
      <div className="story-assets-work">
        <ProjectMetaHeaderSection />
        <WorkChapters />
      </div>
    </div>
  );
}
