/*
 * Tests the viewers' pure helpers with tables of inputs and expected results: the choice of a
 * viewer, line endings, links, voice records, waveforms and times. No component is drawn and no
 * file is read.
 */
import { expect, test } from 'vitest';
import { formatAnimationTime } from './animation/readouts.ts';
import { chooseViewer } from './chooseViewer.ts';
import { keepLineEnds } from './code/lineEnds.ts';
import { linkedFile } from './code/linkedFile.ts';
import { readVoiceFacts } from './voice/voiceFacts.ts';
import { formatSec, waveBarsOf } from './voice/waveform.ts';

// Each row holds a path, its viewer as a local file and its viewer as a remote item. `constructor`
// is a property that plain objects inherit, so a careless lookup by name would find something for
// it.
test.each([
  ['temp_audio/take.webm', 'voice', 'webm'],
  ['Temp_Audio/take.WEBM', 'webm', 'webm'],
  ['effects/b.analysis.json', 'voice', 'unsupported'],
  ['extensions-dev/animals/manifest.json', 'code', 'unsupported'],
  ['ui/Anim/intro.json', 'animation', 'animation'],
  ['../levels.json', 'code', 'unsupported'],
  ['logo.svg', 'image', 'image'],
  ['brief.pdf', 'pdf', 'unsupported'],
  ['log', 'code', 'unsupported'],
  ['constructor', 'unsupported', 'unsupported'],
])('%s opens as %s, and as a remote item as %s', (path, local, remote) => {
  expect([chooseViewer(path, false), chooseViewer(path, true)]).toEqual([local, remote]);
});

// The old text mixes three endings, while the edited text has line feeds, as from the editor. In
// the second row both texts have four lines, so `c!` takes the `\r` of the old third line. In the
// third row the count differs, so the new line keeps its `\n`.
test.each([
  ['a\nb\nc\nd', 'a\r\nb\nc\rd'],
  ['a\nb\nc!\nd', 'a\r\nb\nc!\rd'],
  ['a\nnew\nb\nc\nd', 'a\r\nnew\nb\nc\rd'],
  ['a\nc\nd', 'a\r\nc\rd'],
])('mixed line ends survive the edit to %j', (edited, kept) => {
  expect(keepLineEnds('a\r\nb\nc\rd', edited)).toBe(kept);
});

// The folder name contains `#`, which must be encoded or it would start a fragment. `URL` reads
// backslashes as slashes and stops at the root when there are too many `..`. It does not split at
// `%2f`, so that row is caught after decoding.
test.each([
  ['other.md#end', 'docs/#1/other.md'],
  ['../../assets/灯%20塔.png', 'assets/灯 塔.png'],
  ['..\\..\\..\\..\\cover.jpg', 'cover.jpg'],
  ['/cover.jpg?v=2', 'cover.jpg'],
  ['%zz.md', null],
  ['https://example.com/a.png', null],
  ['//example.com/a.png', null],
  ['data:image/png;base64,AA', null],
  ['..%2f..%2f..%2fsecret.md', null],
  ['/C:/secret.md', null],
])('in a file of docs/#1, %s names %s', (address, path) => {
  expect(linkedFile('docs/#1/plan.md', address)).toBe(path);
});

test('a voice record of any shape is shown, and never leads out of the project', () => {
  const path = 'temp_audio/analysis/take.analysis.json';
  const records = [
    null,
    [1],
    { aiContext: { candidates: 'x', variables: [1] }, aiResult: 7 },
    ...['../secret.wav', 'C:\\secret.wav', '/etc/secret'].map((relPath) => ({ audio: { relPath } })),
  ];
  // Whatever the record's shape, the recording's path must come out the same, derived from the
  // path of the analysis. `toMatchObject` checks just the listed fields.
  for (const record of records) {
    const shown = { audioRelPath: 'temp_audio/take.webm', candidates: [], variables: [], confidence: null };
    expect(readVoiceFacts(record, path)).toMatchObject(shown);
  }
  // With an object as `aiResult`, a null confidence reads as 0. A token count of 0 is shown as
  // `0`, while a missing one becomes a dash.
  const aiResult = { confidence: null, rawResponse: { usage: { prompt_tokens: 0 } } };
  expect(readVoiceFacts({ aiResult }, path)).toMatchObject({ confidence: 0, promptTokens: '0', completionTokens: '—' });
});

test('waveforms have a fixed gain, and times never read sixty seconds', () => {
  const samples = new Float32Array(320);
  samples.set([0.25, 1], 0);
  samples[12] = -0.9;
  expect(waveBarsOf(samples).slice(0, 3)).toEqual([0.4, 1, 0.12]);
  // Rounded to tenths, 59.96 is 60.0. The first function carries that into the minutes, the second
  // cuts it to 59.9.
  expect([formatAnimationTime(59.96), formatSec(59.96)]).toEqual(['01:00.0', '00:59.9']);
});
