/** Hooks by which the editor's views get the open editor and their texts. */
import { createContext, useContext, useSyncExternalStore } from 'react';
import { type TextValues, useLanguage } from '#studio/i18n/language.tsx';
import type { ImageEditor } from '../core/ImageEditor.ts';
import type { EditorSession } from '../core/session.ts';
import type { EditorState } from '../core/state.ts';

export const SessionContext = createContext<EditorSession | null>(null);

export const useSession = (): EditorSession => useContext(SessionContext)!;
export const useEditor = (): ImageEditor => useSession().editor;

/** Renders again only when the selected part changes. `select` must not create a new object each time. */
export function useEditorState<Part>(select: (state: EditorState) => Part): Part {
  const editor = useEditor();
  return useSyncExternalStore(editor.subscribe, () => select(editor.state));
}

/** Looks up texts in one table of the dictionary, below "canvas". */
export function useTexts(table: `${'imageNode' | 'image_node'}.${string}`) {
  const { t } = useLanguage();
  return (key: string, fallback: string, values?: TextValues) => t(`canvas.${table}.${key}`, fallback, values);
}
