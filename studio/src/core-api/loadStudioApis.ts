/** Loads the tool operations on first use. This file must not import them directly, or they would load at the start. */
import type { StudioApiRegistryImpl } from './registry.ts';

let loading: Promise<StudioApiRegistryImpl> | undefined;

export function loadStudioApis(): Promise<StudioApiRegistryImpl> {
  loading ??= import('./catalogue.ts').then(({ registerAllCoreApis }) => registerAllCoreApis());
  return loading;
}
