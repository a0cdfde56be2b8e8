// Checks compiled extensions. The player hands them Vue, so they must not contain a copy of it.

/** Texts by which a copy of Vue in a bundle is recognised. */
const PLAYER_FRAMEWORK_BUNDLE_MARKERS = [
  '__v_isVNode',
  'createRenderer(',
  'vue.runtime.esm-bundler',
  '@vue/runtime-dom',
] as const;

/** Matches the paths of Vue's own modules. */
export const PLAYER_FRAMEWORK_INPUT_RE = /(?:^|\/)node_modules\/(?:@vue\/|vue(?:\/|$))/;

/** Code with more characters than this gets a warning. */
const SIZE_GUARD_CHARS = 500 * 1024;

export function assertNoFrameworkCopy({ text, inputs }: { text: string; inputs: readonly string[] }): void {
  const trace =
    inputs.find((path) => PLAYER_FRAMEWORK_INPUT_RE.test(path)) ??
    PLAYER_FRAMEWORK_BUNDLE_MARKERS.find((marker) => text.includes(marker));
  if (trace === undefined) return;
  throw new Error(
    `扩展产物里含有 Vue 的副本（${trace}）：Vue 必须保持 external 以共享宿主的唯一实例，不能打进扩展产物`,
  );
}

export function sizeWarnings(code: string, isRelease: boolean): string[] {
  if (code.length <= SIZE_GUARD_CHARS) return [];
  const advice = isRelease
    ? '请检查依赖体量与素材引用'
    : 'dev 产物含 inline source map，以 release 体积为准；release 仍超再检查依赖体量与素材引用';
  return [`扩展产物 ${Math.round(code.length / 1024)}KB 超过 500KB 体积护栏（不阻断）：${advice}`];
}
