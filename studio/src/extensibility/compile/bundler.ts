/** Runs the bundler. It is WebAssembly without access to the disk, so it gets an extension's files through a reader. */
import { build, type BuildFailure, type BuildOptions, initialize, type Loader, type Message } from 'esbuild-wasm';
import { errorText } from '#studio/platform/errorText.ts';

/** The text of a file by its path in the extension's folder; null when there is none. */
export type SourceReader = (path: string) => Promise<string | null>;

export interface Module {
  contents: string;
  loader: Loader;
}

/** Finds and loads the modules of one build. An error thrown here fails the build with its message. */
export interface ModuleSource {
  name: string;
  namespace: string;
  /** Gives an imported module's path, or null to leave the import in the code. The entry has no importer. */
  resolve: (specifier: string, importer: string | undefined) => string | null | Promise<string | null>;
  load: (path: string) => Module | Promise<Module>;
}

let startUp: Promise<void> | undefined;

/** Starts the bundler once per page; a failed start isn't tried again. Under Node the bundler starts by itself. */
function ensureExtensionCompilerInitialized(): Promise<void> {
  if (typeof document === 'undefined') return Promise.resolve();
  startUp ??= import('esbuild-wasm/esbuild.wasm?url').then(({ default: address }) =>
    initialize({ wasmURL: new URL(address, import.meta.url).href }),
  );
  return startUp;
}

/** Marks errors thrown by `load`, whose messages are shown as they are. */
const IS_LOCATED = 'located';

/** Joins an entry and its modules into one text. `inputs` are the paths of the modules. */
export async function bundle(
  entry: string,
  { name, namespace, resolve, load }: ModuleSource,
  options: BuildOptions,
): Promise<{ text: string; inputs: string[] }> {
  await ensureExtensionCompilerInitialized();
  const plainPath = (path: string) => path.replace(`${namespace}:`, '');
  const { outputFiles, metafile } = await build({
    ...options,
    entryPoints: [entry],
    bundle: true,
    write: false,
    metafile: true,
    logLevel: 'silent',
    plugins: [
      {
        name,
        setup(plugin) {
          plugin.onResolve({ filter: /.*/ }, async ({ path, importer, kind }) => {
            try {
              const found = await (kind === 'entry-point' ? resolve(entry, undefined) : resolve(path, importer));
              return found === null ? { path, external: true } : { path: found, namespace };
            } catch (error) {
              return { errors: [{ text: errorText(error) }] };
            }
          });
          plugin.onLoad({ filter: /.*/, namespace }, async ({ path }) => {
            try {
              return await load(path);
            } catch (error) {
              return { errors: [{ text: errorText(error), detail: IS_LOCATED }] };
            }
          });
        },
      },
    ],
  }).catch((error: Partial<BuildFailure>) => {
    if (!error.errors?.length) throw error;
    throw new Error(error.errors.map((message) => describe(message, plainPath)).join('\n'), { cause: error });
  });
  return { text: outputFiles[0]!.text, inputs: Object.keys(metafile.inputs).map(plainPath) };
}

function describe({ text, location, detail }: Message, plainPath: (path: string) => string): string {
  if (!location || detail === IS_LOCATED) return text;
  const file = plainPath(location.file);
  // No line for a component: it would be a line of the compiled code, which the author never sees.
  return file.endsWith('.vue') ? `${text}（${file}）` : `${text}（${file} 第 ${location.line} 行）`;
}

/** Matches a reader's error for a path that isn't a plain file. */
const NO_FILE_RE = /\bE(?:ISDIR|NOTDIR)\b|扩展源码只允许普通文件/;

/** Caches a reader's texts. For a folder it gives null, so that `findModule` goes on to the next suffix. */
export function readingOnce(read: SourceReader): SourceReader {
  const texts = new Map<string, Promise<string | null>>();
  const readFile = (path: string) =>
    read(path).catch((error: unknown) => {
      if (NO_FILE_RE.test(String(error))) return null;
      throw error;
    });
  return (path) => {
    if (!texts.has(path)) texts.set(path, readFile(path));
    return texts.get(path)!;
  };
}

/** Tries the path with each suffix in turn, and gives the first file that exists. */
export async function findModule(
  path: string,
  candidates: readonly string[],
  read: SourceReader,
): Promise<{ path: string; contents: string } | null> {
  for (const suffix of candidates) {
    const contents = await read(path + suffix);
    if (contents !== null) return { path: path + suffix, contents };
  }
  return null;
}
