// Tells a page where the files lie that the user has picked or dropped.
import { randomUUID } from 'node:crypto';
import type { BrowserWindow } from './browserWindow.ts';

interface PausedPage {
  callFrames: { functionName: string; callFrameId: string }[];
}

/** Answers the bridge's pathsOf(), which waits at a "debugger" statement, so that it can return paths synchronously. */
export async function answerPaths(window: BrowserWindow, { callFrames: [frame] }: PausedPage): Promise<void> {
  if (frame?.functionName !== 'pathsOf') return;
  const { session } = window.page;
  const evaluate = async (expression: string) => {
    const { result } = await session.send('Debugger.evaluateOnCallFrame', {
      callFrameId: frame.callFrameId,
      expression,
    });
    return result;
  };
  const { value: count } = await evaluate('files.length');
  const paths: string[] = [];
  for (let i = 0; i < count; i++) {
    const { objectId } = await evaluate(`files[${i}]`);
    paths.push((await session.send('DOM.getFileInfo', { objectId: objectId! })).path);
  }
  window.emit('files-given', paths);
  await evaluate(`paths = ${JSON.stringify(paths)}`);
}

/** Finds the paths of dropped files. The page script holds the drop back, and passes it on with the paths. */
export async function handOnDrop(window: BrowserWindow): Promise<void> {
  const { session } = window.page;
  const objectGroup = randomUUID();
  try {
    const { result: drop } = await session.send('Runtime.evaluate', { expression: 'takeHeldDrop()', objectGroup });
    const objectId = drop.objectId!;
    const { result: members } = await session.send('Runtime.getProperties', { objectId, ownProperties: true });
    const files = members.filter(({ name }) => /^\d+$/.test(name));
    const infos = await Promise.all(
      files.map(({ value }) => session.send('DOM.getFileInfo', { objectId: value!.objectId! })),
    );
    const paths = infos.map(({ path }) => path);
    window.emit('files-given', paths);
    const functionDeclaration = 'function (paths) { this.handOn(paths); }';
    await session.send('Runtime.callFunctionOn', { objectId, functionDeclaration, arguments: [{ value: paths }] });
  } finally {
    session.tell('Runtime.releaseObjectGroup', { objectGroup });
  }
}
