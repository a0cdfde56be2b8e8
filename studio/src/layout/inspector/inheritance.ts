import { deepClone, getValueByPath } from '#studio/components/inspector/paths.ts';
import type { InspectorContext, PropertyInheritanceConfig } from '#studio/components/inspector/schema.ts';

type InspectorRecord = Record<string, unknown>;

const hasOwnValue = (value: unknown) => value !== undefined && value !== null && value !== '';

/** How a section's values follow a parent configuration until the author takes a copy of them. */
export const CascadingPropertyPipe = {
  /** Only a stored `false` ends the inheritance: records without the field inherit. */
  isInherited(record: InspectorRecord | null | undefined, inheritKey: string): boolean {
    return !record || !inheritKey || record[inheritKey] !== false;
  },

  resolveEffectiveValue(
    record: InspectorRecord,
    config: PropertyInheritanceConfig,
    context: InspectorContext,
  ): InspectorRecord | undefined {
    return CascadingPropertyPipe.isInherited(record, config.inheritKey) ? config.getParentValue(context) : record;
  },

  makeOverridePatch(config: PropertyInheritanceConfig, context: InspectorContext): InspectorRecord {
    const parent = config.getParentValue(context);
    const own = config.onOverride ? config.onOverride(parent, context) : deepClone(parent);
    return { [config.inheritKey]: false, ...own };
  },

  makeRestorePatch(config: PropertyInheritanceConfig, context: InspectorContext): InspectorRecord {
    return { [config.inheritKey]: true, ...config.onRestore?.(context) };
  },

  /** Returns a context that gives the parent's values while a section inherits, unless the record has its own. */
  createInheritanceAwareContext(
    context: InspectorContext,
    config: PropertyInheritanceConfig,
    inherited: boolean,
  ): InspectorContext {
    if (!inherited) return context;
    const parent = config.getParentValue(context);
    return {
      ...context,
      getValue: (path) => {
        const own = context.getValue(path);
        return hasOwnValue(own) ? own : getValueByPath(parent, path);
      },
    };
  },
};
