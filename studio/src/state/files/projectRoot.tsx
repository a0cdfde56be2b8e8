import { createContext, type ReactNode, useContext } from 'react';
import { useOpenWork } from '../document/openWork.ts';

export const ProjectRootContext = createContext<string | null>(null);

export function ProjectRootProvider({ children }: { children: ReactNode }) {
  return <ProjectRootContext value={useOpenWork().projectRoot}>{children}</ProjectRootContext>;
}

/** Folder of the open project; null on the start page and in a plain browser. */
export const useProjectRoot = (): string | null => useContext(ProjectRootContext);
