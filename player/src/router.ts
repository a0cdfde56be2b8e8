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
  // The debug server's address has a token and no hash. On other hosts, a token has nothing to do with the player.
  const isBench = !hash && hostname === '127.0.0.1' && new URLSearchParams(search).has('token');
  const [path = ''] = isBench ? ['#/pages/debug/index'] : hash.split('?');
  return PAGES[path] ?? (() => import('./pages/PlayPage.vue'));
}
