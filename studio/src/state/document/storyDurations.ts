/** How long a work runs: all its scenes together, and the longest way that a player can take through them. */
import { pickEntryScene, type PloqChapter, type PloqConnection, type PloqScene, type PloqSnapshot } from '#schema';
import { listTimedHandles, sceneLength } from '#core';
import { type Budget, consumeBudget } from '#studio/connectivity/budget.ts';
import {
  type ChapterGraph,
  connectionsFrom,
  getChapterGraph,
  getWaysOut,
  leadsBack,
} from '#studio/connectivity/chapterGraph.ts';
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

/** In seconds. Takes its time in a large work. */
export function* findLongestPath(snapshot: PloqSnapshot | null): Steps<number> {
  const chapters = chaptersOf(snapshot);
  const opening = chapters[0]?.scenes ?? [];
  const entries = opening.filter(({ isEntry }) => isEntry);
  const trace = createPathTrace();
  let longest = 0;
  for (const scene of entries.length > 0 ? entries : opening.slice(0, 1)) {
    const path = yield* measure(walkScene({ chapters, trace }, 0, scene, 0, 0));
    longest = Math.max(longest, path.v);
  }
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

/** In seconds; 0 while the length of the scene's video isn't known. */
const lengthOf = (scene: PloqScene) => sceneLength(scene) ?? 0;

/** Where loops cross, the ways through them can't all be walked: the longest found within so many steps counts. */
const MAX_PATH_STEPS = 50_000;

export interface PathTrace {
  /** The positions on the way to the present one, each with the number of its visit. */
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
 * The longest way on from a position, in seconds. Where it would have come back to a position on the way here, it was cut,
 * and the measure holds for as long as that visit lasts; `cutAt` is the latest such visit, 0 for none.
 */
interface Measure {
  v: number;
  cutAt: number;
}

/** Marks a measure that must not be remembered, since it holds only on the present way. */
const NEVER_AGAIN = Infinity;

interface PathResult {
  v: number;
  /** False when a loop or the budget cut the way short. */
  ok: boolean;
}

/** Yields the walks on which it depends and is handed their measures, so that long stories don't exhaust the call stack. */
interface Walk extends Generator<Walk, Measure, Measure> {}

function* measure(walk: Walk): Steps<PathResult> {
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
    const { v, cutAt } = step.value;
    const next = waiting.pop();
    if (!next) return { v, ok: cutAt === 0 };
    current = next;
    step = current.next(step.value);
  }
}

interface Story {
  chapters: readonly PloqChapter[];
  trace: PathTrace;
}

function* walkScene(story: Story, chapterIndex: number, scene: PloqScene, startIndex: number, offset: number): Walk {
  const chapter = story.chapters[chapterIndex];
  if (!chapter) return { v: 0, cutAt: 0 };
  const duration = lengthOf(scene);
  const from = Math.min(duration, Math.max(0, offset));
  const key = [chapterIndex, scene.id, startIndex, Math.round(from * 100)].join('\0');
  const known = enter(story.trace, key);
  if (known) return known;

  const graph = getChapterGraph(chapter);
  const connections = connectionsFrom(graph, scene.id);
  let best = 0;
  let cutAt = 0;
  const handles = listTimedHandles(scene, duration).filter(({ at }) => at >= 0);
  for (let index = startIndex; index < handles.length; index++) {
    const { handle, at } = handles[index]!;
    const exit = connections.find(({ sourceHandle }) => sourceHandle === handle.id);
    const resumption = { origin: scene, resumeIndex: index + 1, resumeTime: at };
    const walk = exit && follow(story, chapterIndex, graph, exit, resumption);
    if (!walk) continue;
    const below = yield walk;
    best = Math.max(best, at - from + below.v);
    cutAt = Math.max(cutAt, below.cutAt);
  }
  let toEnd = duration - from;
  const nextEntry = scene.endingType === 'victory' ? pickEntryScene(story.chapters[chapterIndex + 1]) : undefined;
  if (nextEntry) {
    const below = yield walkScene(story, chapterIndex + 1, nextEntry, 0, 0);
    toEnd += below.v;
    cutAt = Math.max(cutAt, below.cutAt);
  }
  return leave(story.trace, key, { v: Math.max(best, toEnd), cutAt });
}

/** Where a scene goes on after an interaction that leads nowhere else. */
interface Resumption {
  origin: PloqScene;
  resumeIndex: number;
  resumeTime: number;
}

/** Nothing when the connection leads out of the chapter. */
function follow(
  story: Story,
  chapterIndex: number,
  { scenes, interactions }: ChapterGraph,
  { target }: PloqConnection,
  resumption: Resumption,
): Walk | undefined {
  const scene = scenes.get(target);
  if (scene) return walkScene(story, chapterIndex, scene, 0, 0);
  return interactions.has(target) ? walkInteraction(story, chapterIndex, target, resumption) : undefined;
}

/** The choice itself takes no time. */
function* walkInteraction(story: Story, chapterIndex: number, interactionId: string, resumption: Resumption): Walk {
  const chapter = story.chapters[chapterIndex];
  if (!chapter) return { v: 0, cutAt: 0 };
  const graph = getChapterGraph(chapter);
  const interaction = graph.interactions.get(interactionId);
  if (!interaction) return { v: 0, cutAt: 0 };
  const { origin, resumeIndex, resumeTime } = resumption;
  const scenePosition = leadsBack(graph, interactionId) ? [origin.id, resumeIndex, resumeTime] : [];
  const key = [chapterIndex, 'interaction', interactionId, ...scenePosition].join('\0');
  const known = enter(story.trace, key);
  if (known) return known;

  const { exits, timeout } = getWaysOut(graph, interaction);
  const walks = exits.map(({ connection }) =>
    connection
      ? follow(story, chapterIndex, graph, connection, resumption)
      : walkScene(story, chapterIndex, origin, resumeIndex, resumeTime),
  );
  if (timeout) walks.push(follow(story, chapterIndex, graph, timeout, resumption));
  let v = 0;
  let cutAt = 0;
  for (const walk of walks) {
    if (!walk) continue;
    const below = yield walk;
    v = Math.max(v, below.v);
    cutAt = Math.max(cutAt, below.cutAt);
  }
  return leave(story.trace, key, { v, cutAt });
}

/** Enters a position, and gives its measure when that is known already. Else the position counts as open until it is left. */
function enter({ stack, openVisits, memo, budget, maxSteps }: PathTrace, key: string): Measure | undefined {
  const isAllowed = consumeBudget(budget, maxSteps);
  const visit = stack.get(key);
  if (visit !== undefined) return { v: 0, cutAt: visit };
  const known = memo.get(key);
  if (known && (known.cutAt === 0 || openVisits.has(known.cutAt))) return known;
  if (!isAllowed) return { v: 0, cutAt: NEVER_AGAIN };
  stack.set(key, budget.used);
  openVisits.add(budget.used);
  return undefined;
}

function leave({ stack, openVisits, memo }: PathTrace, key: string, { v, cutAt }: Measure): Measure {
  const visit = stack.get(key)!;
  stack.delete(key);
  openVisits.delete(visit);
  // From elsewhere, a loop through this position may be entered at another of its scenes and be longer or shorter.
  const result = { v, cutAt: cutAt >= visit ? NEVER_AGAIN : cutAt };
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
