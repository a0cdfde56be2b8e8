/** Detects the computer's hardware and sorts it into classes. */
import type { HardwareProfile } from '#studio/platform/desktopBridge.ts';
import type { HardwareDimensions } from './knobs.ts';

const SOFTWARE_RENDERERS = ['software', 'swiftshader', 'llvmpipe', 'basic render', 'gdi generic'];
const DEDICATED_RENDERERS = ['nvidia', 'geforce', 'rtx', 'gtx', 'quadro', 'radeon rx', 'radeon pro', 'apple m'];

const containsAny = (text: string, words: readonly string[]): boolean =>
  words.some((word) => text.toLowerCase().includes(word));

export function classifyGpu(
  gpuModel: string,
  tier: HardwareProfile['tier'],
  softwareRendering: boolean,
): HardwareDimensions['gpuClass'] {
  if (softwareRendering || containsAny(gpuModel, SOFTWARE_RENDERERS)) return 'software';
  return tier === 'dedicated' ? 'dedicated' : 'integrated';
}

const isKnownAmount = (amount: number): boolean => Number.isFinite(amount) && amount > 0;

export function classifyCpu(cores: number): HardwareDimensions['cpuClass'] {
  if (!isKnownAmount(cores)) return 'normal';
  if (cores >= 8) return 'strong';
  return cores >= 4 ? 'normal' : 'weak';
}

export function classifyRam(ramGb: number): HardwareDimensions['ramClass'] {
  if (!isKnownAmount(ramGb)) return 'normal';
  if (ramGb >= 16) return 'ample';
  return ramGb >= 8 ? 'normal' : 'tight';
}

type BrowserGpu = Pick<HardwareProfile, 'hasDedicatedGpu' | 'gpuModel' | 'softwareRendering'>;

export function probeBrowserGpu(): BrowserGpu {
  if (typeof document === 'undefined') return { hasDedicatedGpu: false, gpuModel: 'Unknown', softwareRendering: true };
  try {
    const gl = document.createElement('canvas').getContext('webgl');
    if (!gl) return { hasDedicatedGpu: false, gpuModel: 'Software WebGL', softwareRendering: true };
    const unmasked = gl.getExtension('WEBGL_debug_renderer_info');
    const renderer = String(gl.getParameter(unmasked?.UNMASKED_RENDERER_WEBGL ?? gl.RENDERER) ?? '');
    const vendor = String(gl.getParameter(unmasked?.UNMASKED_VENDOR_WEBGL ?? gl.VENDOR) ?? '');
    const softwareRendering = containsAny(renderer, SOFTWARE_RENDERERS);
    return {
      hasDedicatedGpu:
        !softwareRendering && (containsAny(renderer, DEDICATED_RENDERERS) || containsAny(vendor, ['nvidia'])),
      gpuModel: renderer || 'WebGL Graphics',
      softwareRendering,
    };
  } catch {
    return { hasDedicatedGpu: false, gpuModel: 'Standard Graphics', softwareRendering: false };
  }
}

const browserCores = (): number => globalThis.navigator?.hardwareConcurrency || 4;

/** Some browsers don't report the memory. */
function browserRamGb(): number {
  const { deviceMemory = 0 } = (globalThis.navigator ?? {}) as { deviceMemory?: number };
  return deviceMemory > 0 ? deviceMemory : 8;
}

let profile: Promise<HardwareProfile> | undefined;

/** Fetches the machine's profile once for the life of the page. */
function fetchHardwareProfile(): Promise<HardwareProfile> {
  return (profile ??= readHardwareProfile());
}

async function readHardwareProfile(): Promise<HardwareProfile> {
  const reported = await globalThis.vantoroDesktop?.getHardwareProfile().catch(() => null);
  if (reported) return reported;
  const gpu = probeBrowserGpu();
  return {
    ...gpu,
    vramMb: gpu.hasDedicatedGpu ? 4096 : 128,
    totalRamGb: browserRamGb(),
    cpuCores: browserCores(),
    tier: gpu.hasDedicatedGpu ? 'dedicated' : 'integrated',
  };
}

export async function detectHardwareDimensions(): Promise<HardwareDimensions> {
  const { gpuModel, tier, softwareRendering, vramMb, ...counts } = await fetchHardwareProfile();
  const cpuCores = counts.cpuCores || browserCores();
  const ramGb = counts.totalRamGb > 0 ? counts.totalRamGb : browserRamGb();
  return {
    gpuClass: classifyGpu(gpuModel, tier, softwareRendering),
    cpuClass: classifyCpu(cpuCores),
    ramClass: classifyRam(ramGb),
    gpuModel,
    vramMb,
    cpuCores,
    ramGb,
    source: globalThis.vantoroDesktop?.getHardwareProfile ? 'desktop' : 'browser',
  };
}
