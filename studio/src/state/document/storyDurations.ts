/** Measures how long a work runs: all its scenes together, and the longest path that a viewer can take. */
import type { PloqChapter, PloqConnection, PloqInteraction, PloqScene, PloqSnapshot } from '#schema';
import {
  type ChapterGraph,
  connectionsFrom,
  getChapterGraph,
  getWaysOut,
  leadsBack,
  listTimedHandles,
  sceneLength,
} from '#core';
import { type Budget, consumeBudget } from '#studio/connectivity/budget.ts';
import { atOnce, type Steps } from '#studio/platform/inPieces.ts';

export interface BlueprintDurations {
  totalDurationSeconds: number;
  maxPathDurationSeconds: number;
  formattedTotalDuration: string;
  formattedMaxPathDuration: string;
}

export function calculateBlueprintDurations(snapshot: PloqSnapshot | null, language = 'zh'): BlueprintDurations {
  return describeDurations(snapshot, atOnce(findLongestPath(snapshot)), language);
}

const chaptersOf = (snapshot: PloqSnapshot | null) => (Array.isArray(snapshot?.chapters) ? snapshot.chapters : []);

/** Returns the longest path in seconds. Runs in steps, since a large work takes long. */
export function* findLongestPath(snapshot: PloqSnapshot | null): Steps<number> {
  const ways: Way[] = [];
  for (const [index, chapter] of chaptersOf(snapshot).entries()) {
    const way = yield* measureChapter(chapter, index === 0);
    ways.push(way);
    if (way.toNext === -Infinity) break;
  }
  return ways.reduceRight((after, { v, toNext }) => Math.max(v, toNext + after), 0);
}

/** The longest path from a position, in seconds. */
interface Way {
  v: number;
  /** The longest path to a victory, after which the next chapter begins; -Infinity if there is none. */
  toNext: number;
}

/** Results by chapter. Paths are measured within a chapter, so edits of other chapters don't matter. */
const chapterWays = new WeakMap<PloqChapter, Way & { isFirst: boolean }>();

function* measureChapter(chapter: PloqChapter, isFirst: boolean): Steps<Way> {
  const known = chapterWays.get(chapter);
  if (known?.isFirst === isFirst) return known;
  const story = { graph: getChapterGraph(chapter), trace: createPathTrace() };
  const marked = chapter.scenes.filter(({ isEntry }) => isEntry);
  const entries = marked.length > 0 ? marked : chapter.scenes.slice(0, 1);
  let longest = NO_WAY;
  for (const scene of isFirst ? entries : entries.slice(0, 1))
    longest = longer(longest, 0, yield* measure(walkScene(story, scene, 0, 0)));
  chapterWays.set(chapter, { ...longest, isFirst });
  return longest;
}

export function describeDurations(
  snapshot: PloqSnapshot | null,
  longest: number,
  language: string,
): BlueprintDurations {
  const scenes = chaptersOf(snapshot).flatMap((chapter) => chapter.scenes);
  const total = scenes.reduce((sum, scene) => sum + lengthOf(scene), 0);
  return {
    totalDurationSeconds: toHundredths(total),
    maxPathDurationSeconds: toHundredths(longest),
    formattedTotalDuration: formatBlueprintDuration(total, language),
    formattedMaxPathDuration: formatBlueprintDuration(longest, language),
  };
}

const toHundredths = (seconds: number) => Math.round(seconds * 100) / 100;

/** Returns the scene's length in seconds; 0 while the length of its video isn't known. */
const lengthOf = (scene: PloqScene) => sceneLength(scene) ?? 0;

/** Crossing loops have too many paths to try them all. After this many steps, the longest found so far counts. */
const MAX_PATH_STEPS = 50_000;

export interface PathTrace {
  /** The positions on the current path, each with the number of its visit. */
  stack: Map<string, number>;
  openVisits: Set<number>;
  memo: Map<string, Measure>;
  budget: Budget;
  maxSteps: number;
}

function createPathTrace(maxSteps = MAX_PATH_STEPS): PathTrace {
  return {
    stack: new Map(),
    openVisits: new Set(),
    memo: new Map(),
    budget: { used: 0, incomplete: false },
    maxSteps,
  };
}

/**
 * The longest path from a position. A path ends where it loops back to an earlier visit. `cutAt` is the latest such
 * visit, 0 for none; the result holds only while that visit lasts.
 */
interface Measure extends Way {
  cutAt: number;
}

const NO_WAY: Measure = { v: 0, toNext: -Infinity, cutAt: 0 };

const longer = (best: Measure, seconds: number, below: Measure): Measure => ({
  v: Math.max(best.v, seconds + below.v),
  toNext: Math.max(best.toNext, seconds + below.toNext),
  cutAt: Math.max(best.cutAt, below.cutAt),
});

/** Marks a result that must not be cached: it holds only for the current path, or the search was cut short. */
const NEVER_AGAIN = Infinity;

/** A walk yields the walks that it needs and gets their results back: recursion could overflow the call stack. */
interface Walk extends Generator<Walk, Measure, Measure> {}

function* measure(walk: Walk): Steps<Measure> {
  const waiting: Walk[] = [];
  let current = walk;
  let step = current.next();
  while (true) {
    yield;
    if (!step.done) {
      waiting.push(current);
      current = step.value;
      step = current.next();
      continue;
    }
    const next = waiting.pop();
    if (!next) return step.value;
    current = next;
    step = current.next(step.value);
  }
}

interface Story {
  graph: ChapterGraph;
  trace: PathTrace;
}

function* walkScene(story: Story, scene: PloqScene, startIndex: number, offset: number): Walk {
  const duration = lengthOf(scene);
  const from = Math.min(duration, Math.max(0, offset));
  const key = [scene.id, startIndex, Math.round(from * 100)].join('\0');
  const known = enter(story.trace, key);
  if (known) return known;

  const connections = connectionsFrom(story.graph, scene.id);
  let best = NO_WAY;
  let canEnd = scene.endingType === 'victory';
  const handles = listTimedHandles(scene, duration).filter(({ at }) => at >= 0);
  for (let index = startIndex; index < handles.length; index++) {
    const { handle, at } = handles[index]!;
    const exit = connections.find(({ sourceHandle }) => sourceHandle === handle.id);
    const walk = exit && follow(story, exit, { origin: scene, resumeIndex: index + 1, resumeTime: at });
    if (!walk) continue;
    best = longer(best, at - from, yield walk);
    canEnd &&= leadsBack(story.graph, exit.target);
  }
  const end = canEnd ? { ...NO_WAY, toNext: 0 } : NO_WAY;
  return leave(story.trace, key, longer(best, duration - from, end));
}

/** Where the scene plays on after a choice that leads nowhere. */
interface Resumption {
  origin: PloqScene;
  resumeIndex: number;
  resumeTime: number;
}

/** Returns the walk through a connection; undefined if it leads out of the chapter. */
function follow(story: Story, { target }: PloqConnection, resumption: Resumption): Walk | undefined {
  const scene = story.graph.scenes.get(target);
  if (scene) return walkScene(story, scene, 0, 0);
  const interaction = story.graph.interactions.get(target);
  return interaction && walkInteraction(story, interaction, resumption);
}

/** Measures the longest path through an interaction. The choice itself counts as 0 s. */
function* walkInteraction(story: Story, interaction: PloqInteraction, resumption: Resumption): Walk {
  const { graph, trace } = story;
  const { origin, resumeIndex, resumeTime } = resumption;
  const scenePosition = leadsBack(graph, interaction.id) ? [origin.id, resumeIndex, resumeTime] : [];
  const key = ['interaction', interaction.id, ...scenePosition].join('\0');
  const known = enter(trace, key);
  if (known) return known;

  const { exits, timeout } = getWaysOut(graph, interaction);
  const walks = exits.map(({ connection }) =>
    connection ? follow(story, connection, resumption) : walkScene(story, origin, resumeIndex, resumeTime),
  );
  if (timeout) walks.push(follow(story, timeout, resumption));
  let best = NO_WAY;
  for (const walk of walks) if (walk) best = longer(best, 0, yield walk);
  return leave(trace, key, best);
}

/** Returns a position's result if it is known or no steps are left. Else the position is on the path until `leave`. */
function enter({ stack, openVisits, memo, budget, maxSteps }: PathTrace, key: string): Measure | undefined {
  const isAllowed = consumeBudget(budget, maxSteps);
  const visit = stack.get(key);
  if (visit !== undefined) return { ...NO_WAY, cutAt: visit };
  const known = memo.get(key);
  if (known && (known.cutAt === 0 || openVisits.has(known.cutAt))) return known;
  if (!isAllowed) return { ...NO_WAY, cutAt: NEVER_AGAIN };
  stack.set(key, budget.used);
  openVisits.add(budget.used);
  return undefined;
}

function leave({ stack, openVisits, memo }: PathTrace, key: string, measured: Measure): Measure {
  const visit = stack.get(key)!;
  stack.delete(key);
  openVisits.delete(visit);
  // A result with a loop back to here holds only for the current path, so it isn't cached.
  const result = measured.cutAt >= visit ? { ...measured, cutAt: NEVER_AGAIN } : measured;
  if (result.cutAt !== NEVER_AGAIN) memo.set(key, result);
  return result;
}

export function formatBlueprintDuration(seconds: number, language = 'zh'): string {
  const isChinese = language.startsWith('zh');
  if (!(seconds > 0)) return isChinese ? '0秒' : '0s';
  const whole = Math.round(seconds);
  const [h, m, s] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60, whole % 60];
  if (h === 0 && m === 0) return isChinese ? `${s}秒` : `${s}s`;
  if (h === 0) {
    if (s === 0) return isChinese ? `${m}分钟` : `${m}m`;
    return isChinese ? `${m}分${s}秒` : `${m}m ${s}s`;
  }
  const shown = s > 0 ? 3 : m > 0 ? 2 : 1;
  const parts = isChinese ? [`${h}小时`, `${m}分`, `${s}秒`] : [`${h}h`, `${m}m`, `${s}s`];
  return parts.slice(0, shown).join(isChinese ? '' : ' ');
}
