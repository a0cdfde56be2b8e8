/** Mentions of chapters, nodes, variables and props. */
import { readExits, sceneLength } from '#core';
import type { PloqScene } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { isScene } from '#studio/state/edits/connections.ts';
import { getChapter, listChapters, SCENE_ROLE_GUIDANCE, summarizeSceneSemantics } from '../graph/reading.ts';
import { connectionsOf, outgoingBySource } from '../graph/topology.ts';
import { findUsages, listAll } from '../variables/variables.ts';
import { withMentionKeys } from './keys.ts';
import { describedAs, firstThose, matching, type MentionProvider, noted, orElse } from './provider.ts';

/**
 * Gives an empty text if there are no exits, which lets `ChapterMentionProvider` put "无" in its
 * place. The search passes a blank as separator to get plain words.
 */
const namesOf = (exits: readonly { name: string }[], separator = ' / ') =>
  exits.map(({ name }) => name).join(separator);

export const ChapterMentionProvider: MentionProvider<{ chapterIndex: number }> = {
  id: 'chapter',
  title: '章节结构大纲',

  async search(query, context) {
    // Adds what `withMentionKeys` and `matching` work with: `id` and `name` for the key, `texts`
    // for the search. The key rests on the unit's id and the label, not on the chapter's position.
    const chapters = listChapters(context).chapters.map((chapter) => ({
      ...chapter,
      id: chapter.unitId,
      name: chapter.label,
      texts: [chapter.title, chapter.label],
    }));
    // The candidate itself refers to the chapter by index, so `resolve` describes the chapter that
    // stands at this position when it runs.
    return matching(withMentionKeys(chapters), query).map((chapter) => ({
      id: `chapter:${chapter.index}`,
      label: `${chapter.label} - ${chapter.title}`,
      description: translate(
        'agent.mention.chapter_facts',
        '包含 {scenes} 个场景, {interactions} 个交互, {connections} 条连线',
        {
          scenes: chapter.scenesCount,
          interactions: chapter.interactionsCount,
          connections: chapter.connectionsCount,
        },
      ),
      kind: 'chapter',
      insertText: `@chapter/${chapter.key}`,
      payloadRef: { chapterIndex: chapter.index },
    }));
  },

  async resolve({ payloadRef }, context) {
    const chapter = getChapter(payloadRef.chapterIndex, context);
    // Without a suggested mount the text says that the main line has forked, and asks for a
    // particular open end.
    const { entryScene: entry, suggestedConnectFrom: mount } = chapter;
    // Each scene gives two lines, so three scenes make six entries here. That's why the heading
    // below counts `chapter.scenes` and not this list. An empty summary drops its colon as well.
    const scenes = chapter.scenes.flatMap((scene) => [
      `- 场景 [${scene.label}] (${scene.duration}秒 · ${scene.roleLabel} · 出边 ${scene.outgoingConnectionCount})${scene.summary && `: ${scene.summary}`}`,
      `  - 结束配置 endingType=${scene.endingType}：${scene.endingBehavior}`,
    ]);
    const interactions = chapter.interactions.map(
      ({ label, prompt, exits }) => `- 交互 [${label}]：${prompt || '请选择'} (舞台出口: ${namesOf(exits) || '无'})`,
    );
    return describedAs('chapter', `章节: ${chapter.label}`, [
      `### 引用章节：${chapter.label} - ${chapter.title}`,
      '',
      `**角色说明**：${SCENE_ROLE_GUIDANCE}`,
      '',
      `**章节开始节点**：${entry ? `[${entry.label}] (${entry.id})` : '未标记 isEntry'}`,
      `**建议续写挂载点**：${mount ? `[${mount.label}] (${mount.id} / ${mount.handleId})` : '主线已分叉，需指定具体开放末端'}`,
      '',
      `**场景清单 (${chapter.scenes.length})**：`,
      ...orElse(scenes, '（空）'),
      '',
      `**交互选择支 (${interactions.length})**：`,
      ...orElse(interactions, '（空）'),
      '',
      `**总连线数量**：${chapter.connections.length} 条`,
    ]);
  },
};

/**
 * Makes just the visible half of a scene's offer; `search` adds the id, name and search texts.
 * `where` is the chapter's label, or a word for the current chapter.
 */
function sceneOffer(
  scene: PloqScene,
  { sceneRole, roleLabel }: ReturnType<typeof summarizeSceneSemantics>,
  where: string,
) {
  const { label: name, videoAssetId } = scene;
  const media = videoAssetId
    ? translate('agent.mention.scene_media', '素材: {path}', { path: videoAssetId })
    : translate('agent.mention.no_media', '无素材');
  // Translation keys are written with an underscore, role names with a hyphen. Only the first
  // hyphen is replaced. The role's own label goes along as the second argument, like the default
  // texts in the other calls.
  const role = translate(`agent.mention.${sceneRole.replace('-', '_')}`, roleLabel);
  // A scene whose length isn't known is shown with 0 seconds.
  return {
    label: translate('agent.mention.scene', '场景·{name} ({role})', { name, role }),
    description: translate('agent.mention.scene_facts', '{where} · 时长 {seconds}s · {media}', {
      where,
      seconds: sceneLength(scene) ?? 0,
      media,
    }),
  };
}

export const SceneMentionProvider: MentionProvider<{ chapterIndex: number; nodeId: string }> = {
  id: 'scene',
  title: '场景 / 交互节点',

  async search(query, context) {
    const snapshot = context.getSnapshot();
    const active = context.getActiveChapterIndex();
    const nodes = snapshot.chapters.flatMap((chapter, chapterIndex) => {
      // Built once for each chapter and passed to every scene's summary, so the connections aren't
      // gone through again for each scene.
      const outgoing = outgoingBySource(connectionsOf(snapshot, chapter));
      const where = chapterIndex === active ? translate('agent.mention.here', '当前章节') : chapter.label;
      return [...chapter.scenes, ...chapter.interactions].map((node) => {
        const { id, label: name } = node;
        // The two kinds of nodes are searched by different texts: a scene also by its summary and
        // video, an interaction also by its prompt and the names of its exits.
        const shown = isScene(node)
          ? {
              ...sceneOffer(node, summarizeSceneSemantics(snapshot, node, outgoing), where),
              texts: [name, id, node.summary, node.videoAssetId],
            }
          : {
              label: translate('agent.mention.interaction', '交互·{name}', { name }),
              description: translate('agent.mention.options', '{where} · 选项: {options}', {
                where,
                options: namesOf(readExits(node)),
              }),
              texts: [name, id, node.choicePrompt, namesOf(readExits(node), ' ')],
            };
        return { id, name, chapterIndex, ...shown };
      });
    });
    // Nodes of all chapters get their keys together, so that equal names in different chapters can
    // be told apart. The active chapter's nodes are then moved to the front, before the query is
    // applied.
    const ordered = firstThose(withMentionKeys(nodes), ({ chapterIndex }) => chapterIndex === active);
    return matching(ordered, query).map(({ id, key, label, description, chapterIndex }) => ({
      id: `scene:${id}`,
      label,
      description,
      kind: 'scene',
      insertText: `@scene/${key}`,
      payloadRef: { chapterIndex, nodeId: id },
    }));
  },

  async resolve(candidate, context) {
    // The chapter index in the payload saves a search through the whole work, but the node is
    // looked for in that chapter alone.
    const { chapterIndex, nodeId } = candidate.payloadRef;
    const chapter = getChapter(chapterIndex, context);
    const home = `- 所属章节：${chapter.label} (${chapter.title})`;
    const scene = chapter.scenes.find(({ id }) => id === nodeId);
    if (scene) {
      // Counts only the connections listed for this chapter.
      const incoming = chapter.connections.filter(({ target }) => target === nodeId).length;
      return describedAs('scene', `场景: ${scene.label}`, [
        `### 🎬 场景节点：${scene.label} (${nodeId})`,
        '',
        home,
        `- 剧情梗概：${scene.summary || '未填写'}`,
        `- 关联视频：${scene.videoAssetId || '（未设置）'}`,
        `- 节点时长：${scene.duration} 秒`,
        `- 开始节点：${scene.isEntry ? '是 (章节播放入口)' : '否'}`,
        `- 拓扑角色：${scene.roleLabel}`,
        `- 结束配置 endingType=${scene.endingType}：${scene.endingBehavior}`,
        `- 角色说明：${SCENE_ROLE_GUIDANCE}`,
        `- 入度连线数：${incoming}，出度连线数：${scene.outgoingConnectionCount}`,
      ]);
    }
    const interaction = chapter.interactions.find(({ id }) => id === nodeId);
    // Reached if the id belongs to neither a scene nor an interaction of the chapter, for example
    // after the node was deleted.
    if (!interaction) return noted(candidate, `节点 ${nodeId} 数据不存在`);
    const { label, prompt, timeoutSeconds } = interaction;
    const exits = interaction.exits.map(({ name, id }) => `- 出口 [${name}] (ID: ${id})`);
    // Used only if the timeout isn't positive: 5 gives "5秒", 0 the automatic branching, and a
    // negative number such as -1 the endless wait.
    const unlimited = timeoutSeconds === 0 ? '自动分流（不显示选项，直接走第一个条件成立的出口）' : '无限等待';
    return describedAs('scene', `交互: ${label}`, [
      `### 🔘 交互选择节点：${label} (${nodeId})`,
      '',
      home,
      `- 提示文案：${prompt}`,
      `- 倒计时：${timeoutSeconds > 0 ? `${timeoutSeconds}秒` : unlimited}`,
      '**舞台出口**：',
      ...orElse(exits, '（无）'),
    ]);
  },
};

/**
 * Set for the single line that an item resolves to. It must stay behind the spread of `noted` in
 * `resolve`, so that it wins over an estimate from there.
 */
const ITEM_TOKENS = 20;

export const VarsMentionProvider: MentionProvider<{ key: string; type: string }> = {
  id: 'vars',
  title: '全局变量与道具',

  async search(query, context) {
    const { variables, items } = listAll(context);
    const entries = [
      ...variables.map(({ key, displayName, type, defaultValue, description }) => ({
        id: key,
        // The panel makes random keys: authors know their variables by the display name.
        name: displayName,
        texts: [key, displayName, description],
        type: 'variable',
        label: translate('agent.mention.variable', '变量: {name} ({type})', { name: displayName, type }),
        facts: [
          displayName !== key && key,
          translate('agent.mention.initial', '默认值: {value}', { value: JSON.stringify(defaultValue) }),
          description,
        ],
      })),
      ...items.map(({ id, name, description }) => ({
        id,
        name,
        texts: [name, id],
        type: 'item',
        label: translate('agent.mention.item', '道具: {name}', { name }),
        facts: [translate('agent.mention.item_id', '道具 ID: {id}', { id }), description],
      })),
    ];
    // Two different keys meet here: `key` is the one in the mention, while the payload's `key`
    // holds the variable's own key or the item's id. `resolve` needs the latter. Facts that are
    // false or empty, such as a key equal to the display name, are dropped.
    return matching(withMentionKeys(entries), query).map(({ id, key, type, label, facts }) => ({
      id: `${type === 'item' ? 'item' : 'var'}:${id}`,
      label,
      description: facts.filter(Boolean).join(' · '),
      kind: 'vars',
      insertText: `@vars/${key}`,
      payloadRef: { key: id, type },
    }));
  },

  async resolve(candidate, context) {
    const { key, type } = candidate.payloadRef;
    // An item isn't looked up again: its text is made from the candidate's label alone.
    if (type === 'item')
      return { ...noted(candidate, `### 🎒 道具：${candidate.label}`), estimatedTokens: ITEM_TOKENS };
    const { variables } = listAll(context);
    // If the variable no longer exists, its key takes the place of the name, and the nodes that
    // still use it are listed all the same.
    const { displayName = key } = variables.find((variable) => variable.key === key) ?? {};
    // A sticker that uses the variable is given by its name, any other use by the text of the
    // option and its role.
    const uses = findUsages(key, context).map(
      ({ interactionLabel, optionText, entityName, usageType }) =>
        `- 节点 [${interactionLabel}] (${usageType === 'sticker' ? `贴片: ${entityName}` : `选项: ${optionText}, 角色: ${usageType}`})`,
    );
    return describedAs('vars', `变量: ${displayName}`, [
      `### 📊 全局变量：${displayName}`,
      '',
      `- 键名：${key}`,
      `- 引用位置数：${uses.length} 处`,
      ...orElse(uses, '（暂无节点引用）'),
    ]);
  },
};
