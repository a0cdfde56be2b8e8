/*
 * Draws one marketplace package as a card and leaves all actions to its parent. The name opens the
 * details; the button installs, or opens the details too once the package counts as installed.
 */
import { Check, Download, MessageSquare, Mic, Package, Scale, Zap } from 'lucide-react';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { SlotTagBadges } from '../SlotTags.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { MarketplacePackage } from './marketplaceApi.ts';

/**
 * A Map finds nothing for an unlisted name, whereas a plain object would also answer to inherited
 * keys such as "constructor". The schema's default, 'package', isn't listed and so gets the
 * fallback icon.
 */
const ICONS = new Map(Object.entries({ scale: <Scale />, mic: <Mic />, zap: <Zap />, message: <MessageSquare /> }));

interface MarketplaceCardProps {
  pkg: MarketplacePackage;
  categoryName?: string;
  /**
   * The marketplace tab also sets this while an install is running, which keeps the button from
   * starting a second one.
   */
  isInstalled: boolean;
  onOpenDetail: () => void;
  onInstall: () => void;
}

export function MarketplaceCard({ pkg, categoryName, isInstalled, onOpenDetail, onInstall }: MarketplaceCardProps) {
  const { t } = useLanguage();
  const { name, badge, slotTags, summary, publisher, latestVersion, downloadCount } = pkg;
  // Zero downloads are left out: version 1.2.0 with none reads "publisher · v1.2.0".
  const facts = [
    publisher,
    `v${latestVersion}`,
    ...(downloadCount > 0 ? [t('extensions.market.downloads', '{n} 次获取', { n: downloadCount })] : []),
  ];
  return (
    <article className="extension-card" aria-label={name}>
      {ICONS.get(pkg.iconName) ?? <Package />}
      <div>
        <button type="button" className="extension-card-name" onClick={onOpenDetail}>
          {name}
        </button>
        <div className="extension-badges">
          {badge && <span className="studio-badge is-accent">{badge}</span>}
          <SlotTagBadges tags={slotTags} />
          {categoryName && <span className="studio-badge">{categoryName}</span>}
        </div>
        {summary && <p>{summary}</p>}
        <footer>
          <small>{facts.join(' · ')}</small>
          <StudioButton
            size="compact"
            variant={isInstalled ? 'secondary' : 'primary'}
            onClick={isInstalled ? onOpenDetail : onInstall}
          >
            {isInstalled ? <Check /> : <Download />}
            {isInstalled ? t('extensions.market.obtained', '已获取') : t('extensions.market.get', '获取')}
          </StudioButton>
        </footer>
      </div>
    </article>
  );
}
