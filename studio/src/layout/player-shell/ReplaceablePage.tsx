import type { ReactNode } from 'react';
import type { PloqExtensionSlot, PloqSnapshot } from '#schema';
import { RenderSourceSelect } from './RenderSourceSelect.tsx';
import { resolveRenderSource } from './shellViews.ts';
import { ExtensionViewConfigPage } from './ViewSettings.tsx';

interface ReplaceablePageProps {
  snapshot: PloqSnapshot;
  slot: PloqExtensionSlot;
  builtinLabel: string;
  /** The settings of the player's own page. */
  children: ReactNode;
}

/** Chooses who draws a page of the player, and shows the settings of whoever does. */
export function ReplaceablePage({ children, ...page }: ReplaceablePageProps) {
  const source = resolveRenderSource(page.snapshot, page.slot);
  return (
    <>
      <RenderSourceSelect {...page} />
      {source ? (
        <ExtensionViewConfigPage
          snapshot={page.snapshot}
          extension={source.extension}
          view={source.view}
          binding={source.binding}
        />
      ) : (
        children
      )}
    </>
  );
}
