import type { Component } from 'vue';

type Page = () => Promise<{ default: Component }>;

/** The studio opens the page it needs by its hash; exports play. */
const PAGES: Record<string, Page> = {
  '#/pages/simulator/index': () => import('./pages/SimulatorPage.vue'),
  '#/pages/stage-preview/index': () => import('./pages/StagePreviewPage.vue'),
  '#/pages/starchart/index': () => import('./pages/StarChartPage.vue'),
  '#/pages/preview/index': () => import('./pages/ModuleHostPage.vue'),
  '#/pages/debug/index': () => import('./pages/DebugBenchPage.vue'),
};

export function findPage({ hash, hostname, search }: Location): Page {
  const path = hash.split('?')[0]!;
  // The debug server's address has a token and names no page. On other hosts, a token has nothing to do with the player.
  const isBench = path.length < 2 && hostname === '127.0.0.1' && new URLSearchParams(search).has('token');
  return PAGES[isBench ? '#/pages/debug/index' : path] ?? (() => import('./pages/PlayPage.vue'));
}
