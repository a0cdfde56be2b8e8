import { Music } from 'lucide-react';
import type { CSSProperties } from 'react';
import type { PloqZoneMusic } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';

/** Names the node's group under the card's left corner. The star chart folds each group into one node. */
export function GroupNameTag({ name }: { name: string }) {
  const { t } = useLanguage();
  if (!name) return null;
  const title = t('canvas.card.group_title', '已加入路径图合并分组「{name}」· 路径图中本组细节将自动收起', { name });
  return (
    <span className="sn-group-tag" title={title}>
      {name}
    </span>
  );
}

const ZONE_HUES = ['accent', 'accent2', 'ok', 'warn', 'err'].map((token) => `var(--color-${token})`);

/** Nodes with the same music share a colour. */
function pickZoneColor(audioAssetId: string): string {
  let hash = 0;
  for (let index = 0; index < audioAssetId.length; index++) {
    hash = (Math.imul(hash, 31) + audioAssetId.charCodeAt(index)) | 0;
  }
  return ZONE_HUES[Math.abs(hash) % ZONE_HUES.length]!;
}

/** Marks a node with zone music, which plays on from node to node. */
export function ZoneMusicBadge({ zoneMusic }: { zoneMusic: PloqZoneMusic | undefined }) {
  const { t } = useLanguage();
  const audioAssetId = zoneMusic?.audioAssetId?.trim();
  if (!audioAssetId) return null;
  const title = t('canvas.card.zone_music_title', '区域音乐：{name}（音量 {volume}%）', {
    name: fileNameOf(audioAssetId),
    volume: zoneMusic?.volume ?? 0,
  });
  return (
    <span className="sn-zone-badge" title={title} style={{ '--zone': pickZoneColor(audioAssetId) } as CSSProperties}>
      <Music size={10} />
    </span>
  );
}
