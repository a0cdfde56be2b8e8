import type { StudioState } from './state/document/useStudioState.ts';

export interface WorkbenchProps {
  studio: StudioState;
  projectRoot: string | null;
}

/** The frame in which authors edit the open work. */
export function Workbench({ studio, projectRoot }: WorkbenchProps) {
  const projectKey = projectRoot ?? studio.snapshot?.main.meta.bundleId ?? null;
  return <main key={projectKey} className="flex h-full flex-col" />;
}
