/** Checks a work for problems. The report only advises: it blocks neither edits nor saving. */
import {
  EndingTypeSchema,
  getSystemVariable,
  logicalAssetPath,
  type PloqChapter,
  type PloqConnection,
  type PloqSnapshot,
  type PloqVariable,
  stageVariableScope,
  type UniversalStageData,
} from '#schema';
import { canEndStory } from '#core';
import type { StoryNode } from '#studio/state/edits/connections.ts';
import { collectLocalAssetReferences } from '#studio/state/export/assetReferences.ts';
import { withoutUnreachable } from '#studio/state/export/buildPayload.ts';
import { validateLoadingScreenHealth } from '#studio/state/export/loadingScreen.ts';
import { findMissingFiles } from '#studio/state/files/missingFiles.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { findReferencedAssets } from '../assets/assets.ts';
import { connectionsOf } from '../graph/topology.ts';
import { unofferedWarnings } from '../graph/unofferedExits.ts';
import { variablesNamedIn } from '../variables/references.ts';
import { describeBreach } from '../variables/variables.ts';

export interface HealthIssue {
  /**
   * One `error` is enough to make `passed` false; a `warn` never does.
   */
  severity: 'error' | 'warn';
  message: string;
  chapterIndex?: number;
  /** A node, a chapter, an entity of the loading screen, a variable or a prop. */
  nodeId?: string;
}

/**
 * Runs the checks one after another and joins their issues in that order. Issues found inside a
 * chapter get its index here, so the checks for a single chapter need not know it. Global
 * connections and variables belong to no chapter, and their issues have no index.
 */
export async function validateProjectHealth({
  getSnapshot,
  projectRoot,
}: StudioExecutionContext): Promise<{ passed: boolean; issues: HealthIssue[] }> {
  const snapshot = getSnapshot();
  const { chapters, main, variables } = snapshot;
  const issues: HealthIssue[] = [
    ...validateLoadingScreenHealth(snapshot),
    ...chapters.flatMap((chapter, chapterIndex) =>
      [
        ...looseEnds(chapter.connections, [chapter]),
        ...checkScenes(snapshot, chapter),
        ...checkExits(snapshot, chapter),
      ].map((issue) => ({ ...issue, chapterIndex })),
    ),
    ...looseEnds(main.globalConnections, chapters),
    ...variables.importantInfo.flatMap((variable) => [...checkBounds(variable)]),
    ...checkReferences(snapshot),
    ...(await checkFiles(snapshot, projectRoot)),
  ];
  return { passed: issues.every(({ severity }) => severity !== 'error'), issues };
}

const warn = (nodeId: string, message: string): HealthIssue => ({ severity: 'warn', message, nodeId });

/** Finds missing files that would make an export fail. */
async function checkFiles(snapshot: PloqSnapshot, projectRoot: string): Promise<HealthIssue[]> {
  // Unreachable nodes are removed first, so a file that only they use gives no error.
  const missing = await findMissingFiles(projectRoot, collectLocalAssetReferences(withoutUnreachable(snapshot)));
  // Looking up who uses which file is done only when something is missing.
  const assets = missing.length > 0 ? findReferencedAssets(snapshot) : [];
  return missing.map((file) => {
    // `missing` holds logical paths, so the asset's path is brought to that form before comparing.
    // When no asset matches, the issue is still reported, but without users or a place.
    const { usedBy = [] } = assets.find(({ path }) => logicalAssetPath(path) === file) ?? {};
    // The first use inside a chapter gives the place to jump to. Uses with a negative index have
    // no chapter, yet their names still appear in the message.
    const place = usedBy.find(({ chapterIndex }) => chapterIndex >= 0);
    // A node that uses the file twice, say as video and as music, is named once.
    const names = new Set(usedBy.map(({ nodeName }) => nodeName));
    const users = names.size > 0 ? `（用于 ${[...names].join('、')}）` : '';
    return {
      severity: 'error',
      message: `素材文件不在工程里，导出会失败: ${file}${users}`,
      ...(place && { chapterIndex: place.chapterIndex, nodeId: place.nodeId }),
    };
  });
}

/**
 * The caller decides where an end may lie: a chapter's own connections must stay within that
 * chapter, while global ones may join nodes of different chapters. A connection with both ends
 * unknown gives two errors.
 */
function* looseEnds(connections: readonly PloqConnection[], chapters: readonly PloqChapter[]): Generator<HealthIssue> {
  const ids = new Set(chapters.flatMap(({ scenes, interactions }) => [...scenes, ...interactions].map(({ id }) => id)));
  for (const { source, target } of connections) {
    if (!ids.has(source)) yield { severity: 'error', message: `连线源节点不存在: ${source}` };
    if (!ids.has(target)) yield { severity: 'error', message: `连线目标节点不存在: ${target}` };
  }
}

function* checkScenes(snapshot: PloqSnapshot, chapter: PloqChapter): Generator<HealthIssue> {
  const connections = connectionsOf(snapshot, chapter);
  // One incoming connection is enough to count as reached, wherever it starts. If nothing leads to
  // b and b leads to c, only b gets the warning.
  const reached = new Set(connections.map(({ target }) => target));
  for (const scene of chapter.scenes) {
    const { id, label, videoAssetId, isEntry, endingStage } = scene;
    const name = label || id;
    if (!videoAssetId) yield warn(id, `场景节点 [${name}] 未关联视频素材`);
    if (!isEntry && !reached.has(id)) yield warn(id, `场景节点 [${name}] 为不可达孤儿节点`);
    // Lists the ending slots that hold at least one entity, joined with a slash. A scene whose
    // ending stages are all empty gets no warning about them.
    const dressed = EndingTypeSchema.options.filter((slot) => endingStage?.[slot]?.entities.length).join('/');
    if (dressed && !canEndStory(snapshot, scene)) {
      yield warn(
        id,
        `场景 [${name}] 有后续连线（非终点），其结局结算舞台（${dressed}）上的贴片不会在正常播放中出现；播放期可见的线索/文字请放在交互节点舞台`,
      );
    }
  }
}

/**
 * The warnings come as plain text, so the name and id of the node are added here.
 */
const checkExits = (snapshot: PloqSnapshot, { interactions }: PloqChapter): HealthIssue[] =>
  interactions.flatMap((node) =>
    unofferedWarnings(snapshot, node).map((message) => warn(node.id, `交互 [${node.label || node.id}] ${message}`)),
  );

function* checkBounds(variable: PloqVariable): Generator<HealthIssue> {
  const { name, displayName, min, max } = variable;
  const subject = `变量 [${displayName || name}]`;
  // Compared with undefined, since 0 is a real limit. A minimum of 5 with a maximum of 3 is an
  // error; equal limits pass.
  if (min !== undefined && max !== undefined && min > max) {
    yield { severity: 'error', message: `${subject} 取值约束 min(${min}) > max(${max})`, nodeId: name };
  }
  // Independent of the check above, so one variable can give both an error and a warning.
  const breach = describeBreach(variable);
  const advice = '运行期写入会被钳制，请用 variables.updateVariable 修正初始值或约束（max 传 null 清除）';
  if (breach) yield warn(name, `${subject} ${breach}；${advice}`);
}

/**
 * Answers two questions in one walk over all stages: which names lead nowhere, and which global
 * variables or props are used by a single node.
 */
function checkReferences({ chapters, variables }: PloqSnapshot): HealthIssue[] {
  const shownNames = new Map([
    ...variables.props.map(({ id }) => [id, id] as const),
    ...variables.importantInfo.map(({ name, displayName }) => [name, displayName || name] as const),
  ]);
  // Filled by `checkStage` as a side effect while it looks for dead names. It is complete only
  // after each chapter has been walked.
  const users = new Map<string, Set<string>>();

  function* checkStage({ id, label }: StoryNode, stage: UniversalStageData | undefined) {
    const localNames = stage?.localVariables.map(({ name }) => name) ?? [];
    for (const { outputId, kind, written } of namedOnExits(stage)) {
      // The lookup goes by the name without its scope, while the message quotes the reference as
      // it was written, so that the author can find it.
      const { name } = stageVariableScope(written);
      if (shownNames.has(name)) users.set(name, (users.get(name) ?? new Set<string>()).add(id));
      else if (!localNames.includes(name) && !getSystemVariable(name)) {
        yield warn(
          id,
          `节点 [${label || id}] 出口 ${outputId} 的${kind}引用了失效变量「${written}」（全局/道具/局部均不存在）；请改用真实 key/prop-id 或删除该${kind}`,
        );
      }
    }
    for (const entity of stage?.entities ?? []) {
      // An entity that names the same variable several times is checked once, so it gives one
      // warning.
      for (const written of new Set(variablesNamedIn(entity))) {
        const { name } = stageVariableScope(written);
        if (shownNames.has(name)) users.set(name, (users.get(name) ?? new Set<string>()).add(id));
        else if (!localNames.includes(name) && !getSystemVariable(name)) {
          yield warn(
            id,
            `节点 [${label || id}] 的贴片「${entity.name}」引用了失效变量「${written}」，观众看不到它的值；请改用真实变量或删除贴片`,
          );
        }
      }
    }
  }

  function* checkChapter({ interactions, scenes }: PloqChapter) {
    for (const node of interactions) {
      yield* checkStage(node, node.stage);
      for (const { name } of node.stage?.localVariables ?? []) {
        // Only a local variable that shares its name with a global variable or a prop goes on to
        // the warning.
        if (!shownNames.has(name)) continue;
        yield warn(
          node.id,
          `交互 [${node.label || node.id}] 局部变量「${name}」与全局变量/道具同名；舞台裸名会静默解析到局部，引用全局请显式写 global:${name}`,
        );
      }
    }
    for (const scene of scenes) {
      // The slots are all checked under the scene's id, so a variable used on two ending stages of
      // one scene still counts as used by one node.
      for (const slot of EndingTypeSchema.options) yield* checkStage(scene, scene.endingStage?.[slot]);
    }
  }

  // `Array.from` runs each generator to its end, which also fills `users`. This must stay before
  // `usedOnce`, which would otherwise see an empty map.
  const issues = chapters.flatMap((chapter, chapterIndex) =>
    Array.from(checkChapter(chapter), (issue) => ({ ...issue, chapterIndex })),
  );
  const advice =
    '若只是本画面内的计数/缓冲/开关，改用 stage_addLocalVariable 建局部变量（确需跨场景/进存档/结局条件读取则保留全局）';
  // Counts nodes, not references: five uses on one node are still one. A variable that no node
  // uses never enters the map and gets no warning here.
  const usedOnce = [...users].filter(([, nodeIds]) => nodeIds.size === 1);
  return [
    ...issues,
    ...usedOnce.map(([name]) => warn(name, `全局变量 [${shownNames.get(name)}] 仅被单个节点引用；${advice}`)),
  ];
}

/**
 * Brings conditions and effects into one shape, so that `checkStage` can treat them alike. Entries
 * with an empty variable name are dropped and so are not reported as dead references.
 */
const namedOnExits = (stage: UniversalStageData | undefined) =>
  (stage?.outputs ?? [])
    .flatMap(({ id: outputId, requiredConditions, variableEffects }) => [
      ...requiredConditions.map(({ variableName }) => ({ outputId, kind: '条件', written: variableName })),
      ...variableEffects.map(({ variableName }) => ({ outputId, kind: '效果', written: variableName })),
    ])
    .filter(({ written }) => written !== '');
