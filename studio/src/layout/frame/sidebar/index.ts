export * from './ActivityBar.tsx';
export * from './SidebarShell.tsx';
export * from './LeftSidebar.tsx';
export * from './AgentSidebar.tsx';
