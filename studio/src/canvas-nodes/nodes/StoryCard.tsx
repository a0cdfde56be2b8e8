/*
 * Wraps the content of a node's card in the element that carries hover, drop and download
 * behaviour. Three hooks supply the state and event handlers, which are spread on the root, while
 * the children land between the hover strips and the badges.
 */
import clsx from 'clsx';
import type { ComponentProps, ReactNode } from 'react';
import type { StoryCanvasNode } from '../graph/model.ts';
import { useAssetDropOnNode } from '../media/assetDrop.ts';
import { NodeDownloadBar } from '../media/NodeDownloadBar.tsx';
import { useNodeDownload } from '../media/nodeDownloads.ts';
import { GroupNameTag, ZoneMusicBadge } from './badges.tsx';
import { HandleHoverCorridor, useHandleHoverGrace } from './handleHover.tsx';

interface StoryCardProps {
  id: string;
  data: StoryCanvasNode['data'];
  className?: string | undefined;
  /**
   * Left out, the strips run along the left and right sides; an empty list gives none.
   */
  handleSides?: ComponentProps<typeof HandleHoverCorridor>['sides'];
  children: ReactNode;
}

/** The frame of every card: accepts dropped media, marks the handles on hover, and names the node's group and music. */
export function StoryCard({ id, data, className, handleSides, children }: StoryCardProps) {
  const { rootRef, ...hover } = useHandleHoverGrace();
  const { dragState, handlers: dropHandlers } = useAssetDropOnNode(id, data.kind);
  const download = useNodeDownload(id);
  // A name of blanks becomes empty, which drops the class, the attribute and the tag together.
  const groupName = data.groupName?.trim() ?? '';
  return (
    <div
      ref={rootRef}
      className={clsx('story-node', `kind-${data.kind}`, className, {
        'is-downloading': download?.active,
        'is-grouped': groupName,
        [`drop-${dragState}`]: dragState !== 'idle',
      })}
      data-group-name={groupName || undefined}
      data-asset-drop-node={data.kind}
      {...hover}
      {...dropHandlers}
    >
      <HandleHoverCorridor sides={handleSides} />
      {children}
      <GroupNameTag name={groupName} />
      <ZoneMusicBadge zoneMusic={data.zoneMusic} />
      <NodeDownloadBar state={download} />
    </div>
  );
}
