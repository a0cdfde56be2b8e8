import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isVoiceDebugAsset, readVoiceAnalysis, sanitizeFileNameText, saveVoiceDebugRecord } from './debugRecords.ts';

const files = new Map<string, string>();
const write = async (path: string, content: string) => void files.set(path, content);

beforeEach(() => {
  files.clear();
  const project = {
    readTextFileIfExists: async (path: string) => files.get(path) ?? null,
    writeTextFile: write,
    writeBinaryFile: write,
  };
  vi.stubGlobal('vantoroDesktop', { project });
  vi.useFakeTimers({ now: new Date(2026, 2, 4, 5, 6, 7), toFake: ['Date'] });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('spoken words become part of a file name', () => {
  expect(sanitizeFileNameText(' 去/哪里?  那 边 ')).toBe('去哪里_那_边');
  expect(sanitizeFileNameText('\\/:*? ')).toBe('');
  expect(sanitizeFileNameText(`${'走'.repeat(15)}😀`)).toBe('走'.repeat(15));
});

test('two answers in the same second keep a record each, and an address is stored without its signature', async () => {
  const save = () =>
    saveVoiceDebugRecord({
      projectRoot: 'D:\\work\\',
      recording: new Blob(['sound'], { type: 'audio/mp4' }),
      format: 'm4a',
      ossUrl: 'https://store/a.m4a?Signature=secret',
      source: { type: 'test_bench' },
      aiContext: { candidates: [{ id: 'a', text: '绕' }] },
      aiResult: { transcription: '绕过去', matchedOptionId: 'a', confidence: 0.8 },
    });
  expect(await Promise.all([save(), save()])).toMatchObject([
    { audioRelPath: 'temp_audio/绕过去_20260304_050607.m4a' },
    { audioRelPath: 'temp_audio/绕过去_20260304_050607_2.m4a' },
  ]);
  expect(await readVoiceAnalysis('D:/work', 'temp_audio/绕过去_20260304_050607_2.m4a')).toMatchObject({
    source: { title: '交互节点语音组件测试' },
    audio: { mimeType: 'audio/mp4', sizeBytes: 5, ossUrl: 'https://store/a.m4a' },
    aiResult: { status: 'success', matchedOptionText: '绕', candidateScores: [{ id: 'a', matched: true }] },
  });
});

test('an analysis is read only inside the project, and a damaged one is none', async () => {
  files.set('/work/../secret.analysis.json', '{}').set('/work/temp_audio/analysis/a.analysis.json', '{');
  expect(await readVoiceAnalysis('/work', '../secret.analysis.json')).toBeNull();
  expect(await readVoiceAnalysis('/work', 'temp_audio/a.webm')).toBeNull();
  expect(['temp_audio/a.webm', 'x\\temp_audio\\a', 'b.analysis.json', 'audio/a.webm'].map(isVoiceDebugAsset)).toEqual([
    true,
    true,
    true,
    false,
  ]);
});
