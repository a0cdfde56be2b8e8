import { useLayoutEffect, useState } from 'react';
import { ChapterEditor, type ChapterEditorInput } from './chapterEditor.ts';

export type ChapterHandlers = Omit<ChapterEditor, 'follow'>;

/** The window's editor of the story graph. Its handlers stay the same for as long as the window is open. */
export function useChapterEditor(input: ChapterEditorInput): ChapterHandlers {
  const [editor] = useState(() => new ChapterEditor(input));
  useLayoutEffect(() => editor.follow(input));
  return editor;
}
