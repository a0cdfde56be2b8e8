/**
 * Types the plain JavaScript hash function for its TypeScript callers.
 */
export function computePlayerSourceHash(checkoutRoot: string): string;
