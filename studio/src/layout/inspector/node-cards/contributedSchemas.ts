import { evaluateWhen, nodeComponentRegistry, useRegistry } from '#studio/registries/index.ts';
import type { ComponentSchema } from '#studio/components/inspector/schema.ts';

/** The cards that extensions add to a node. */
export function useContributedSchemas(nodeKind: 'scene' | 'interaction', data: object): ComponentSchema[] {
  const context = { ...data, nodeKind };
  return useRegistry(nodeComponentRegistry)
    .getAll()
    .filter(
      ({ targetNodeKind = 'all', when }) => ['all', nodeKind].includes(targetNodeKind) && evaluateWhen(when, context),
    )
    .map(({ schema }) => schema);
}
