import type { HardwareProfile } from '../bridge/records.ts';

export interface GpuController {
  vendor: string;
  model: string;
  bus?: string;
  /** Megabytes; absent or 0 when the system does not tell. */
  vram?: number | null;
}

/** The part of the desktop runtime that knows how the pages are drawn. */
export interface GpuStatusSource {
  gpuFeatures(): Promise<Record<string, string>>;
}

export interface MachineProbe {
  controllers(): Promise<GpuController[]>;
  memoryBytes(): Promise<number>;
  cores(): Promise<number>;
}

/** Loads the library on first use, since it would delay the window at start-up. */
const probeLibrary = async () => (await import('systeminformation')).default;
const systemProbe: MachineProbe = {
  controllers: async () => (await (await probeLibrary()).graphics()).controllers,
  memoryBytes: async () => (await (await probeLibrary()).mem()).total,
  cores: async () => (await (await probeLibrary()).cpu()).cores,
};

const BYTES_PER_GB = 2 ** 30;
const DISABLING_SWITCHES = ['--disable-gpu', '--disable-gpu-compositing'];

export class HardwareInfo {
  #cached: HardwareProfile | null = null;
  readonly #gpu: GpuStatusSource;
  readonly #probe: MachineProbe;
  readonly #argv: readonly string[];

  constructor(gpu: GpuStatusSource, { probe = systemProbe, argv = process.argv } = {}) {
    this.#gpu = gpu;
    this.#probe = probe;
    this.#argv = argv;
  }

  /** The profile if it was measured already, for callers that cannot wait. */
  getCachedHardwareProfileSync(): HardwareProfile | null {
    return this.#cached;
  }

  async getHardwareProfile(): Promise<HardwareProfile> {
    this.#cached ??= await this.#measure();
    return this.#cached;
  }

  async #measure(): Promise<HardwareProfile> {
    const softwareRendering = await this.detectSoftwareRendering();
    try {
      const [controllers, bytes, cores] = await Promise.all([
        orAbsent(this.#probe.controllers()),
        orAbsent(this.#probe.memoryBytes()),
        orAbsent(this.#probe.cores()),
      ]);
      const dedicated = controllers?.find((one) => isDedicatedGpuController(one));
      const active = dedicated ?? controllers?.[0];
      return {
        hasDedicatedGpu: Boolean(dedicated),
        gpuModel: active?.model || (dedicated ? 'Dedicated Graphics' : 'Integrated Graphics'),
        vramMb: active?.vram || (dedicated ? 4096 : 128),
        totalRamGb: bytes ? Math.round(bytes / BYTES_PER_GB) : 16,
        cpuCores: cores || 8,
        tier: dedicated ? 'dedicated' : 'integrated',
        softwareRendering,
      };
    } catch (error) {
      console.warn('[hardwareInfo] 获取硬件信息异常，安全降级为集成显卡档案:', error);
      return {
        hasDedicatedGpu: false,
        gpuModel: 'Standard Graphics',
        vramMb: 128,
        totalRamGb: 8,
        cpuCores: 4,
        tier: 'integrated',
        softwareRendering,
      };
    }
  }

  /** Whether the browser draws without the graphics card. Any known compositing status but "enabled" means that. */
  async detectSoftwareRendering(): Promise<boolean> {
    if (process.env.VANTORO_DISABLE_GPU === '1' || DISABLING_SWITCHES.some((one) => this.#argv.includes(one))) {
      return true;
    }
    try {
      const status = await this.#compositingStatus();
      return status !== '' && status !== 'enabled';
    } catch (error) {
      console.warn('[hardwareInfo] GPU 合成状态探测失败，按硬件渲染保守处理:', error);
      return false;
    }
  }

  async isGpuCompositingEnabled(): Promise<boolean> {
    try {
      return (await this.#compositingStatus()).startsWith('enabled');
    } catch {
      // Without an answer, the browser is taken to draw with the graphics card.
      return true;
    }
  }

  async #compositingStatus(): Promise<string> {
    return ((await this.#gpu.gpuFeatures()).gpu_compositing ?? '').toLowerCase();
  }
}

/** Whether a card is a dedicated one. The first rule that fits its maker or name decides. */
export function isDedicatedGpuController(controller: GpuController, platform = process.platform): boolean {
  const vendor = (controller.vendor ?? '').toLowerCase();
  const model = (controller.model ?? '').toLowerCase();
  const vram = controller.vram ?? 0;
  const modelHas = (...names: string[]) => names.some((name) => model.includes(name));

  if (platform === 'darwin' && modelHas('apple', 'm1', 'm2', 'm3', 'm4')) return true;
  if (vendor.includes('nvidia') || modelHas('nvidia', 'geforce', 'quadro', 'rtx ', 'gtx ')) {
    return vram >= 1024 || vram === 0;
  }
  // "ati" also stands inside "corporation", so it counts as a word only.
  const isAmd = vendor.includes('amd') || /\bati\b/.test(vendor) || modelHas('radeon');
  if (isAmd && modelHas('rx ', 'pro ', 'firepro')) return vram >= 1024;
  if (vendor.includes('intel') || modelHas('intel', 'arc(tm) 1', 'arc(tm) 3')) {
    return modelHas('a750', 'a770', 'a580', 'b580') && vram >= 4096;
  }
  return vram >= 2048;
}

function orAbsent<T>(query: Promise<T>): Promise<T | undefined> {
  return query.catch(() => undefined);
}
