/*
 * Turns picked, pasted and dropped files into mentions in the message draft. Pastes and drops go
 * through one function that claims the event, then join picked files in attach, which imports them
 * into the project and appends the mentions. The returned state tells whether an import runs, what
 * went wrong and whether files hover above the target.
 */
import { type ClipboardEvent, type DragEvent, useState } from 'react';
import { openDocument } from '#studio/state/document/openWork.ts';
import { importFilesIntoProject } from '../../attachments/importAttachments.ts';
import { appendToDraft } from './draft.ts';

/** Whether the copied picture only shows the copied text, as from a spreadsheet. A copied file has a path. */
const isTextWithPicture = (copied: DataTransfer) =>
  copied.getData('text/plain').trim() !== '' &&
  ![...copied.files].some((file) => globalThis.vantoroDesktop?.project.getPathForFile(file));

/** Attaches files that are picked, pasted or dropped. Without a project folder it ignores them. */
export function useAgentComposerAttach(projectRoot: string | null) {
  const [attachError, setError] = useState<string>();
  const [attaching, setAttaching] = useState(false);
  const [isDragOver, setDragOver] = useState(false);

  async function attach(files: File[]) {
    if (!projectRoot || files.length === 0) return;
    // The import takes time and the draft belongs to the open work. If another work was opened
    // meanwhile, the mentions are left out, so they don't land in the wrong draft.
    const { work } = openDocument;
    setAttaching(true);
    setError(undefined);
    const { mentions, errors } = await importFilesIntoProject(files, projectRoot);
    if (openDocument.work === work) appendToDraft(mentions.join(' '));
    setError(errors[0]);
    setAttaching(false);
  }

  function take(event: ClipboardEvent | DragEvent, { files }: DataTransfer) {
    if (!projectRoot || files.length === 0) return;
    event.preventDefault();
    event.stopPropagation();
    // Copied to an array, since the browser empties the DataTransfer once the event is over.
    void attach([...files]);
  }

  return {
    attach,
    attachError,
    attaching,
    isDragOver,
    onPaste: (event: ClipboardEvent) => {
      if (!isTextWithPicture(event.clipboardData)) take(event, event.clipboardData);
    },
    dropTarget: {
      onDragOver(event: DragEvent) {
        if (!projectRoot || !event.dataTransfer.types.includes('Files')) return;
        // Without this the browser refuses the drop.
        event.preventDefault();
        event.dataTransfer.dropEffect = 'copy';
        setDragOver(true);
      },
      onDragLeave(event: DragEvent) {
        // The event also fires when the pointer moves onto a child, which must not end the
        // highlight. Outside the window relatedTarget is null, which counts as having left.
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setDragOver(false);
      },
      onDrop(event: DragEvent) {
        setDragOver(false);
        take(event, event.dataTransfer);
      },
    },
  };
}
