import { useEffect, useState } from 'react';
import { createQueues } from '#studio/platform/queue.ts';
import { readStoredText, storeText } from '#studio/platform/storedText.ts';

export type SidebarSide = 'left' | 'right';

const MIN_WIDTH = 180;
const MAX_DRAGGED_WIDTH = 1000;
const MAX_STORED_WIDTH = 1200;

const isWidth = (width: unknown): width is number =>
  typeof width === 'number' && width >= MIN_WIDTH && width <= MAX_STORED_WIDTH;

export interface WidthLimits {
  /** The limits, in percent of the window's width. */
  minWidthPercent: number;
  maxWidthPercent: number;
}

/** Keeps a width within the limits. In a tiny window, the minimum wins over the maximum. */
export function limitWidth(width: number, windowWidth: number, { minWidthPercent, maxWidthPercent }: WidthLimits) {
  const lowest = Math.max(MIN_WIDTH, (windowWidth * minWidthPercent) / 100);
  const highest = Math.min(MAX_DRAGGED_WIDTH, (windowWidth * maxWidthPercent) / 100);
  return Math.max(lowest, Math.min(highest, width));
}

function readStoredWidth(storageKey: string): number | undefined {
  const width = Number(readStoredText(storageKey));
  return isWidth(width) ? width : undefined;
}

type ProjectWidths = Partial<Record<SidebarSide, number>>;

async function readProjectWidths(projectRoot: string): Promise<ProjectWidths> {
  const state = await globalThis.vantoroDesktop?.project.readLocalState(projectRoot);
  return (state?.sidebarWidth ?? {}) as ProjectWidths;
}

/** Both sidebars share one record, so writes for a project run one after another. Else one could undo the other. */
const inOrder = createQueues();

const storeProjectWidth = (projectRoot: string, side: SidebarSide, width: number): Promise<void> =>
  inOrder(projectRoot, async () => {
    const sidebarWidth = { ...(await readProjectWidths(projectRoot)), [side]: width };
    await globalThis.vantoroDesktop?.project.patchLocalState(projectRoot, { sidebarWidth });
  });

interface SidebarWidthOptions {
  side: SidebarSide;
  storageKey: string;
  contentWidth: number;
  projectRoot: string | null | undefined;
}

/** The width of a sidebar, stored for each project. A new project starts with the width that was chosen last. */
export function useSidebarWidth({ side, storageKey, contentWidth, projectRoot }: SidebarWidthOptions) {
  const [width, setWidth] = useState(() => readStoredWidth(storageKey) ?? contentWidth);

  useEffect(() => {
    if (!projectRoot) return undefined;
    let isCurrent = true;
    readProjectWidths(projectRoot).then(
      ({ [side]: stored }) => isCurrent && isWidth(stored) && setWidth(stored),
      () => undefined,
    );
    return () => void (isCurrent = false);
  }, [side, projectRoot]);

  const storeWidth = (chosen: number) => {
    const rounded = Math.round(chosen);
    setWidth(rounded);
    storeText(storageKey, String(rounded));
    if (projectRoot) storeProjectWidth(projectRoot, side, rounded).catch(() => undefined);
  };
  return { width, setWidth, storeWidth };
}
