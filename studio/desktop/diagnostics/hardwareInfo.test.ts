/*
 * Checks how HardwareInfo turns controllers, memory and the engine's compositing status into a
 * profile. A fake probe and a fake status source replace the real machine, and each of their
 * answers can be made to fail.
 */
import { expect, test } from 'vitest';
import { type GpuController, HardwareInfo, isDedicatedGpuController, type MachineProbe } from './hardwareInfo.ts';

/**
 * Listed first in the profile test, so that taking the first controller would give the wrong card.
 */
const intel = { vendor: 'Intel Corporation', model: 'UHD Graphics 770', vram: 256 };
const nvidia = { vendor: 'NVIDIA', model: 'GeForce RTX 3060', vram: 6144 };

/**
 * An Error in place of a value makes that one query reject. The query for cores always rejects,
 * which is why the profile shows the default of 8.
 */
function machine(controllers: GpuController[] | Error, compositing: string | Error = 'enabled', argv: string[] = []) {
  const answer = <T>(value: T | Error) => (value instanceof Error ? Promise.reject(value) : Promise.resolve(value));
  const probe: MachineProbe = {
    controllers: () => answer(controllers),
    // 33.6e9 / 2^30 is about 31.3, which rounds to the 31 expected below.
    memoryBytes: async () => 33.6e9,
    cores: () => answer<number>(new Error('unknown')),
  };
  const gpu = { gpuFeatures: async () => ({ gpu_compositing: await answer(compositing) }) };
  return new HardwareInfo(gpu, { probe, argv });
}

test('a dedicated controller is found wherever it stands in the list', () => {
  // For NVIDIA a vram of 0 means unknown and still counts as dedicated, while a known 512 is below
  // the limit of 1024.
  const cases: [GpuController, boolean][] = [
    [nvidia, true],
    [{ ...nvidia, vram: 0 }, true],
    [{ ...nvidia, vram: 512 }, false],
    [{ vendor: 'Advanced Micro Devices, Inc. [AMD/ATI]', model: 'Radeon RX 6600 XT', vram: 8192 }, true],
    [{ vendor: 'AMD', model: 'Radeon RX 550', vram: 512 }, false],
    [{ vendor: 'Intel Corporation', model: 'Iris Pro Graphics 580', vram: 1536 }, false],
    [{ vendor: 'Intel', model: 'Arc(TM) A770 Graphics', vram: 16384 }, true],
    [{ vendor: 'Intel', model: 'Arc(TM) A380 Graphics', vram: 6144 }, false],
    [{ vendor: 'Moore Threads', model: 'MTT S80', vram: 16384 }, true],
  ];
  // The fixed platform keeps the rule for macOS out, whatever machine runs the tests.
  for (const [controller, dedicated] of cases) expect(isDedicatedGpuController(controller, 'win32')).toBe(dedicated);
});

test('the profile names the active controller and fills gaps with defaults', async () => {
  expect(await machine([intel, nvidia]).getHardwareProfile()).toEqual({
    hasDedicatedGpu: true,
    gpuModel: 'GeForce RTX 3060',
    vramMb: 6144,
    totalRamGb: 31,
    cpuCores: 8,
    tier: 'dedicated',
    softwareRendering: false,
  });
  const none = { gpuModel: 'Integrated Graphics', vramMb: 128, tier: 'integrated' };
  // An empty list and a failed query end alike: no active controller, so the integrated defaults
  // apply.
  expect(await machine([]).getHardwareProfile()).toMatchObject(none);
  expect(await machine(new Error('no probe')).getHardwareProfile()).toMatchObject(none);
});

test('software drawing: a switch decides, then the engine’s word; silence counts as hardware', async () => {
  const ask = async (info: HardwareInfo) => [
    await info.detectSoftwareRendering(),
    await info.isGpuCompositingEnabled(),
  ];
  // Each pair is software drawing, then compositing. The switch settles only the first; the second
  // asks the engine alone.
  expect(await ask(machine([], 'enabled', ['--disable-gpu']))).toEqual([true, true]);
  // Only the exact word "enabled" means hardware drawing, but any status that starts with it means
  // compositing. So "enabled_readback" gives true for both.
  expect(await ask(machine([], 'enabled_readback'))).toEqual([true, true]);
  expect(await ask(machine([], 'disabled_software'))).toEqual([true, false]);
});
