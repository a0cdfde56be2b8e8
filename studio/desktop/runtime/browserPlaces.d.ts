export const NO_BROWSER: string;
export function installedBrowser(): string | undefined;
