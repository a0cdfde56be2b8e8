/** How the editor's views reach the open editor and their texts. */
import { createContext, useContext, useSyncExternalStore } from 'react';
import { type TextValues, useLanguage } from '#studio/i18n/language.tsx';
import type { ImageEditor } from '../core/ImageEditor.ts';
import type { EditorSession } from '../core/session.ts';
import type { EditorState } from '../core/state.ts';

export const SessionContext = createContext<EditorSession | null>(null);

export const useSession = (): EditorSession => useContext(SessionContext)!;
export const useEditor = (): ImageEditor => useSession().editor;

/** Draws again only when the selected part changes. `select` must not make a new object. */
export function useEditorState<Part>(select: (state: EditorState) => Part): Part {
  const editor = useEditor();
  return useSyncExternalStore(editor.subscribe, () => select(editor.state));
}

/** Looks texts up in one of the dictionaries' tables below "canvas". */
export function useTexts(table: `${'imageNode' | 'image_node'}.${string}`) {
  const { t } = useLanguage();
  return (key: string, fallback: string, values?: TextValues) => t(`canvas.${table}.${key}`, fallback, values);
}
