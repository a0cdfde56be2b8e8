/*
 * Draws one file of the grid as a card with a still, tags, buttons and a caption. Clicks, drags
 * and the context menu go to the grid through a ref, since the selection lives there; opening the
 * preview and adding to the chat are done here. The card is memoised and placed by the grid, so
 * that scrolling or selecting redraws few cards. When a picture can't stand for the file, an icon
 * for its kind is passed along to the still.
 */
import clsx from 'clsx';
import { Bot, FileText, Film, Image, Layers, Music, Play, Sparkles } from 'lucide-react';
import { type DragEvent, memo, type MouseEvent, type RefObject } from 'react';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { appendAgentMention } from '#studio/registries/signals/agentMention.ts';
import { getFileExtension, matchesKindExtension } from '#studio/state/files/assetKinds.ts';
import { formatFileSize, formatMediaDuration } from '#studio/state/media/formatMedia.ts';
import { findPreset } from '#studio/state/view/preview.ts';
import { AssetStill, useAssetStill } from '../AssetStill.tsx';
import { useClipName } from '../clipName.ts';
import { openInPreview } from '../fileActions.ts';
import type { FsFile } from '../fsTree.ts';

const STILL_WIDTH = 360;
/**
 * Heights of the bars in pixels. They also serve as React keys, so no value may occur twice.
 */
const WAVE_BARS = [5, 11, 7, 13, 6];

export interface CardHandlers {
  /** `duration` is the length of a film in seconds, if known. */
  onDragStart: (event: DragEvent, file: FsFile, duration?: number) => void;
  onClick: (event: MouseEvent, file: FsFile) => void;
  onContextMenu: (event: MouseEvent, file: FsFile) => void;
}

interface MediaGridAssetCardProps {
  file: FsFile;
  projectRoot: string;
  isSelected: boolean;
  /** The card's place in the grid. */
  top: number;
  /**
   * Counted from 0; every column but the first gets the class `is-right`.
   */
  column: number;
  /**
   * A ref instead of the functions themselves: it keeps its identity while the grid renders, so
   * new handlers don't defeat `memo`. Read `current` inside the event, not while rendering.
   */
  handlers: Readonly<RefObject<CardHandlers>>;
}

export const addCardToChat = ({ relativePath }: FsFile): void => appendAgentMention(`@assets/${relativePath}`);

/**
 * The buttons lie inside the card. Without this, a click on one would also change the selection,
 * and a quick second click would open the preview through the card's double click as well.
 */
const keepFromCard = (event: MouseEvent) => event.stopPropagation();

/**
 * `memo` compares the props one by one. When the selection changes, only cards whose `isSelected`
 * flips are drawn again, provided that the grid passes the same `file` objects.
 */
export const MediaGridAssetCard = memo(function MediaGridAssetCard(props: MediaGridAssetCardProps) {
  const { file, projectRoot, isSelected, top, column, handlers } = props;
  const { t } = useLanguage();
  const still = useAssetStill(projectRoot, file, STILL_WIDTH);
  // An unknown length is formatted as 0; the tag is left out if the resulting text is empty.
  const duration = formatMediaDuration(still.duration ?? 0);
  // Takes the place of the file name in the caption if there is one. The tooltip and the
  // accessible name keep the real file name.
  const clipName = useClipName(file.relativePath);
  // A preset gets its own sign and a button labelled for editing, though the button calls the same
  // `openInPreview` as for other files.
  const isPreset = findPreset(projectRoot, file.relativePath) !== null;
  return (
    <div
      className={clsx('asset-card', column > 0 && 'is-right')}
      style={{ top }}
      role="option"
      aria-selected={isSelected}
      aria-label={file.name}
      title={file.relativePath}
      draggable
      onDragStart={(event) => handlers.current.onDragStart(event, file, still.duration)}
      onClick={(event) => handlers.current.onClick(event, file)}
      onDoubleClick={() => openInPreview(file)}
      onContextMenu={(event) => handlers.current.onContextMenu(event, file)}
    >
      <div className={clsx('asset-card-media', still.loading && 'is-loading')}>
        <AssetStill file={file} still={still}>
          {isPreset ? <Layers className="text-accent2" /> : <KindSign file={file} />}
        </AssetStill>
        <span className="asset-card-tag is-type">{getFileExtension(file.name).toUpperCase()}</span>
        {duration && (
          <span
            className="asset-card-tag is-duration"
            title={t('left_sidebar.resources.card_duration', '时长: {duration}', { duration })}
          >
            {duration}
          </span>
        )}
        <span className="asset-card-actions" onClick={keepFromCard} onDoubleClick={keepFromCard}>
          <IconButton
            variant="secondary"
            label={
              isPreset
                ? t('left_sidebar.resources.card_edit_preset', '编辑画面预制件')
                : t('left_sidebar.resources.card_play', '预览播放')
            }
            onClick={() => openInPreview(file)}
          >
            {isPreset ? <Layers /> : <Play />}
          </IconButton>
          <IconButton
            variant="secondary"
            label={t('left_sidebar.resources.card_to_chat_tip', '添加到智能体对话 (@素材)')}
            onClick={() => addCardToChat(file)}
          >
            <Bot />
          </IconButton>
        </span>
      </div>
      <div className="asset-card-caption">
        <span title={file.name}>{clipName ?? file.name}</span>
        <small>{formatFileSize(file.size)}</small>
      </div>
    </div>
  );
});

/**
 * Takes the first kind that matches, so the order matters for a file that fits several. The kind
 * comes from the file and not just its extension, which lets a webm recording show as sound.
 */
function KindSign({ file }: { file: FsFile }) {
  if (matchesKindExtension(file, 'videos')) return <Film />;
  if (matchesKindExtension(file, 'images')) return <Image />;
  if (matchesKindExtension(file, 'animation')) return <Sparkles className="text-accent2" />;
  // What fits no kind gets the sheet of text here, which leaves only sound for the notes and bars
  // below.
  if (!matchesKindExtension(file, 'audios')) return <FileText />;
  return (
    <>
      <Music className="text-warn" />
      <span className="asset-card-wave">
        {WAVE_BARS.map((height) => (
          <i key={height} style={{ height }} />
        ))}
      </span>
    </>
  );
}
