/** Ids, limits and rules of the workbench frame. */
import { ChevronDown, type LucideProps } from 'lucide-react';

/** Element ids of the command palette's list and its options. The search field names the chosen option by its id. */
export const LISTBOX_ID = 'cmdk-listbox';
export const optionId = (index: number): string => `cmdk-option-${index}`;

export const AGENT_PANEL_ID = 'builtin.panel.agent';
/** The storage key for the open panel of the right sidebar. Its value is "none" if the author has closed it. */
export const AGENT_SIDEBAR_STORAGE_KEY = 'halvenor:agent_sidebar_active_id';

/** The status bar warns when fewer credits than these are left. */
export const LOW_CREDITS_THRESHOLD = 100;

/** Whether the left sidebar returns to this panel once the inspector has nothing left to show. */
export const isSavableInspectorTab = (panelId: string | null | undefined): boolean =>
  Boolean(panelId) && panelId !== 'builtin.panel.inspector';

export const IconChevronDown = ({ size = 14, ...props }: LucideProps) => <ChevronDown size={size} {...props} />;
