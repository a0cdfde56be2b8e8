export * from './devices.ts';
export { type ScaleMode, type Size } from './geometry.ts';
export { UniversalDeviceSimulator } from './UniversalDeviceSimulator.tsx';
