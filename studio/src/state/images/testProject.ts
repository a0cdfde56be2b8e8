/** For tests: a project folder in memory behind the desktop bridge, and a backend with set answers. */
import { vi } from 'vitest';
import { blobToBase64, decodeBase64ToBytes } from '#studio/platform/base64.ts';
import type { TaskEvent } from '#studio/platform/desktopBridge.ts';

/** A record is sent as JSON, a number as a status without a body. */
type Answer = object | number;
/**
 * Addresses that begin with this are looked up in `files`. What follows it is the percent-encoded
 * absolute path.
 */
const LOCAL = 'vantoro-local://local';

/**
 * Replaces the globals `vantoroDesktop` and `fetch`, both of which work on the same `files` map,
 * so a picture written through the bridge can be fetched by its address straight away. Fill
 * `answers` before the code under test sends a request.
 */
export function stubProject() {
  /** By absolute path. */
  const files = new Map<string, Blob>();
  /** By the end of an address. */
  const answers: Record<string, Answer | ((sent: Record<string, unknown>) => Answer)> = {};
  const listeners = new Set<(event: TaskEvent) => void>();
  // The slash keeps `/w2/a.png` out of the folder `/w`. The result is a new array, so `deletePath`
  // can delete from the map while it walks the list.
  const below = (folder: string) => [...files].filter(([path]) => path.startsWith(`${folder}/`));

  const project = {
    readTextFileIfExists: async (path: string) => files.get(path)?.text() ?? null,
    // Bytes cross the bridge as base64 text, so reading encodes here and writing decodes again.
    readBinaryFileIfExists: async (path: string) => (files.has(path) ? blobToBase64(files.get(path)!) : null),
    readDirTreeIfExists: async (folder: string) => ({
      isDir: true,
      children: below(folder).map(([path, { size }]) => ({ name: path.slice(folder.length + 1), size })),
    }),
    writeTextFile: async (path: string, text: string) => void files.set(path, new Blob([text])),
    writeBinaryFile: vi.fn(
      async (path: string, text: string) => void files.set(path, new Blob([decodeBase64ToBytes(text)])),
    ),
    deletePath: async (path: string) =>
      [path, ...below(path).map(([file]) => file)].forEach((file) => files.delete(file)),
  };
  const onTaskEvent = (listener: (event: TaskEvent) => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
  vi.stubGlobal('vantoroDesktop', { project, onTaskEvent });

  // Kept before the stub takes its place; otherwise `blob:` and `data:` addresses would make the
  // stub call itself forever.
  const pageFetch = fetch;
  vi.stubGlobal('fetch', async (url: string, init?: { body?: string }) => {
    if (/^(?:blob|data):/.test(url)) return pageFetch(url);
    const [address = ''] = url.split('?_cb=');
    const known = address.startsWith(LOCAL)
      ? files.get(decodeURIComponent(address.slice(LOCAL.length)))
      : Object.entries(answers).find(([end]) => address.endsWith(end))?.[1];
    // A function gets the parsed request body, or an empty record if there was none. An address
    // that matches nothing is answered with 404.
    const answer: Answer = (typeof known === 'function' ? known(JSON.parse(init?.body ?? '{}')) : known) ?? 404;
    if (typeof answer === 'number') return new Response('', { status: answer });
    // A Blob is an object too, so without this test a stored file would be sent as JSON.
    return answer instanceof Blob ? new Response(answer) : Response.json(answer);
  });

  return {
    files,
    answers,
    project,
    listeners,
    namesIn: (folder: string) =>
      below(folder)
        .map(([path]) => path.slice(folder.length + 1))
        .sort(),
    push: (event: TaskEvent) => listeners.forEach((listener) => listener(event)),
  };
}
