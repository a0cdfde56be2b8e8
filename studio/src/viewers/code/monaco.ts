/** The editor with its features and grammars. No language service is loaded, so no file ever shows error marks. */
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
import { jsonDefaults } from 'monaco-editor/languages/features/json/register';

globalThis.MonacoEnvironment = { getWorker: () => new EditorWorker() };

// The grammar of JSON comes with its service; nothing else of that is switched on.
jsonDefaults.setModeConfiguration({ tokens: true });

const tokens = getComputedStyle(document.documentElement);
editor.defineTheme('studio', {
  base: 'vs-dark',
  inherit: true,
  rules: [],
  colors: { 'editor.background': tokens.getPropertyValue('--color-app').trim() },
});
editor.setTheme('studio');

export { editor, KeyCode, KeyMod } from 'monaco-editor/editor';
