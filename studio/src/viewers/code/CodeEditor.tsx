import type { editor as Monaco } from 'monaco-editor/editor';
import { type RefObject, useEffect, useRef } from 'react';
import { useLatest } from '#studio/components/useLatest.ts';
import { chordFromEvent } from '#studio/state/shortcuts/chords.ts';
import { isKeyOfField } from '#studio/state/shortcuts/dispatch.ts';
import { useShortcutContext } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import type { CodeEngine } from './engine.ts';
import { keepLineEnds } from './lineEnds.ts';

export interface CursorPosition {
  line: number;
  col: number;
  /** The number of selected characters. */
  selected: number;
}

/** Cursor and scroll position, kept while the editor is removed, as when its file is loaded again. */
export interface EditorPlace {
  relativePath: string;
  view: Monaco.ICodeEditorViewState | null;
}

interface CodeEditorProps {
  engine: CodeEngine;
  /** The initial text. Later values are ignored, since the editor then holds the text itself. */
  text: string;
  /** The file's path. The language service tells TSX from TypeScript by its extension. */
  relativePath: string;
  language: string;
  readOnly: boolean;
  /** A hidden editor stays mounted, so it keeps its scroll position and undo history. */
  hidden: boolean;
  lastPlace: RefObject<EditorPlace | null>;
  onChange: (text: string) => void;
  onCursor: (position: CursorPosition) => void;
  onSave: () => void;
  onLeave: () => void;
}

const OPTIONS: Monaco.IStandaloneEditorConstructionOptions = {
  automaticLayout: true,
  fontSize: 13,
  fontFamily: "ui-monospace, 'SF Mono', Menlo, Consolas, 'DejaVu Sans Mono', 'Noto Sans Mono CJK SC', monospace",
  minimap: { enabled: false },
  wordWrap: 'on',
  scrollBeyondLastLine: false,
  smoothScrolling: true,
  cursorBlinking: 'smooth',
  renderWhitespace: 'selection',
  lineNumbersMinChars: 3,
  padding: { top: 8, bottom: 8 },
  renderValidationDecorations: 'off',
  quickSuggestions: false,
  suggestOnTriggerCharacters: false,
  glyphMargin: false,
  // By default, Chinese punctuation is marked as confusable characters.
  unicodeHighlight: { ambiguousCharacters: false },
  unusualLineTerminators: 'off',
  // Makes the editor use a real text area, by which the studio's shortcuts see that the author is typing.
  editContext: false,
};

export function CodeEditor(props: CodeEditorProps) {
  const { engine, relativePath, language, readOnly, hidden, lastPlace } = props;
  const holder = useRef<HTMLDivElement>(null);
  const { bindings } = useShortcutContext();
  const latest = useLatest({ ...props, bindings });

  useEffect(() => {
    let { text } = latest.current;
    const model = engine.editor.createModel(text, language, engine.Uri.file(relativePath));
    model.updateOptions({ tabSize: 2 });
    const textWithBom = () => model.getValue(undefined, true);
    const hasMixedLineEnds = textWithBom() !== text;
    const editor = engine.editor.create(holder.current!, {
      ...OPTIONS,
      model,
      readOnly,
      lightbulb: { enabled: engine.editor.ShowLightbulbIconMode.Off },
    });
    editor.onDidChangeModelContent(() => {
      text = hasMixedLineEnds ? keepLineEnds(text, textWithBom()) : textWithBom();
      latest.current.onChange(text);
    });
    editor.onDidChangeCursorSelection(({ selection }) => {
      const { positionLineNumber: line, positionColumn: col } = selection;
      latest.current.onCursor({ line, col, selected: model.getValueLengthInRange(selection) });
    });
    editor.onKeyDown((event) => {
      if (!event.equals(engine.KeyMod.CtrlCmd | engine.KeyCode.KeyS)) return;
      event.preventDefault();
      event.stopPropagation();
      latest.current.onSave();
    });
    editor.onDidBlurEditorWidget(() => latest.current.onLeave());
    latest.current.onCursor({ line: 1, col: 1, selected: 0 });
    if (lastPlace.current?.relativePath === relativePath) editor.restoreViewState(lastPlace.current.view);
    // If the focused element was removed, nothing has the focus, and the next keys would edit the story.
    if (document.activeElement === document.body) editor.focus();

    // With the focus elsewhere in the viewer, as after a click on a button, undo and redo still change the text, not
    // the story.
    const viewer = holder.current!.closest<HTMLElement>('.viewer')!;
    const stepBesideText = (event: KeyboardEvent) => {
      const chord = chordFromEvent(event);
      const isStep = (action: string) => chord !== null && latest.current.bindings[action]?.includes(chord);
      const step = isStep('canvas.undo') ? 'undo' : isStep('canvas.redo') ? 'redo' : null;
      if (!step || isKeyOfField(event)) return;
      event.preventDefault();
      event.stopPropagation();
      void model[step]();
    };
    viewer.addEventListener('keydown', stepBesideText);
    return () => {
      viewer.removeEventListener('keydown', stepBesideText);
      lastPlace.current = { relativePath, view: editor.saveViewState() };
      editor.dispose();
      model.dispose();
    };
  }, [engine, relativePath, language, readOnly, lastPlace, latest]);

  return <div ref={holder} className="min-w-0 flex-1 overflow-hidden" hidden={hidden} />;
}
