/** Compiles a single-file component into a module and scoped styles. */
import {
  compileScript,
  compileStyle,
  compileTemplate,
  parse,
  parseCache,
  type SFCDescriptor,
  type SFCTemplateBlock,
  type SFCTemplateCompileOptions,
} from '@vue/compiler-sfc';
import { errorText } from '#studio/platform/errorText.ts';
import { scopeId } from './modulePaths.ts';

/** Gives the address that one of the extension's files has in the work's asset pool. */
type AssetUrlResolver = (url: string) => string | undefined;

type CompilerError = string | { message: string; loc?: { start?: { line: number } } };

const MAX_PARSED_FILES = 100;

export function compileRuntimeSfc(
  source: string,
  filename: string,
  identity: string,
  { resolveAssetUrl }: { resolveAssetUrl: AssetUrlResolver },
): { code: string; css: string; warnings: string[] } {
  // Empties the parser's cache, which would grow with every version that is saved.
  if (parseCache.size > MAX_PARSED_FILES) parseCache.clear();
  const { descriptor, errors } = parse(source, { filename, sourceMap: false });
  assertNoErrors(filename, errors);
  const refusal = findRefusal(descriptor);
  if (refusal) throw new Error(`${filename}: ${refusal}`);

  const id = scopeId(identity);
  const code = compileCode(descriptor, id);
  const { styles } = descriptor;
  return {
    code,
    css: styles.map((style) => `${compileStyleBlock(style, filename, id, resolveAssetUrl)}\n`).join(''),
    warnings: styles.flatMap(({ scoped, content }) => (scoped ? [] : lintUnscopedSelectors(content, filename))),
  };
}

/** Throws the errors as one. `firstLine` is the line of the file at which the compiled block begins. */
function assertNoErrors(filename: string, errors: readonly CompilerError[], firstLine = 1): void {
  if (errors.length === 0) return;
  const texts = errors.map((error) => {
    if (typeof error === 'string') return error;
    const line = error.loc?.start?.line;
    return line === undefined ? error.message : `${error.message}（第 ${firstLine + line - 1} 行）`;
  });
  throw new Error(`${filename}: ${texts.join('\n')}`);
}

function findRefusal({ customBlocks, script, scriptSetup, template, styles }: SFCDescriptor): string | undefined {
  if (customBlocks.length > 0) return '不支持 SFC 自定义块';
  if ([script, scriptSetup, template, ...styles].some((block) => block?.src))
    return '不支持 SFC src，请使用相对 import';
  const language = [script?.lang, scriptSetup?.lang].find((lang) => lang && lang !== 'ts' && lang !== 'js');
  if (language) return `不支持脚本语言 ${language}`;
  if (template?.lang && template.lang !== 'html') return '不支持模板预处理器';
  if (styles.some(({ lang }) => lang && lang !== 'css')) return '不支持样式预处理器';
  return undefined;
}

/** Caches compiled code, since a save compiles unchanged components again. The parser caches the descriptors. */
const compiledCode = new WeakMap<SFCDescriptor, { id: string; code: string }>();

function compileCode(descriptor: SFCDescriptor, id: string): string {
  const known = compiledCode.get(descriptor);
  if (known?.id === id) return known.code;
  const script = compileScripts(descriptor, id);
  const code = [
    script?.content ?? 'const __component = {};',
    ...(descriptor.template ? [compileRender(descriptor, id, script), '__component.render = __render;'] : []),
    `__component.__scopeId = ${JSON.stringify(id)};`,
    'export default __component;',
  ].join('\n');
  compiledCode.set(descriptor, { id, code });
  return code;
}

function compileScripts(descriptor: SFCDescriptor, id: string) {
  if (!descriptor.script && !descriptor.scriptSetup) return undefined;
  try {
    return compileScript(descriptor, { id, genDefaultAs: '__component', sourceMap: false });
  } catch (error) {
    const message = errorText(error);
    // Only the first line is tested: the others quote the author's source, which may contain any word.
    if (!/No fs option|resolve.*type|Failed to resolve import|无法解析/i.test(message.split('\n')[0]!)) throw error;
    const example = "defineProps({ sdk: { type: Object as PropType<RuntimeVueViewProps['sdk']>, required: true } })";
    const advice = `请用运行时写法声明 props，例如 ${example}，不要用 defineProps<导入的类型>()`;
    throw new Error(`${descriptor.filename}: ${advice}：受信编译器不做编译期类型解析。原始错误：${message}`, {
      cause: error,
    });
  }
}

/** By element, the attributes that contain a file's address. */
const ASSET_ATTRIBUTES: Record<string, string[]> = {
  img: ['src'],
  video: ['src', 'poster'],
  audio: ['src'],
  source: ['src'],
  image: ['href', 'xlink:href'],
  use: ['href', 'xlink:href'],
};

function compileRender(descriptor: SFCDescriptor, id: string, script: ReturnType<typeof compileScripts>): string {
  const { filename, slotted } = descriptor;
  const { content, loc } = descriptor.template!;
  const { code, errors } = compileTemplate({
    source: content,
    filename,
    id,
    scoped: true,
    slotted,
    transformAssetUrls: { tags: ASSET_ATTRIBUTES },
    compilerOptions: {
      bindingMetadata: script?.bindings,
      expressionPlugins: script?.lang === 'ts' ? ['typescript'] : [],
      // A comment beside the root element would count as a second root.
      comments: false,
      sourceMap: false,
      // Hoisting would run constant-looking expressions in the studio's page, even those of a stranger's work.
      hoistStatic: false,
      nodeTransforms: [transformFileNames],
    },
  });
  assertNoErrors(filename, errors, loc.start.line);
  return code.replace(/^export function render\(/m, 'function __render(');
}

type NodeTransform = NonNullable<NonNullable<SFCTemplateCompileOptions['compilerOptions']>['nodeTransforms']>[number];

/** Corrects file names. A closure would stay in memory: the compiler caches its last options. */
const transformFileNames: NodeTransform = (node, { root }) => {
  if (node === root) makeFileNamesRelative(root.children);
};

/** Puts "./" before plain file names such as "a.png", which the compiler wouldn't import. */
function makeFileNamesRelative(nodes: NonNullable<SFCTemplateBlock['ast']>['children']): void {
  const relative = (url: string) => url.replace(/^(?![.~@#]|\/\/|[a-z][\w+.-]*:|$)/i, './');
  for (const node of nodes) {
    if (!('tag' in node)) continue;
    for (const attribute of node.props) {
      const value = 'value' in attribute && attribute.value;
      if (!value) continue;
      if (ASSET_ATTRIBUTES[node.tag]?.includes(attribute.name)) value.content = relative(value.content);
      if (attribute.name === 'srcset') value.content = value.content.split(/,\s+/).map(relative).join(', ');
    }
    makeFileNamesRelative(node.children);
  }
}

function compileStyleBlock(
  { content, module, loc }: SFCDescriptor['styles'][number],
  filename: string,
  id: string,
  resolveAssetUrl: AssetUrlResolver,
): string {
  if (module) throw new Error(`${filename}: 不支持 CSS modules`);
  const source = content.replace(/\burl\(\s*(['"]?)(.*?)\1\s*\)/gi, (reference, _quote, target: string) => {
    if (/^(?:data:|https?:|#)/i.test(target)) return reference;
    const url = resolveAssetUrl(target);
    if (url) return `url("${url}")`;
    const advice = '请把素材放进扩展目录后重新 compile 入池';
    throw new Error(`${filename}: 相对 CSS 资源未登记进 manifest.assets：${target}；${advice}`);
  });
  if (/@import/i.test(source)) throw new Error(`${filename}: 不支持 CSS @import`);
  const { code, errors } = compileStyle({ source, filename, id, scoped: true });
  const located = errors.map(({ message, reason, line }: Error & { reason?: string; line?: number }) =>
    reason && line ? { message: reason, loc: { start: { line } } } : message,
  );
  assertNoErrors(filename, located, loc.start.line);
  return code;
}

function lintUnscopedSelectors(css: string, filename: string): string[] {
  return css
    .replace(/\/\*.*?\*\//gs, '')
    .split('{')
    .slice(0, -1)
    .map((stretch) => stretch.slice(stretch.lastIndexOf('}') + 1).trim())
    .filter((selectors) => !selectors.startsWith('@'))
    .flatMap((selectors) => selectors.split(',').map((selector) => selector.trim()))
    .filter((selector) => /^[^.#[*:]/.test(selector))
    .map(
      (selector) =>
        `${filename}: 扩展 CSS 未 scoped 且选择器未带根前缀：${selector}；建议 <style scoped> 或以组件根类为前缀`,
    );
}
