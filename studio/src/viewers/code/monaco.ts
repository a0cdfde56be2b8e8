/** The code editor with its features, grammars and language services, which complete and format, but mark no errors. */
import EditorWorker from 'monaco-editor/editor/editor.worker?worker';
import 'monaco-editor/features/register.all';
import 'monaco-editor/languages/definitions/cpp/register';
import 'monaco-editor/languages/definitions/css/register';
import 'monaco-editor/languages/definitions/go/register';
import 'monaco-editor/languages/definitions/html/register';
import 'monaco-editor/languages/definitions/ini/register';
import 'monaco-editor/languages/definitions/java/register';
import 'monaco-editor/languages/definitions/javascript/register';
import 'monaco-editor/languages/definitions/less/register';
import 'monaco-editor/languages/definitions/lua/register';
import 'monaco-editor/languages/definitions/markdown/register';
import 'monaco-editor/languages/definitions/python/register';
import 'monaco-editor/languages/definitions/rust/register';
import 'monaco-editor/languages/definitions/scss/register';
import 'monaco-editor/languages/definitions/shell/register';
import 'monaco-editor/languages/definitions/sql/register';
import 'monaco-editor/languages/definitions/typescript/register';
import 'monaco-editor/languages/definitions/xml/register';
import 'monaco-editor/languages/definitions/yaml/register';
import { editor } from 'monaco-editor/editor';
import CssWorker from 'monaco-editor/languages/features/css/css.worker?worker';
import { cssDefaults, lessDefaults, scssDefaults } from 'monaco-editor/languages/features/css/register';
import HtmlWorker from 'monaco-editor/languages/features/html/html.worker?worker';
import 'monaco-editor/languages/features/html/register';
import JsonWorker from 'monaco-editor/languages/features/json/json.worker?worker';
import { jsonDefaults } from 'monaco-editor/languages/features/json/register';
import { javascriptDefaults, typescriptDefaults } from 'monaco-editor/languages/features/typescript/register';
import ScriptWorker from 'monaco-editor/languages/features/typescript/ts.worker?worker';

/** The workers of the language services. Each worker starts when its language service is first used. */
const WORKERS: Partial<Record<string, new () => Worker>> = {
  json: JsonWorker,
  css: CssWorker,
  scss: CssWorker,
  less: CssWorker,
  html: HtmlWorker,
  typescript: ScriptWorker,
  javascript: ScriptWorker,
};
// The editor passes a label with each request for a worker. A language service's label picks its
// class from the table: `less` gives `CssWorker`. The editor's own label is not in the table and
// falls back to `EditorWorker`. The inner parentheses are needed so that `new` applies to the
// class that was chosen. This is set while the module loads, before an importer can create an
// editor.
globalThis.MonacoEnvironment = { getWorker: (_, language) => new (WORKERS[language] ?? EditorWorker)() };

// HTML is not in this list and keeps its default configuration.
for (const service of [jsonDefaults, cssDefaults, scssDefaults, lessDefaults, typescriptDefaults, javascriptDefaults]) {
  // The call replaces the whole configuration. Without the spread, the other features, such as
  // completion and hovers, would lose their settings.
  service.setModeConfiguration({ ...service.modeConfiguration, diagnostics: false });
}

/**
 * The colour is read once, when this module loads, so the page's styles must be in force by then.
 * A later change of `--color-app` does not reach the theme.
 */
const tokens = getComputedStyle(document.documentElement);
// Everything but the background comes from `vs-dark`. The value of a custom property can keep the
// white space around it, which `trim` removes.
editor.defineTheme('studio', {
  base: 'vs-dark',
  inherit: true,
  rules: [],
  colors: { 'editor.background': tokens.getPropertyValue('--color-app').trim() },
});
// Defining a theme does not select it. The choice holds for the whole page, so single editors need
// no theme option.
editor.setTheme('studio');

export { editor, KeyCode, KeyMod, Uri } from 'monaco-editor/editor';
