/** Opens and closes the image editor. Unsaved changes and AI tasks keep it open behind another tab. */
import { notify } from '#studio/components/notice.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { type PathChange, resolveRenamedPath } from '#studio/state/files/renamedPaths.ts';
import { lastWrites, type LeavingRequest, leavingQuestions } from '#studio/state/saving/lastWrites.ts';
import { previewFile } from '#studio/state/view/preview.ts';
import { getView, setView, subscribeView } from '#studio/state/view/viewState.ts';
import { reportFailedWrite } from './DocumentController.ts';
import { inDocumentOrder } from './documentFolder.ts';
import type { ImageFile } from './ImageEditor.ts';
import { moveDocuments, moveLayerSources, moveSession } from './moves.ts';
import { type EditorSession, endSession, openSession, reportFailedLoad, safeClose } from './session.ts';
import { type EditorState, hasWorkToLose } from './state.ts';
import { editorText } from './texts.ts';

/** The open editor. Null if there is none or it is still loading. */
export const hostedSession = createSignalStore<EditorSession | null>(null);

/** The picture that is open or being opened. */
let hosted: ImageFile | null = null;
let wasShown = false;

const isUnsettled = (state: EditorState) => hasWorkToLose(state) || state.isBaking;
const isWorthKeeping = (state: EditorState) => isUnsettled(state) || state.separation.status !== 'idle';

function followWorkbench(): void {
  const { mediaEditAsset: relativePath, viewportTab } = getView();
  const { projectRoot } = openDocument.work;
  const isShown = viewportTab === 'media-edit';
  const isWanted = hosted?.relativePath === relativePath && hosted.projectRoot === projectRoot;
  const session = hostedSession.get();
  const [isLeft, isBack] = [wasShown && !isShown, isShown && !wasShown];
  wasShown = isShown;

  if (hosted && (!isWanted || (isLeft && !(session && isWorthKeeping(session.editor.state))))) {
    hosted = null;
    hostedSession.set(null);
    if (session) void endSession(session);
  } else if (isBack) {
    session?.layerDocument.reload().catch(reportFailedLoad);
  }
  if (!hosted && isShown && projectRoot && relativePath) void open({ projectRoot, relativePath });
}

async function open(file: ImageFile): Promise<void> {
  hosted = file;
  const close = (shownNext = getView().mediaEditAsset) => {
    setView({ mediaEditAsset: null });
    if (shownNext && getView().viewportTab === 'media-edit') previewFile(shownNext);
  };
  try {
    const session = await openSession(file, close);
    if (hosted === file) hostedSession.set(session);
    else await endSession(session);
  } catch (error) {
    notify('error', errorText(error));
    if (hosted === file) close();
  }
}

export async function followMovedFiles(projectRoot: string, all: readonly PathChange[]): Promise<void> {
  const changes = all.filter(({ oldRelPath, newRelPath }) => oldRelPath !== newRelPath);
  const path = resolveRenamedPath(getView().mediaEditAsset, changes);
  const session = hostedSession.get();
  const moves: Promise<void>[] = [];
  if (session) for (const change of changes) moveLayerSources(session.editor, change);
  if (session && path) {
    moves.push(moveSession(session, path));
    hosted = session.editor.file;
    // A new object makes the views render the new name.
    hostedSession.set({ ...session });
  }
  if (path) setView({ mediaEditAsset: path });
  const openPath = hostedSession.get()?.editor.file.relativePath;
  moves.push(...changes.map((change) => moveDocuments(projectRoot, change, openPath)));
  await Promise.all(moves).catch(reportFailedWrite);
}

async function askBeforeLeaving(request?: LeavingRequest): Promise<boolean> {
  const session = hostedSession.get();
  if (!session || !isUnsettled(session.editor.state)) return true;
  // Shows the editor, so that the author sees the picture that the question is about.
  setView({ forceViewportTab: 'media-edit' });
  return safeClose(session, request);
}

/** Writes the layer document before the window closes. Throws for unsaved changes, so the author is warned first. */
async function writeBeforeClosing(): Promise<void> {
  const session = hostedSession.get();
  await session?.layerDocument.settle();
  await inDocumentOrder.idle();
  const state = hostedSession.get()?.editor.state;
  if (state && isUnsettled(state)) {
    throw new Error(editorText('open_picture', '「素材编辑」里的图片'));
  }
}

function guardUnload(event: BeforeUnloadEvent): void {
  const session = hostedSession.get();
  session?.layerDocument.flush().catch(reportFailedWrite);
  if (session && hasWorkToLose(session.editor.state)) event.preventDefault();
}

// These listeners stay registered for as long as the page lives.
subscribeView(followWorkbench);
leavingQuestions.add(askBeforeLeaving);
lastWrites.add(writeBeforeClosing);
window.addEventListener('beforeunload', guardUnload);
followWorkbench();
