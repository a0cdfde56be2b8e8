declare module '*?raw' {
  const text: string;
  export default text;
}

interface ImportMeta {
  /** Written in by the build. */
  readonly env: { readonly MODE: string; readonly STUDIO_VERSION?: string };
}
