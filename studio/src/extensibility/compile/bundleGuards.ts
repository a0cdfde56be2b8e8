// Extensions share the player's own copy of Vue. A second one inside an extension would not see the first one's state.

/** Texts that only a copy of the runtime contains. */
export const PLAYER_FRAMEWORK_BUNDLE_MARKERS = [
  '__v_isVNode',
  'createRenderer(',
  'vue.runtime.esm-bundler',
  '@vue/runtime-dom',
] as const;

/** Modules of the framework among those that went into a bundle. */
export const PLAYER_FRAMEWORK_INPUT_RE = /(?:^|\/)node_modules\/(?:@vue\/|vue(?:\/|$))/;

/** Longer code is worth a warning, in characters. */
export const SIZE_GUARD_CHARS = 500 * 1024;
