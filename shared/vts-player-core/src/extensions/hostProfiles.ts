/** The hosts that play a work, and what each does with its extensions. */

export const ALL_TARGETS = ['studio-preview', 'standalone-web', 'platform-web', 'cocos', 'mp-weixin'] as const;
export type HostTarget = (typeof ALL_TARGETS)[number];

export const WEB_TARGETS = ['studio-preview', 'standalone-web', 'platform-web'] as const satisfies HostTarget[];

export interface HostProfile {
  target: HostTarget;
  /** Whether the code of ordinary extensions runs on this host or is left out. */
  ordinary: 'execute' | 'strip';
  /** Official extensions come with the host. */
  official: 'host';
}

const PROFILES: readonly HostProfile[] = [
  { target: 'studio-preview', ordinary: 'execute', official: 'host' },
  { target: 'standalone-web', ordinary: 'execute', official: 'host' },
  { target: 'platform-web', ordinary: 'strip', official: 'host' },
  { target: 'cocos', ordinary: 'strip', official: 'host' },
  { target: 'mp-weixin', ordinary: 'strip', official: 'host' },
];

export function resolveHostProfile(target: string): HostProfile | undefined {
  return PROFILES.find((profile) => profile.target === target);
}
