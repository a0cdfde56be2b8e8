/** Long work stops here for a moment, so that the page can answer the author. */
export const nextTask = (): Promise<void> => new Promise((resolve) => setTimeout(resolve));
