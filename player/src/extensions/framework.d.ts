/**
 * Gives the complete browser build of Vue the package's own types.
 */
declare module 'vue/dist/vue.runtime.esm-browser.prod.js' {
  export * from 'vue';
}
