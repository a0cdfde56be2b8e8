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

/** Chooses between the player's own page and an extension's view, and shows the settings of the chosen one. */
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
