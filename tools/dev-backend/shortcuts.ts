import { type DevUser, refused, type Routes, succeed } from './routes.ts';

/** The account's key chords and those of the site; each backend has its own. */
export function shortcutRoutes(user: DevUser): Routes {
  const layer = (path: string, mayWrite: () => boolean): Routes => {
    let bindings: object = {};
    return {
      [`GET ${path}`]: () => succeed({ bindings }),
      [`PUT ${path}`]: ({ json }) => {
        if (!mayWrite()) return { ...refused('需要管理员权限'), status: 403 };
        ({ bindings } = json as { bindings: object });
        return succeed();
      },
    };
  };
  return { ...layer('/api/shortcuts', () => true), ...layer('/api/site-shortcuts', () => user.isAdmin) };
}
