/*
 * Checks how local scores and a model's answer become one verdict, the rows beside it and the note
 * on works without a model. The helpers build a local match and pass it on with a fixed margin, so
 * a case differs only in its scores, the model's answer and whether a request is running. Nothing
 * is requested here.
 */
import { expect, test } from 'vitest';
import type { IntentMatch } from '#core';
import type { RemoteIntentResult } from './remoteMatching.ts';
import { type IntentVerdict, outcomeWithoutModel, resolveVerdict, type VerdictKind, verdictRows } from './verdict.ts';

const options = [
  { id: 'door', text: '走正门' },
  { id: 'back', text: '绕到背后' },
];

/**
 * `door` gets the confidence and `back` the runner-up's score, so the details agree with the
 * totals.
 */
const scored = (confidence: number, runnerUp: number): IntentMatch => ({
  optionId: 'door',
  confidence,
  runnerUp,
  via: 'keyword',
  details: options.map(({ id, text }, index) => ({
    optionId: id,
    optionText: text,
    score: [confidence, runnerUp][index] ?? 0,
    via: 'keyword',
    reason: '命中关键词',
  })),
});

const judge = (
  local: IntentMatch | null,
  remote: Partial<RemoteIntentResult> | null = null,
  isRemoteRunning = false,
) => {
  // A null answer stays null, and a partial one is filled up to a model that chose nothing.
  const answer = remote && { optionId: null, confidence: 0, ...remote };
  return resolveVerdict({ mode: 'text', options, leadMargin: 30, local, remote: answer, isRemoteRunning });
};

test('the local rules decide where they are sure, else the model, else the author learns why not', () => {
  expect(judge(null)).toBeNull();
  expect(judge(scored(0.9, 0), null, true)).toMatchObject({ kind: 'local-hit', optionText: '走正门', percent: 90 });
  // With a margin of 30, a lead of 0.9 is a hit, but 0.9 against 0.7 is not.
  expect(judge(scored(0.9, 0.7), null, true)).toMatchObject({ kind: 'remote-running' });
  expect(judge(scored(0.9, 0.7))).toMatchObject({ kind: 'local-ambiguous' });
  expect(judge(scored(0.2, 0))).toMatchObject({ kind: 'local-miss', reason: '最高得分 20% < 严格度 30%' });
  expect(judge(scored(0.9, 0.7), { optionId: 'back', confidence: 0.25 })).toMatchObject({
    kind: 'remote-low',
    reason: '模型置信度 25% < 严格度 30%',
  });
  expect(judge(null, { reason: '答非所问' })).toMatchObject({ kind: 'remote-none', reason: '答非所问' });
  expect(judge(null, { failure: 'credits' })).toMatchObject({ kind: 'remote-fail', title: '积分余额不足' });
});

test('a model’s choice is marked among the local scores', () => {
  // These local scores are ambiguous, so the model's choice decides, and its 80% replaces the
  // local 70% of `back`.
  const local = scored(0.9, 0.7);
  const remote = { optionId: 'back', confidence: 0.8, reason: '绕' };
  expect(verdictRows(judge(local, remote)!, local, remote)).toMatchObject([
    { percent: 90, reason: '本地得分 90% · 云端模型未选择本分支' },
    { percent: 80, reason: '云端模型依据：绕', winner: 'remote' },
  ]);
});

test('the trial tells what a work without a model makes of an answer', () => {
  // The cast is enough because `outcomeWithoutModel` reads nothing but `kind`.
  const outcome = (kind: VerdictKind, fallbackOptionId?: string) =>
    outcomeWithoutModel({ kind } as IntentVerdict, options, fallbackOptionId);
  expect([outcome('remote-fail'), outcome('remote-hit', 'back'), outcome('local-hit', 'back')]).toEqual([
    expect.stringContaining('换个说法'),
    expect.stringContaining('「绕到背后」'),
    null,
  ]);
});
