/** Whether the open work is saved: one record for the page, shown on the project's title. */
import { errorText } from '#studio/platform/errorText.ts';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';

export interface SaveStatus {
  status: 'idle' | 'pending' | 'saving' | 'saved' | 'error';
  lastSavedAt: number | null;
  errorMessage: string | null;
}

const record = createSignalStore<SaveStatus>({ status: 'idle', lastSavedAt: null, errorMessage: null });
let retryHandler: (() => Promise<unknown>) | undefined;
/** Counts all calls of `setSaveStatus`, even those that change nothing. */
let reports = 0;

export const getSaveStatus = record.get;

/** Calls `run` whenever the status is set to "saved". Returns a function that stops this. */
export const onSaved = (run: () => void): (() => void) =>
  record.subscribe(() => {
    if (record.get().status === 'saved') run();
  });

export function setSaveStatus(status: SaveStatus['status'], errorMessage?: string): void {
  reports++;
  const message = errorMessage ? errorText(errorMessage) : null;
  const current = record.get();
  if (status !== 'saved' && status === current.status && message === current.errorMessage) return;
  record.set({ status, errorMessage: message, lastSavedAt: status === 'saved' ? Date.now() : current.lastSavedAt });
}

/** Sets what a retry runs. The handler must write all waiting edits, and reject when that fails. */
export function registerSaveRetryHandler(handler: () => Promise<unknown>): void {
  retryHandler = handler;
}

export async function triggerSaveRetry(): Promise<void> {
  if (!retryHandler) return;
  setSaveStatus('saving');
  const before = reports;
  try {
    await retryHandler();
    // A status reported during the retry wins: an edit made meanwhile is still unsaved.
    if (reports === before) setSaveStatus('saved');
  } catch (error) {
    setSaveStatus('error', errorText(error));
  }
}

export const useSaveStatus = () => ({ ...useSignalStore(record), retry: triggerSaveRetry });
