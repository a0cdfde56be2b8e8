import { type Dispatch, type SetStateAction, useState } from 'react';

type Setters<T> = { [Field in keyof T]: Dispatch<SetStateAction<T[Field]>> };

/**
 * View state that belongs to the open work. It is back at its defaults in the very render that first shows another work, so
 * nothing of the last one is ever drawn with it.
 */
export function useWorkState<T extends object>(projectKey: string | null, createDefaults: () => T): [T, Setters<T>] {
  const [held, setHeld] = useState(() => ({ projectKey, fields: createDefaults() }));
  const [setters] = useState(() => {
    const setterOf = (name: keyof T) => (action: SetStateAction<T[typeof name]>) =>
      setHeld((latest) => {
        const value = latest.fields[name];
        const next =
          typeof action === 'function' ? (action as (previous: typeof value) => typeof value)(value) : action;
        return Object.is(next, value) ? latest : { ...latest, fields: { ...latest.fields, [name]: next } };
      });
    const names = Object.keys(held.fields) as (keyof T)[];
    return Object.fromEntries(names.map((name) => [name, setterOf(name)])) as Setters<T>;
  });
  if (held.projectKey === projectKey) return [held.fields, setters];

  const fields = createDefaults();
  setHeld({ projectKey, fields });
  return [fields, setters];
}
