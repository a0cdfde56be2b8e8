/*
 * Selects from the registry the schemas whose target kind and condition both fit the node.
 */
import type { ComponentSchema } from '#studio/components/inspector/schema.ts';
import { nodeComponentRegistry } from '#studio/registries/registries.ts';
import { useRegistry } from '#studio/registries/Registry.ts';
import { evaluateWhen } from '#studio/registries/when.ts';

/** The cards that extensions add to a node. */
export function useContributedSchemas(nodeKind: 'scene' | 'interaction', data: object): ComponentSchema[] {
  // nodeKind comes last, so it wins over a field of that name in the data when conditions are
  // evaluated.
  const context = { ...data, nodeKind };
  return useRegistry(nodeComponentRegistry)
    .getAll()
    .filter(
      ({ targetNodeKind = 'all', when }) => ['all', nodeKind].includes(targetNodeKind) && evaluateWhen(when, context),
    )
    .map(({ schema }) => schema);
}
