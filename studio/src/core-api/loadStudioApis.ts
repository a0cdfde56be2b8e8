/** The way to the tool operations. They load on first use, so nothing here may import them directly. */
import type { StudioApiRegistryImpl } from './registry.ts';

let loading: Promise<StudioApiRegistryImpl> | undefined;

/** The registry with every built-in operation in it. */
export function loadStudioApis(): Promise<StudioApiRegistryImpl> {
  loading ??= import('./catalogue.ts').then(({ registerAllCoreApis }) => registerAllCoreApis());
  return loading;
}
