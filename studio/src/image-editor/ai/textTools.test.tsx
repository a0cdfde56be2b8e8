/*
 * Runs a whole extraction in a stubbed editor, and checks which pictures reach the state and which
 * error stands beside them.
 */
import { expect, test } from 'vitest';
import { stubEditors, testPicture } from '../testEditor.ts';
import { TEXT_EXTRACT_MODEL_KEY } from './textTasks.ts';
import { handleExtractText } from './textTools.ts';

test('an extraction tells which of its pictures could not be had, and keeps the others', async () => {
  const { open, answers } = stubEditors();
  const extract = async (...resultUrls: string[]) => {
    const session = await open(`${resultUrls.length}.png`);
    answers['?taskId=t'] = { status: 'SUCCESS', resultUrls };
    await handleExtractText(session);
    const { results, error } = session.editor.state.extraction;
    return [results.map(({ url }) => url), error];
  };
  answers[TEXT_EXTRACT_MODEL_KEY] = { taskId: 't' };
  // Only this picture gets an answer, so `gone.png` fails, and the number in the message is its
  // place in the list.
  answers['word.png'] = await testPicture(40, 20);
  const lost = '图层 2 下载失败（HTTP 404）';
  expect(await extract('https://cdn/word.png', 'https://cdn/gone.png')).toEqual([['https://cdn/word.png'], lost]);
  expect(await extract('https://cdn/gone.png')).toEqual([[], '图层 1 下载失败（HTTP 404）']);
});
