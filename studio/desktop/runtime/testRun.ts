import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * A run under test has no user and, by default, no screen. The environment names its folder, which holds answers for
 * the chooser dialogs and a list of what would have been opened outside. Packaged builds ignore it.
 */
export interface TestRun {
  folder: string;
  /** For benchmarks and for watching a test. */
  hasScreen: boolean;
  /** Takes the next answer from "choices.json". Empty means "cancelled". */
  nextChoice(): string[];
  /** Adds a line to "opened.txt". */
  note(line: string): void;
}

export function findTestRun(isPackaged: boolean): TestRun | null {
  const folder = process.env.VANTORO_TEST_RUN;
  if (isPackaged || !folder) return null;
  const choices = join(folder, 'choices.json');
  return {
    folder,
    hasScreen: process.env.VANTORO_TEST_SCREEN === '1',
    nextChoice() {
      const [next, ...rest] = JSON.parse(readFileSync(choices, 'utf8')) as (string | string[] | null)[];
      writeFileSync(choices, JSON.stringify(rest));
      return [next ?? []].flat();
    },
    note: (line) => appendFileSync(join(folder, 'opened.txt'), `${line}\n`),
  };
}
