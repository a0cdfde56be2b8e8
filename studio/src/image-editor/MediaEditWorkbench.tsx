/** The image editor: toolbar and picture in the viewport, and the panels in the sidebar. */
import { Upload } from 'lucide-react';
import { type DragEvent, useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { useMediaEditPanelSlot } from '#studio/layout/media-edit/panelSlot.tsx';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { setActiveTab } from './core/commands.ts';
import { hostedSession } from './core/host.ts';
import { handleStickerFile } from './core/intake.ts';
import { handleEditorKey } from './core/keys.ts';
import { isLocked } from './core/state.ts';
import { PsdOverlays } from './psd/PsdOverlays.tsx';
import { SessionContext, useSession, useTexts } from './views/context.ts';
import { EditorToolbar } from './views/EditorToolbar.tsx';
import { ImagePreview } from './views/ImagePreview.tsx';
import { SidePanel } from './views/SidePanel.tsx';
import './views/editor.css';

/**
 * The path from host to views: the session comes from a store shared with the host, and everything
 * below reads it from context. As long as the store holds none, only the placeholder is shown.
 */
export function MediaEditWorkbench() {
  const session = useSignalStore(hostedSession);
  const t = useTexts('image_node.crop_tool');
  if (!session) return <p className="viewport-placeholder is-late">{t('opening', '正在打开图片编辑器…')}</p>;
  // The key is the file's path, so opening another file mounts a fresh workspace and no drag state
  // carries over. A new session object for the same path keeps the workspace mounted.
  return (
    <SessionContext key={session.editor.file.relativePath} value={session}>
      <ImageEditorWorkspace />
    </SessionContext>
  );
}

/**
 * The side panel is drawn through a portal into a place the layout provides, and is left out while
 * that place does not exist. It sits outside the element with the drop handlers, so files dragged
 * over it do not reach them.
 */
function ImageEditorWorkspace() {
  const session = useSession();
  const slot = useMediaEditPanelSlot();
  const { isDragOver, ...dropHandlers } = useFileDrop();
  const t = useTexts('imageNode.editorOverlays');
  // Listening on the window in the capture phase lets the editor see a key before the focused
  // element does. The removal needs the same `true`, or the old listener would stay and keep
  // serving the old session.
  useEffect(() => {
    const listener = (event: KeyboardEvent) => handleEditorKey(session, event);
    window.addEventListener('keydown', listener, true);
    return () => window.removeEventListener('keydown', listener, true);
  }, [session]);

  const dropHighlight = (
    <div className="image-drop">
      <p>
        <Upload size={20} />
        {t('releaseToUpload', '松开鼠标即可上传图片或 PSD')}
      </p>
    </div>
  );
  return (
    <>
      <div className="flex min-h-0 flex-1 flex-col" {...dropHandlers}>
        <EditorToolbar />
        <ImagePreview />
      </div>
      {slot && createPortal(<SidePanel />, slot)}
      {isDragOver && createPortal(dropHighlight, document.body)}
      <PsdOverlays />
    </>
  );
}

/** Adds the first dropped file to the picture. */
function useFileDrop() {
  const { editor } = useSession();
  const [isDragOver, setDragOver] = useState(false);
  // During a drag the browser reveals only the types, not the files, so this is all that can be
  // tested before the drop.
  const isWelcome = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files') && !isLocked(editor.state);
  return {
    isDragOver,
    onDragOver(event: DragEvent) {
      if (!isWelcome(event)) return;
      // The browser allows a drop only where dragover was cancelled. Without this line onDrop
      // would not be called.
      event.preventDefault();
      setDragOver(true);
    },
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      // The event also fires when the pointer passes from the wrapper onto one of its children,
      // which must not end the highlight. Outside the window relatedTarget is null, `contains`
      // returns false, and the highlight ends.
      if (!currentTarget.contains(relatedTarget as Node | null)) setDragOver(false);
    },
    onDrop(event: DragEvent) {
      // Comes before the checks, since no dragleave follows a drop and the highlight would
      // otherwise stay after a drop that is turned down.
      setDragOver(false);
      const [file] = event.dataTransfer.files;
      if (!file || !isWelcome(event)) return;
      event.preventDefault();
      setActiveTab(editor, 'layers');
      void handleStickerFile(editor, file);
    },
  };
}
