import type { Component } from 'vue';

type Page = () => Promise<{ default: Component }>;

/** The pages that the studio opens, by their hash. Exports open the play page. */
const PAGES: Record<string, Page> = {
  '#/pages/simulator/index': () => import('./pages/SimulatorPage.vue'),
  '#/pages/stage-preview/index': () => import('./pages/StagePreviewPage.vue'),
  '#/pages/starchart/index': () => import('./pages/StarChartPage.vue'),
  '#/pages/preview/index': () => import('./pages/ModuleHostPage.vue'),
  '#/pages/debug/index': () => import('./pages/DebugBenchPage.vue'),
};

export function findPage({ hash, hostname, search }: Location): Page {
  // The studio's pages run code that the surrounding window sends, so they open only on local addresses.
  const isLocal = /^127\.0\.0\.1$|(?:^|\.)localhost$/.test(hostname);
  const path = hash.split('?')[0]!;
  // The debug server's address has a token and names no page.
  const isBench = path.length < 2 && new URLSearchParams(search).has('token');
  return (isLocal && PAGES[isBench ? '#/pages/debug/index' : path]) || (() => import('./pages/PlayPage.vue'));
}
