/*
 * Shares the open project's folder with the components below one provider, through a React
 * context. The provider holds the value in its state; one hook only reads it, the other also
 * returns the setter.
 */
import { createContext, type ReactNode, useContext, useMemo, useState } from 'react';

interface ProjectRootState {
  /** Folder of the open project; null on the start page and in a plain browser. */
  projectRoot: string | null;
  setProjectRoot: (projectRoot: string | null) => void;
}

export const ProjectRootContext = createContext<ProjectRootState>({
  projectRoot: null,
  // Without a provider above, the folder reads as null and setting it does nothing.
  setProjectRoot: () => undefined,
});

export function ProjectRootProvider({ children }: { children: ReactNode }) {
  const [projectRoot, setProjectRoot] = useState<string | null>(null);
  // Keeps the same object until the folder changes, so a render of the provider alone doesn't
  // render every consumer again.
  const state = useMemo(() => ({ projectRoot, setProjectRoot }), [projectRoot]);
  return <ProjectRootContext value={state}>{children}</ProjectRootContext>;
}

export const useProjectRoot = (): string | null => useContext(ProjectRootContext).projectRoot;

export function useProjectRootState(): [string | null, ProjectRootState['setProjectRoot']] {
  const { projectRoot, setProjectRoot } = useContext(ProjectRootContext);
  return [projectRoot, setProjectRoot];
}
