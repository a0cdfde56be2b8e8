/*
 * Checks that `canEndStory`, which judges a work without playing it, agrees with what
 * `StoryRunner` does when it plays the same work. Each table row describes a small chapter around
 * the scene `film`, with connections written as "source handle target". The test builds and
 * ingests it, then holds both answers against the row's expected value.
 */
import { expect, test } from 'vitest';
import { canEndStory } from '#core';
import { ingestPloqEntries } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { StoryRunner } from './runner.ts';

const handles = (...times: [id: string, timestamp: number][]) =>
  times.map(([id, timestamp]) => ({ id, timestamp, label: id }));
/**
 * The string is split into characters: 'xy' gives the exits x and y, an empty one gives none. With
 * the default of -1 the runner sets no countdown; with 0 it settles the question without showing
 * it.
 */
const ask = (id: string, exits: string, timeoutSeconds = -1, requiredConditions: object[] = []) =>
  buildInteraction(id, {
    timeoutSeconds,
    stage: { outputs: Array.from(exits, (exit) => ({ id: exit, name: exit, requiredConditions })) },
  });
const locked = [{ variableName: 'keys', operator: '>=', value: 1 }];

/** Plays the chapter once for each way to answer, and tells whether the story has ended at the film's end. */
function endsAtFilm(work: ReturnType<typeof ingestPloqEntries>): boolean {
  // One answer that ends at the film is enough. `undefined` stands for a viewer who stays silent
  // and lets the countdown run out.
  return ['x', 'y', undefined].some((answer) => {
    const runner = new StoryRunner(work, { onEvent: () => undefined });
    runner.start();
    // The limit matters where an answer isn't on offer or no countdown runs, since the runner then
    // stays at the question.
    for (let step = 0; step < 9 && runner.view?.kind !== 'ending'; step++) {
      if (runner.view?.kind === 'scene') runner.mediaEnded();
      else if (answer) runner.takeExit(answer, 'stage');
      else runner.tick(60);
    }
    // The scene `next` can end the story too, so the ending's node has to be compared.
    return runner.view?.kind === 'ending' && runner.view.node.id === 'film';
  });
}

// In 'one answer returns', x leads to `next`, but y has no connection, so the film resumes behind
// `mid` and ends there: true.
test.each<[string, boolean, string[], object[]?, ReturnType<typeof handles>?]>([
  ['nothing leads on', true, []],
  ['the end leads on', false, ['film end next']],
  ['the end leads on, with an id and a time from elsewhere', false, ['film out next'], [], handles(['out', 10.04])],
  ['an exit behind the end is never reached', true, ['film out next'], [], handles(['out', 11])],
  ['the film is left midway', false, ['film mid next']],
  ['one answer returns', true, ['film mid q', 'q option-x next'], [ask('q', 'xy')]],
  ['each answer leads on', false, ['film mid q', 'q option-x next', 'q option-y next'], [ask('q', 'xy')]],
  ['each answer returns, but the end leads on', false, ['film mid q', 'film end next'], [ask('q', 'xy')]],
  ['only the time-out leads on', true, ['film mid q', 'q timeout next'], [ask('q', 'x', 5)]],
  ['the time-out takes the only answer', false, ['film mid q', 'q option-x next'], [ask('q', 'x', 5)]],
  ['the time-out finds no exit open', true, ['film mid q', 'q option-x next'], [ask('q', 'x', 5, locked)]],
  ['nobody is asked, and no exit is open', true, ['film mid q', 'q option-x next'], [ask('q', 'x', 0, locked)]],
  ['a second question returns', true, ['film mid q', 'q option-x p'], [ask('q', 'x'), ask('p', 'xy')]],
  ['a page is shown for a while', true, ['film mid q'], [ask('q', '', 5)]],
])('%s: the story can end there is %s, as it plays', (_, canEnd, lines, interactions = [], exits) => {
  const film = { isEntry: true, totalDuration: 10, handles: exits ?? handles(['mid', 5], ['end', 10]) };
  const connections = lines.map((line) => buildConnection(...(line.split(' ') as [string, string, string])));
  const chapter = buildChapter({ scenes: [buildScene('film', film), buildScene('next')], interactions, connections });
  const work = ingestPloqEntries(buildWork({ chapters: [chapter] }));
  // Compared as a pair, a failure shows which of the two differs.
  expect([canEndStory(work, work.chapters[0]!.scenes[0]!), endsAtFilm(work)]).toEqual([canEnd, canEnd]);
});
