/*
 * Lists the files attached to a message as chips, each with a small preview and, if the caller
 * allows it, a button to remove the reference. Whether a picture or video is shown depends on the
 * project root, the path and an earlier failure to load; otherwise an icon takes its place.
 */
import { FileText, Film, Image, X } from 'lucide-react';
import { onFirstClick } from '#studio/components/doubleClick.ts';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useLoadFailure } from '#studio/state/files/missingFiles.ts';
import { projectAssetUrl } from '#studio/state/files/projectAssetUrl.ts';
import { useProjectRoot } from '#studio/state/files/projectRoot.tsx';
import type { AttachRef } from '../../attachments/mentions.ts';

export function AgentAttachPreview({
  refs,
  onRemove,
}: {
  refs: readonly AttachRef[];
  /**
   * Gets the mention text and not the path, as the caller has to cut that text out of its draft.
   * Without it the chips are read-only.
   */
  onRemove?: (mention: string) => void;
}) {
  const { t } = useLanguage();
  if (refs.length === 0) return null;
  return (
    <ul className="agent-chips">
      {refs.map((attachment) => (
        <li key={attachment.mention} className="agent-chip" title={attachment.relativePath}>
          <Preview {...attachment} />
          <span className="truncate">{attachment.fileName}</span>
          {onRemove && (
            <IconButton
              label={t('agent.attach.remove', '从本次输入移除引用（工程内文件保留）')}
              onClick={onFirstClick(() => onRemove(attachment.mention))}
            >
              <X />
            </IconButton>
          )}
        </li>
      ))}
    </ul>
  );
}

function Preview({ kind, preview, relativePath }: AttachRef) {
  const projectRoot = useProjectRoot();
  // Refuses paths with a colon, such as "C:/a.png", and those with ".." as a whole segment, such
  // as "art/../a.png". A name like "..a.png" passes.
  const isInProject = !relativePath.includes(':') && !relativePath.split('/').includes('..');
  const url = projectRoot && isInProject ? projectAssetUrl(projectRoot, relativePath) : '';
  const [hasFailed, onError] = useLoadFailure(url);
  // Holds the attributes shared by both media tags, or a falsy value when there is no address or
  // loading failed.
  const media = url && !hasFailed && { src: url, onError };
  // A video without usable media gets its own icon here, while an image falls through to the icon
  // chosen by `kind`.
  if (preview === 'video') return media ? <video {...media} muted playsInline preload="metadata" /> : <Film />;
  if (preview === 'image' && media) return <img {...media} alt="" draggable={false} />;
  return kind === 'assets' ? <Image /> : <FileText />;
}
