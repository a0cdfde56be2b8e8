/*
 * Checks that the token guard accepts a complete voice token and refuses incomplete ones.
 */
import { expect, test } from 'vitest';
import { isStudioVoiceToken } from './simulatorProtocol.ts';

test('a voice token names one run of one node', () => {
  const execution = { sessionId: 's', executionRevision: 0, nodeId: 'n', nodeExecutionId: 'n#1' };
  expect(isStudioVoiceToken({ ownerId: 'o', execution })).toBe(true);
  const broken = [null, 'x', { ownerId: 'o' }, { ownerId: '', execution }];
  // Varies just the revision, which must be a whole number from 0 up: the valid token above uses 0
  // itself.
  const revisions = [2.5, -1, '3', undefined].map((executionRevision) => ({
    ownerId: 'o',
    execution: { ...execution, executionRevision },
  }));
  for (const token of [...broken, ...revisions]) expect(isStudioVoiceToken(token)).toBe(false);
});
