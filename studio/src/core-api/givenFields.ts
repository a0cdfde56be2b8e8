/** What an update was given, in the order in which its result names the changed fields. */
export function givenFields<Fields extends object>(
  fields: Fields | undefined,
): { [Name in keyof Fields]?: Exclude<Fields[Name], undefined> } {
  const given = Object.entries(fields ?? {}).filter(([, value]) => value !== undefined);
  return Object.fromEntries(given) as ReturnType<typeof givenFields<Fields>>;
}
