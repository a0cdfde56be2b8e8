/*
 * Fits a catalog template into the start page's content card. The caller formats the size and
 * supplies the buttons, so no action or state lives here. A null cover is passed on as undefined,
 * next to the icon that serves as the fallback.
 */
import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import type { CatalogItem } from '#studio/auth/template-service/catalog.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { WelcomeContentCard } from '../start-page/cards.tsx';

interface TemplateCardProps {
  item: CatalogItem;
  icon: LucideIcon;
  /** The size of the template's media, formatted for the list. */
  bytes: string;
  /** The card's buttons, two in a row. */
  children: ReactNode;
}

export function TemplateCard({ item, icon, bytes, children }: TemplateCardProps) {
  const { t } = useLanguage();
  return (
    <WelcomeContentCard
      title={item.title}
      coverUrl={item.coverUrl ?? undefined}
      fallbackIcon={icon}
      description={item.description}
      reserveDescriptionSpace
      metadata={t('welcomeTemplates.assets', '{count} 个素材 · {bytes}', { count: item.assetCount, bytes })}
      actions={<div className="grid flex-1 grid-cols-2 gap-2">{children}</div>}
    />
  );
}
