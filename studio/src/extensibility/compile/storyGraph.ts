import type { PloqSnapshot } from '#schema';

/** An extension that jumps about the story may need scenes that no connection leads to. */
export function runtimeExtensionsNeedFullStoryGraph({ runtimeExtensions = [] }: PloqSnapshot): boolean {
  return runtimeExtensions.some(
    ({ enabled, capabilities, bindings }) =>
      enabled !== false && capabilities.includes('story.jump') && bindings.some((binding) => binding.enabled),
  );
}
