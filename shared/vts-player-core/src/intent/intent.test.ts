/*
 * Checks how an answer is matched to options locally, from normalized text and single scores up to
 * matchIntentLocally and the verdict of judgeLocalMatch. The tables pair an answer with the option
 * and confidence expected for it; null with 0 means that no option fits. The later Chinese cases
 * share the candidates and the match helper declared between the tests, whereas the English ones
 * bring their own options.
 */
import { expect, test } from 'vitest';
import {
  diceSimilarity,
  isNegatedAtMatch,
  judgeLocalMatch,
  keywordScore,
  matchIntentLocally,
  normalizeUtterance,
  type OptionIntents,
  resolveLeadThreshold,
} from './index.ts';

test('case, spaces and punctuation of both languages say nothing', () => {
  expect(normalizeUtterance('  Hello，World！\u3000【好的】…～')).toBe('helloworld好的～');
});

test('a keyword counts unless the sentence says not to', () => {
  expect(isNegatedAtMatch('我不想绕过去', '绕')).toBe(true);
  const score = (sentence: string, ...keywords: string[]) => keywordScore(sentence, keywords);
  expect(score('我不想绕过去', '绕')).toEqual({ score: 0, matchedKw: '' });
  // The negation 不用 belongs to "needless to say" here, not to the keyword.
  expect(score('不用说我要绕', '绕')).toEqual({ score: 0.75, matchedKw: '绕' });
  // Here the negation is the keyword itself, so it must not cancel the match.
  expect(score('不要过去', '不要')).toEqual({ score: 0.85, matchedKw: '不要' });
  expect([score('No way', 'no').score, score('I do not know', 'no').score]).toEqual([0.85, 0]);
  // The blank keyword is ignored; two real hits give 0.95, and the first of them is reported.
  expect(score('从背后绕过去', ' ', '绕过去', '从背后')).toEqual({ score: 0.95, matchedKw: '绕过去' });
});

test.each([
  ['去', '去吧', 0.4],
  ['我要进去', '我不要进去', 0],
  ['偷偷绕过去', '偷偷绕过去吧', 0.925],
  ['哈哈哈哈', '哈哈', 0.681],
  ['走。', '走', 1],
])('"%s" is like "%s" by %f', (a, b, similarity) => {
  expect(diceSimilarity(a, b)).toBeCloseTo(similarity, 3);
});

test.each([
  ['Call 112!', 'call', 0.95],
  ['an AMBULANCE, please', 'call', 0.95],
  ['Not the police. An ambulance!', 'call', 0.95],
  ['I phone the emergency services', 'call', 0.95],
  ['I say where we are', 'call', 0.616],
  ['He’s not breathing so call an ambulance', 'call', 0.95],
  ['Then I take the left tunnel', 'left', 0.44],
  ['Let’s ask Dr. Miller', 'call', 0.95],
  ['J’appelle l’ambulance', 'call', 0.95],
  ['I ask O’Connor', null, 0],
  ['I save her', 'her', 0.49],
  ['call the canteen', null, 0],
  ['I see where he is', null, 0],
  ['dance', null, 0],
  ['Do not call 112', null, 0],
  ['I would not call an ambulance', null, 0],
  ['I don’t want to call an ambulance', null, 0],
  ['I dont need 112', null, 0],
])('in English whole words count: "%s" is %s', (text, optionId, confidence) => {
  const call = {
    keywords: ['112', '911', 'ambulance', 'emergency', 'Dr. Miller', 'O’Brien'],
    utterances: ['I call the emergency services and say where we are'],
  };
  // Only call has hints; the other options can be found by their own wording alone.
  const found = matchIntentLocally({
    text,
    candidates: [
      { id: 'call', text: 'Emergency number' },
      { id: 'other', text: 'Somebody else' },
      { id: 'left', text: 'Left' },
      { id: 'her', text: 'Her' },
    ],
    hints: { call },
  });
  expect(found.optionId).toBe(optionId);
  expect(found.confidence).toBeCloseTo(confidence, 2);
});

test.each([
  ['No thanks', 'No', 0.56],
  ['I’d rather not', 'No', 0.56],
  ['I do not know', null, 0],
  ['I have no idea', null, 0],
  ['No problem', null, 0],
  ['Yes, I don’t mind', 'Yes', 0.72],
  ['No, open the door', 'Open the door', 0.9],
  ['Never mind, go home', 'Go home', 0.9],
  ['Open the door? No!', 'No', 0.49],
  ['Do not open the door', null, 0],
])(
  'a "not" counts for its own clause, and that of another verb is no "no": "%s" is %s',
  (text, optionId, confidence) => {
    const options = ['Yes', 'No', 'Open the door', 'Go home'].map((id) => ({ id, text: id }));
    const found = matchIntentLocally({ text, candidates: options, hints: {} });
    expect(found.optionId).toBe(optionId);
    expect(found.confidence).toBeCloseTo(confidence, 2);
  },
);

test('a word also counts with a usual ending, but not inside another word', () => {
  const meant = (text: string, ...wordings: string[]) =>
    matchIntentLocally({ text, candidates: wordings.map((id) => ({ id, text: id })), hints: {} }).optionId;
  // Each key is an option and its value an answer that has to find it, with endings from English,
  // Spanish and German.
  const heard = { Key: 'those keys', Open: 'I opened it', Run: 'I’m running', Flee: 'fleeing', Letters: 'the letter' };
  for (const [word, text] of Object.entries({ ...heard, Leave: 'leaving', Llave: 'las llaves', Brief: 'die Briefe' }))
    expect(meant(text, word)).toBe(word);
  // Answers that merely contain or resemble the option, such as "gone" for Go, must find nothing.
  const others = {
    Key: 'a monkey',
    Hat: 'he hates me',
    Go: 'gone',
    Her: 'here',
    Doe: 'what does he say',
    List: 'listen',
  };
  for (const [word, text] of Object.entries(others)) expect(meant(text, word)).toBe(null);
  expect(meant('I do not take the keys', 'Key')).toBe(null);
  // Both options share the verb, so the noun has to decide.
  expect(meant('opening the doors', 'Open the window', 'Open the door')).toBe('Open the door');
  expect(meant('save the kitten', 'Kit', 'Kitten')).toBe('Kitten');
});

/**
 * The order matters: door comes first and therefore wins the tie below.
 */
const candidates = [
  { id: 'door', text: '走正门' },
  { id: 'back', text: '绕到背后' },
];
const match = (text: string, hints: OptionIntents = {}) => matchIntentLocally({ text, candidates, hints });

test('the strongest of wording, keywords and examples decides, and the earlier option wins a tie', () => {
  expect(match('走正门！', { door: { keywords: ['正门'] } })).toMatchObject({
    optionId: 'door',
    confidence: 1,
    via: 'exact',
  });
  const hints = { door: { keywords: ['悄悄'] }, back: { keywords: ['悄悄'], utterances: ['我悄悄过去'] } };
  // Both options score 0.85 through the same keyword, so runnerUp equals confidence.
  expect(match('悄悄地', hints)).toMatchObject({ optionId: 'door', confidence: 0.85, runnerUp: 0.85, via: 'keyword' });
  expect(match('我悄悄过去吧', hints)).toMatchObject({ optionId: 'back', via: 'utterance' });
  expect(match('不走正门').details[0]).toMatchObject({ score: 0, reason: '否定词极性冲突（肯定/否定对立）' });
  // An answer of punctuation alone leaves nothing to compare, so not even details are listed.
  expect(match('？！')).toEqual({ optionId: null, confidence: 0, runnerUp: 0, via: 'none', details: [] });
});

// Values up to 1 are taken as fractions, larger ones as percentages held between 0.1 and 0.9: 5
// becomes 0.05 and is raised to 0.1, while 150 becomes 1.5 and is cut to 0.9.
test.each([
  [undefined, 0.3],
  [-3, 0.3],
  [0.5, 0.5],
  [5, 0.1],
  [30, 0.3],
  [150, 0.9],
])('a strictness of %s is a threshold of %f', (leadMargin, threshold) => {
  expect(resolveLeadThreshold(leadMargin)).toBe(threshold);
});

// In the first row the lead of 0.2 is below 0.3, hence ambiguous; a threshold of 0.1 accepts it.
// The third lead is a hair under 0.1 in floating point and passes thanks to the rounding
// allowance. The last confidence exceeds its threshold but not MIN_USABLE_SCORE, 0.15.
test.each([
  [0.95, 0.75, 0.3, false, true],
  [0.95, 0.75, 0.1, true, false],
  [0.95, 0.85, 0.1, true, false],
  [0.2, 0, 0.15, true, false],
  [0.2, 0, 0.3, false, false],
  [0.12, 0, 0.1, false, false],
])(
  '%f before %f with the threshold %f: taken %s, ambiguous %s',
  (confidence, runnerUp, threshold, localHit, ambiguous) => {
    // Borrowed from a real match, because judgeLocalMatch calls a result ambiguous only when
    // details has more than one entry.
    const { details } = match('走');
    const found = { optionId: 'door', via: 'keyword' as const, confidence, runnerUp, details };
    expect(judgeLocalMatch(found, threshold)).toEqual({ localHit, ambiguous });
  },
);
