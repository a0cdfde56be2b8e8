import { isPlainObject } from '#schema';

/** Leaves out undefined fields, so that an update changes only the given ones. */
export function givenFields<Fields extends object>(
  fields: Fields | undefined,
): { [Name in keyof Fields]?: Exclude<Fields[Name], undefined> } {
  const given = Object.entries(fields ?? {}).filter(([, value]) => value !== undefined);
  return Object.fromEntries(given) as ReturnType<typeof givenFields<Fields>>;
}

/** Lists the fields that were given but not accepted, such as "entity.visual.colour". */
export function ignoredFields(given: unknown, taken: unknown): string[] {
  if (Array.isArray(given) && Array.isArray(taken)) {
    return given.flatMap((item, index) => ignoredFields(item, taken[index]).map((path) => `${index}.${path}`));
  }
  if (!isPlainObject(given) || !isPlainObject(taken)) return [];
  return Object.entries(given).flatMap(([name, value]) =>
    name in taken ? ignoredFields(value, taken[name]).map((path) => `${name}.${path}`) : [name],
  );
}

/** Lists the settings that weren't stored, since the extension doesn't declare them. */
export function ignoredSettings(given: object, stored: object): { ignoredParameters?: string[] } {
  const ignoredParameters = ignoredFields(given, stored);
  return ignoredParameters.length > 0 ? { ignoredParameters } : {};
}
