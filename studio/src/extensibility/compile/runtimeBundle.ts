/**
 * Compiles a runtime extension into the artifact that a work stores and players run. The same sources must always give
 * the same artifact, since the save compiles them again to check that they haven't changed.
 */
import { GAME_ASSET_PREFIX } from '#schema';
import { isProjectAssetFile } from '#studio/state/files/assetFiles.ts';
import { normalizeRuntimePath, readRuntimeManifest } from '#studio/state/files/runtimeManifest.ts';
import { assertNoFrameworkCopy, sizeWarnings } from './bundleGuards.ts';
import { bundle, findModule, type Module, type ModuleSource, readingOnce, type SourceReader } from './bundler.ts';
import { compileUnlessKept } from './compileCache.ts';
import { compileRuntimeSfc } from './components.ts';
import { sortedEntries } from './dependencyLock.ts';
import { dirname, isDependencyPath, isRelativeImport, SUFFIXES, suffixes } from './modulePaths.ts';
import { resolveRuntimeDependencies } from './packages.ts';
import { extractStaticSchemas, type StaticSchemas } from './schemaDeclarations.ts';

/** "release" is minified; "dev" carries its sources for the browser's debugger. */
export type CompileProfile = 'dev' | 'release';

/**
 * The result of one compile, including the settings and result variables that the entry declares.
 */
export interface RuntimeArtifact extends StaticSchemas {
  /** The body of a function that takes `Vue` and returns the extension. */
  code: string;
  css: string;
  /**
   * Problems that don't stop the compile, such as an asset that the manifest doesn't list.
   */
  warnings: string[];
  profile: CompileProfile;
  /**
   * A package that is imported without being declared gets a range from its version: "1.2.3"
   * becomes "^1.2.3".
   */
  dependencies: Record<string, string>;
  dependencyLock: string;
}

/** Stands for the compiler's version in the cache: a built file's address changes with its content and its imports. */
const COMPILER = import.meta.env.PROD ? import.meta.url : undefined;

export async function compileRuntimeExtension(
  entryPath: string,
  sourceReader: SourceReader,
  { profile = 'dev', dependencyReader }: { profile?: CompileProfile; dependencyReader?: SourceReader } = {},
): Promise<RuntimeArtifact> {
  const entry = normalizeRuntimePath(entryPath);
  // `dependencyReader` serves only paths below `node_modules/` and `vendor/`. Without it,
  // `sourceReader` serves these too.
  const read = readingOnce((path) => ((isDependencyPath(path) && dependencyReader) || sourceReader)(path));
  // Without an address for the compiler, a cached artifact couldn't be told from one that an older
  // compiler made, so nothing is cached.
  if (!COMPILER) return compile(entry, profile, read);
  const identity = [COMPILER, entry, profile, await read('manifest.json')];
  return compileUnlessKept(identity, read, (noted) => compile(entry, profile, noted));
}

async function compile(entry: string, profile: CompileProfile, read: SourceReader): Promise<RuntimeArtifact> {
  const manifest = await read('manifest.json');
  const { assets = {}, dependencies: declared = {} } =
    manifest === null ? {} : readRuntimeManifest(JSON.parse(manifest)).runtime;
  const packages = resolveRuntimeDependencies({ declared, read });
  const modules = new ExtensionModules(entry, read, assets, packages);

  const isRelease = profile === 'release';
  // Bundling fills `modules` and `packages` as imports are met. Their styles, warnings, versions
  // and entry text are complete only after this await, so they must not be read earlier.
  const output = await bundle(entry, modules, {
    format: 'cjs',
    platform: 'browser',
    target: 'es2022',
    minify: isRelease,
    sourcemap: isRelease ? false : 'inline',
  });
  assertNoFrameworkCopy(output);
  const code = asFunctionBody(output.text, isRelease);
  // Modules load asynchronously, so components can arrive in any order. Sorting by path keeps the
  // styles the same for the same sources.
  const styles = sortedEntries(modules.styles).map(([, css]) => css);
  return {
    code,
    css: styles.join('\n'),
    warnings: [...modules.warnings, ...sizeWarnings(code, isRelease)],
    profile,
    dependencies: packages.dependencies,
    dependencyLock: packages.lockHash,
    ...extractStaticSchemas(modules.entryText),
  };
}

/** Finds and loads the modules of one compile, and collects their styles and warnings. */
class ExtensionModules implements ModuleSource {
  readonly name = 'runtime-extension';
  readonly namespace = 'ext';
  /** The styles of each component, by its path. */
  readonly styles: Record<string, string> = {};
  readonly warnings: string[] = [];
  /**
   * Set when the entry is resolved, before its modules are loaded. `load` uses it for the identity
   * of components, and `compile` reads the declarations from it.
   */
  entryText = '';

  constructor(
    private readonly entry: string,
    private readonly read: SourceReader,
    private readonly assets: Readonly<Record<string, string>>,
    private readonly packages: ReturnType<typeof resolveRuntimeDependencies>,
  ) {}

  resolve = async (specifier: string, importer: string | undefined): Promise<string | null> => {
    if (importer === undefined) {
      const { path, contents } = await this.#findSource(specifier);
      this.entryText = contents;
      return path;
    }
    // Null leaves the import in the output, where the `require` of the wrapper answers it with the
    // player's `Vue`. This comes before the package lookup, so a copy in the extension's folder
    // isn't used for this import.
    if (specifier === 'vue') return null;
    if (!isRelativeImport(specifier)) return this.#findPackage(specifier);
    const path = besideFile(importer, specifier);
    // An asset's path is returned without looking for a file, since `load` only turns it into an
    // address.
    return isProjectAssetFile(path) ? path : (await this.#findSource(path)).path;
  };

  load = async (path: string): Promise<Module> => {
    if (isProjectAssetFile(path)) {
      const url = this.#assetUrl(path);
      if (!url) this.warnings.push(`素材引用缺失：${path} 未登记进 manifest.assets；已按空引用放行（不阻断扩展装载）`);
      return { contents: `export default ${JSON.stringify(url ?? '')};`, loader: 'js' };
    }
    // `resolve` returns only source paths that were found, so the text isn't null.
    const contents = (await this.read(path))!;
    if (!path.endsWith('.vue')) return { contents, loader: path.endsWith('.ts') ? 'ts' : 'js' };
    // The entry's path and text keep components with the same path in different extensions apart.
    // The separator stops the parts from running together, as "a" + "bc" and "ab" + "c" would.
    const identity = [this.entry, this.entryText, path].join('\0');
    const resolveAssetUrl = (url: string) => this.#assetUrl(besideFile(path, url));
    const { code, css, warnings } = compileRuntimeSfc(contents, path, identity, { resolveAssetUrl });
    this.styles[path] = css;
    this.warnings.push(...warnings);
    return { contents: code, loader: 'ts' };
  };

  async #findSource(path: string) {
    const isOfPackage = isDependencyPath(path);
    // For "views/a" this tries "views/a", then "views/a.ts", "views/a.js" and "views/a.vue".
    // Package files may also be found as ".mjs" or ".cjs".
    const found = await findModule(path, isOfPackage ? [...SUFFIXES, '.vue'] : suffixes, this.read);
    if (!found) throw new Error(`找不到运行扩展源码：${path}`);
    // The empty suffix also finds files whose extension is written out, such as "./data.json", so
    // the type is checked after the search.
    const isSupported = /\.(?:ts|m?js|vue)$/.test(found.path) || (isOfPackage && found.path.endsWith('.cjs'));
    if (!isSupported) throw new Error(`不支持运行扩展文件类型：${found.path}`);
    return found;
  }

  async #findPackage(specifier: string): Promise<string> {
    const found = await this.packages.resolve(specifier);
    if (found) return found.path;
    const advice = '其它包须放进扩展目录的 node_modules/ 或 vendor/，并在 manifest 的 dependencies 里声明';
    throw new Error(`不支持的外部模块：${specifier}。${advice}；vue 由宿主共享，不会从 npm 拉取任何包`);
  }

  #assetUrl(path: string): string | undefined {
    // `hasOwn` keeps a path such as "constructor" from finding an inherited property.
    return Object.hasOwn(this.assets, path) ? GAME_ASSET_PREFIX + this.assets[path] : undefined;
  }
}

/**
 * For a file at the top `dirname` is empty and gets filtered out, so the joined path doesn't begin
 * with a slash.
 */
const besideFile = (file: string, relativePath: string): string =>
  normalizeRuntimePath([dirname(file), relativePath].filter(Boolean).join('/'));

const SOURCE_MAP_MARK = '\n//# sourceMappingURL=';

/**
 * Wraps the bundle as the body of a function that takes `Vue`. The source map comment is cut off
 * and put back at the very end, after the closing code. The line break after the body keeps a
 * final line comment from swallowing the closing bracket.
 */
function asFunctionBody(output: string, isRelease: boolean): string {
  const mapStart = isRelease ? -1 : output.lastIndexOf(SOURCE_MAP_MARK);
  const [body, mapTail] = mapStart === -1 ? [output, ''] : [output.slice(0, mapStart), output.slice(mapStart)];
  // These are joined into one line in front of the body, so its lines keep the numbers that the
  // source map refers to.
  const opening = [
    '"use strict";',
    'const module = { exports: {} }; const exports = module.exports;',
    'const require = (id) => { if (id === "vue") return Vue; throw new Error("Unsupported module: " + id); };',
  ];
  // Runs in the player, after the body has filled `module.exports`. An entry whose default export
  // lacks a text `id`, an `activate` function or a `views` array throws there, not during the
  // compile.
  const closing = [
    'const __extension = module.exports.default;',
    'if (!__extension || typeof __extension.id !== "string" || typeof __extension.activate !== "function" || !Array.isArray(__extension.views))',
    'throw new Error("Runtime entry must default-export a RuntimeVueExtension");',
    'return __extension;',
  ];
  // The code gets a scope of its own. Else a variable that the author calls `Vue` would hide the player's.
  return `${opening.join(' ')} (() => { ${body}\n})();\n${closing.join('\n')}${mapTail}`;
}
