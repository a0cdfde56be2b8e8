import { LayoutTemplate } from 'lucide-react';
import type { ComponentType } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { OpenedProject } from '#studio/state/saving/projectFolder.ts';
import { EmptyState } from '../start-page/EmptyState.tsx';

/** What the onboarding hints of the start page need to know of the catalog. */
export type TemplatesHintData = Readonly<Record<string, boolean>>;

export interface WelcomeTemplatesSectionProps {
  onReady: (project: OpenedProject) => void;
  /** A record while the section is shown, null when it goes. */
  onHintContextChange: (data: TemplatesHintData | null) => void;
}

/** The published templates that a work can start from. */
export const WelcomeTemplatesSection: ComponentType<WelcomeTemplatesSectionProps> = () => {
  const { t } = useLanguage();
  return (
    <section aria-labelledby="welcome-templates" className="flex flex-col gap-4">
      <h2 id="welcome-templates" className="flex h-(--spacing-control) items-center text-lg font-semibold">
        {t('welcomeTemplates.title', '示例模版')}
      </h2>
      <EmptyState icon={LayoutTemplate}>{t('welcomeTemplates.empty', '暂无示例模版')}</EmptyState>
    </section>
  );
};
