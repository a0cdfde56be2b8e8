/** The player features that a work needs, and the platforms that offer them. */
import type { PloqOfficialExtension } from '../ploq/extensions.ts';
import type { PloqSnapshot } from '../ploq/main.ts';

const VTS_CAPABILITIES = {
  VIDEO: 'video',
  CHOICE: 'choice',
  VARIABLES: 'variables',
  REWIND: 'rewind',
  FX_V1: 'fx.v1',
  INPUT_FREEFORM: 'input.freeform',
} as const;

const VTS_CAPABILITY_LABELS: Readonly<Record<string, string>> = {
  [VTS_CAPABILITIES.VIDEO]: '视频播放',
  [VTS_CAPABILITIES.CHOICE]: '选项交互',
  [VTS_CAPABILITIES.VARIABLES]: '变量与道具',
  [VTS_CAPABILITIES.REWIND]: '回溯导航',
  [VTS_CAPABILITIES.FX_V1]: '成片视觉效果',
  [VTS_CAPABILITIES.INPUT_FREEFORM]: '自由输入（语音/打字）',
};

/** The features that every work needs. */
const VTS_BASELINE_CAPABILITIES: readonly string[] = [
  VTS_CAPABILITIES.VIDEO,
  VTS_CAPABILITIES.CHOICE,
  VTS_CAPABILITIES.REWIND,
];

const VTS_PERMISSIONS = { RECORD: 'record' } as const;

const ALL_CAPABILITIES: readonly string[] = Object.values(VTS_CAPABILITIES);

const VTS_PLATFORM_CAPABILITIES: Readonly<Record<string, readonly string[]>> = {
  'studio-simulator': ALL_CAPABILITIES,
  h5: ALL_CAPABILITIES,
  'mp-weixin': ALL_CAPABILITIES,
};

const VOICE_INTENT_EXTENSION = 'ext.vantoro.voice-intent';

export function detectPloqCapabilities(snapshot: PloqSnapshot): { required: string[]; optional: string[] } {
  const { main, chapters, variables, officialExtensions = [] } = snapshot;
  const required = [...VTS_BASELINE_CAPABILITIES];
  const optional: string[] = [];

  const styled = [main.themes ?? [], ...chapters.flatMap(({ scenes, interactions }) => [scenes, interactions])];
  if (styled.some((records) => records.some(hasFx))) optional.push(VTS_CAPABILITIES.FX_V1);

  const voice = officialExtensions.find(({ id }) => id === VOICE_INTENT_EXTENSION);
  if (voice && boundNodes(voice).length > 0) optional.push(VTS_CAPABILITIES.INPUT_FREEFORM);

  if (variables.importantInfo.length > 0 || variables.props.length > 0) required.push(VTS_CAPABILITIES.VARIABLES);
  return { required, optional };
}

const hasFx = ({ fx }: { fx?: object | undefined }) => Object.values(fx ?? {}).some(Boolean);

/** Lists the permissions that a work needs. Stored ones are kept: the author may need them for reasons unknown here. */
export function detectPloqPermissions({ main, officialExtensions = [] }: PloqSnapshot): string[] {
  const stored: unknown[] = [...(main.meta?.permissions ?? []), ...(main.permissions ?? [])];
  const permissions = new Set(stored.flatMap((name) => (typeof name === 'string' && name.trim()) || []));
  const listens = officialExtensions
    .filter(({ id }) => id === VOICE_INTENT_EXTENSION)
    .some((extension) => boundNodes(extension).some(({ config }) => config?.mode !== 'text'));
  if (listens) permissions.add(VTS_PERMISSIONS.RECORD);
  return [...permissions];
}

function boundNodes({ enabled, bindings }: PloqOfficialExtension) {
  return enabled === false ? [] : (bindings ?? []).filter((binding) => binding.enabled !== false && binding.nodeId);
}

export interface CapabilityDemand {
  requiredCapabilities?: readonly string[];
  optionalCapabilities?: readonly string[];
}

export interface CapabilityNegotiation {
  ok: boolean;
  missingRequired: string[];
  /** Missing features without which the work still plays. */
  degradedOptional: string[];
}

function negotiateCapabilities(demand: CapabilityDemand, supported: readonly string[]): CapabilityNegotiation {
  const isMissing = (capability: string) => !supported.includes(capability);
  const missingRequired = (demand.requiredCapabilities ?? []).filter(isMissing);
  const degradedOptional = (demand.optionalCapabilities ?? []).filter(isMissing);
  return { ok: missingRequired.length === 0, missingRequired, degradedOptional };
}

export interface PlatformAudit extends Omit<CapabilityNegotiation, 'ok'> {
  platform: string;
  playable: boolean;
}

export function auditCapabilitiesForPlatforms(
  demand: CapabilityDemand,
  platforms: readonly string[] = Object.keys(VTS_PLATFORM_CAPABILITIES),
): PlatformAudit[] {
  return platforms.map((platform) => {
    const isKnown = Object.hasOwn(VTS_PLATFORM_CAPABILITIES, platform);
    const supported = (isKnown && VTS_PLATFORM_CAPABILITIES[platform]) || [];
    const { ok, missingRequired, degradedOptional } = negotiateCapabilities(demand, supported);
    return { platform, playable: ok, missingRequired, degradedOptional };
  });
}

export function describeCapability(id: string): string {
  return (Object.hasOwn(VTS_CAPABILITY_LABELS, id) && VTS_CAPABILITY_LABELS[id]) || id;
}
