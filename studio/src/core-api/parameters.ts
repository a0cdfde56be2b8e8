/** Helpers for the parameters and results of many operations. */
import { z } from 'zod';
import { walkAssetIdFields } from '#studio/state/export/assetReferences.ts';
import { assertMediaReference } from '#studio/state/files/projectPaths.ts';

type PatchShape<Shape extends z.ZodRawShape> = {
  [Name in keyof Shape]: z.ZodOptional<z.ZodType<z.output<Shape[Name]>>>;
};

/** Makes each field optional, without a default. `.partial()` keeps defaults, so a patch would reset other fields. */
export function patchOf<Shape extends z.ZodRawShape>({ shape }: z.ZodObject<Shape>): z.ZodObject<PatchShape<Shape>> {
  const fields = Object.entries(shape).map(([name, field]) => {
    const hasDefault = field instanceof z.ZodDefault || field instanceof z.ZodPrefault;
    return [name, z.optional(hasDefault ? field.unwrap() : field)];
  });
  return z.object(Object.fromEntries(fields) as PatchShape<Shape>);
}

/** The parameter for reading long lists in parts. */
export const startItem = z.number().min(0).default(0).describe('从第几项列起（从 0 起），用于分批读取过长的列表');

/** Checks and normalises every media path in a record. */
export const withCheckedMedia = <Value>(value: Value): Value => walkAssetIdFields(value, assertMediaReference);

/** Gives the wanted id; if it is taken, the first free one with a number at its end. */
export function freeId(wanted: string, taken: readonly { id?: string | undefined }[]): string {
  const ids = new Set(taken.map(({ id }) => id));
  let id = wanted;
  for (let count = 1; ids.has(id); count++) id = `${wanted}_${count}`;
  return id;
}

export const timeId = (prefix: string): string => `${prefix}_${Date.now().toString(36)}`;

/** Gives the `warnings` field of a result, or no field when there are none. */
export const warningsOf = (warnings: string[]): { warnings?: string[] } => (warnings.length > 0 ? { warnings } : {});
