export * from './devices.ts';
export { fitScale, type ScaleMode, type Size } from './geometry.ts';
export { SimulatorRuler } from './SimulatorRuler.tsx';
export { UniversalDeviceSimulator, type UniversalDeviceSimulatorProps } from './UniversalDeviceSimulator.tsx';
