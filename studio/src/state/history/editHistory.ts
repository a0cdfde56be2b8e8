import { EditHistoryManager } from './EditHistoryManager.ts';

/** The undo history of the open work. */
export const editHistory = new EditHistoryManager();
