/*
 * Declares the operations that read and edit the story graph: chapters, scenes, interactions, the
 * connections between them and their layout. Each entry joins a Zod schema, whose descriptions
 * tell the calling model how to fill the fields, to a function from a neighbouring module that
 * does the work on the given context. Where an entry has toModel, the result of execute passes
 * through it to get a form for the model. Schemas and texts that several operations need are
 * shared constants, so changing one changes each operation that uses it.
 */
import { readExits } from '#core';
import { z } from 'zod';
import {
  CoverScaleModeSchema,
  EndingTypeSchema,
  PloqCanvasPositionSchema,
  PloqChapterSchema,
  PloqConditionSchema,
  PloqSceneSchema,
} from '#schema';
import { defineStudioApi, type StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { GUIDE_NOTE } from '../help/catalog.ts';
import { startItem } from '../parameters.ts';
import { variableEffectSchema } from '../variables/references.ts';
import { withoutDefaults } from '../withoutDefaults.ts';
import { batchCreateStoryBranch } from './batch.ts';
import { normalizeBatchCreateStoryBranchInput } from './batchInput.ts';
import { createChapter, deleteChapter, updateChapter } from './chapters.ts';
import { createInteraction, createScene, suggestPlacement } from './creating.ts';
import { connectNodes, deleteNodes, disconnectNodes, formatChapterLayout, updateNode } from './editing.ts';
import { chapterForModel, chapterPart, describeExit, nodeForModel } from './forModel.ts';
import { updateInteractionOptions } from './options.ts';
import { getChapter, getNode, listChapters, listEndingScenes, SCENE_ROLE_GUIDANCE } from './reading.ts';
import { splitScene } from './splitting.ts';

const QUERY = { category: 'graph', access: 'query' } as const;
const EDIT = { category: 'graph', access: 'mutation', writeClass: 'workspace' } as const;
/**
 * The later writeClass wins over the one spread from EDIT. The two deleting operations use this.
 */
const DELETION = { ...EDIT, writeClass: 'destructive' } as const;

/**
 * Also placed inside the description of a batch option, after a few words that name the option's
 * target scene, so it has to read well as the second half of a sentence.
 */
const ENDING_TYPE_DESCRIPTION =
  '结束配置：victory 表示通关或进入下一章，failure 表示没有可执行后续时失败。普通场景同样带有该字段（默认 failure），不能单凭它认定为结局。isEntry 是播放入口，与结束配置相互独立，不要清空入口的 endingType。';
/**
 * Appended to the descriptions of both getChapter and getNode, so that exits are explained in the
 * same way wherever they are returned.
 */
const EXITS_NOTE =
  'exits 只来自舞台出口，各含 handleId，以及非空的 requiredConditions、variableEffects 与 boundEntityIds；条件按 AND 合并，变量效果由宿主在提交选择时应用一次，timeout 是保留 id。stage 只有贴片数与局部变量名，贴片用 stage_getStageData 读取。';

/**
 * An omitted text stays undefined, while an empty string passes as a value of its own. Some
 * operations depend on the difference: an empty coverImageAssetId removes the cover, and an empty
 * targetNodeId cuts a connection, whereas leaving either out keeps what is there.
 */
const optionalText = (description: string) => z.string().optional().describe(description);
/**
 * No default is set, so an omitted index reaches the function as undefined, which stands for the
 * current chapter. An index of 0 is the first chapter and must not be treated as missing.
 */
const chapterIndex = z.number().optional().describe('章节序号，从 0 开始；省略则使用当前章节');
/**
 * Used where a whole chapter is changed or deleted, so that a forgotten index fails validation
 * instead of falling on the current chapter.
 */
const requiredChapterIndex = z.number().describe('章节序号，从 0 开始');
/**
 * Has no default here, because updateNode must tell a missing flag from an explicit false.
 * createScene adds the default false itself.
 */
const isEntry = z.boolean().optional().describe('是否设为章节开始节点；true 会取消本章其他场景的入口标记');
/**
 * Left without a default for the same reason: an update that doesn't mention the ending must not
 * reset it to 'failure', which createScene uses for new scenes.
 */
const endingType = EndingTypeSchema.optional().describe(ENDING_TYPE_DESCRIPTION);
const videoAssetPath = optionalText('场景视频在工程内的相对路径');
/**
 * The 15 seconds appear only in the description. The schema leaves an omitted length undefined, so
 * the functions can still tell that none was given.
 */
const sceneSeconds = z
  .number()
  .optional()
  .describe('场景时长（秒），默认 15；绑定视频后以视频真实时长为准，只有无视频的场景才需要填写');
/**
 * Because of the default, the functions receive a boolean even when the caller leaves the field
 * out. A single interaction and the interaction inside a batch share it.
 */
const materializeButtons = z
  .boolean()
  .default(true)
  .describe(
    '默认 true；false 只创建舞台出口、不生成默认按钮贴片（用于密码盘、拼图等自定义舞台），出口仍可在画布上连线',
  );
const connectFromNodeId = optionalText('挂载点节点 ID；省略则接在建议续写点右侧的空位。坐标由宿主排布，不要臆造');
/**
 * The beginning of a description that createScene and createInteraction each finish with their own
 * restriction, so it must end with a full stop.
 */
const INSERTION =
  '把新节点插在挂载点与该节点之间（挂载点 → 新节点 → 该节点），原连线自动改接。该节点只有一条入边时可省略挂载点。空间不足时其下游子树整体右移（保持用户的相对排版），结果里的 placement 会说明。';
/**
 * A plain object of fields and not a schema, so that connecting and disconnecting can spread it
 * into their own parameters beside a different sourceHandleId.
 */
const ends = {
  chapterIndex,
  sourceNodeId: z.string().describe('起点节点 ID'),
  targetNodeId: z.string().describe('终点节点 ID'),
};

/**
 * Checked after normalizeBatchCreateStoryBranchInput has run through z.preprocess, so it sees the
 * normalised input and not the raw call. A plain z.object drops unknown keys without an error, so
 * another spelling of a field has to be mapped before this point. The schema checks shapes, not
 * relations: targetIndex counts from 0 within scenes, so with two scenes 1 means the second, but a
 * number outside the list isn't caught here.
 */
const storyBranchParameters = z.object({
  chapterIndex,
  chapterId: optionalText('章节的 unitId、标签或标题，可代替 chapterIndex'),
  branchName: z.string().describe('分支线名称'),
  scenes: z
    .array(
      z.object({
        name: z.string().describe('场景标题'),
        summary: optionalText('剧情梗概'),
        videoAssetPath,
        duration: sceneSeconds,
        isEntry: z.boolean().optional().describe('是否设为章节开始节点；一批里至多一个'),
        endingType,
      }),
    )
    .min(1)
    .describe('新建的场景，按播放顺序排列'),
  interaction: z
    .object({
      name: z.string().describe('交互节点标题'),
      options: z
        .array(
          z.object({
            label: z.string().describe('选项文案'),
            targetIndex: z
              .number()
              .optional()
              .describe('目标场景在本批 scenes 中的下标；先选择再分叉时，每个选项都要给它或 targetSceneName'),
            targetSceneName: optionalText('本批某个场景的名称，可代替 targetIndex'),
            endingType: EndingTypeSchema.optional().describe(`该选项目标场景的${ENDING_TYPE_DESCRIPTION}`),
          }),
        )
        .min(1),
      materializeButtons,
    })
    .optional()
    .describe(
      '选择节点。选项带 targetIndex / targetSceneName 时，它挂在分支之前的节点后面并分叉；否则挂在最后一个场景之后',
    ),
  connectFromNodeId: optionalText('挂载点节点 ID'),
  connectFromNodeLabel: optionalText('挂载点节点标题，可代替 ID'),
  sourceNodeLabel: optionalText('connectFromNodeLabel 的别名'),
  connectFromHandleId: optionalText('挂载点的出口 handle ID'),
  mergeConnections: z
    .array(z.object({ from: z.string(), to: z.string() }))
    .optional()
    .describe('汇合连线。两端各是本批场景的名称或 ID，或本章已有节点的标题或 ID（例如从上一批的场景连到本批的场景）'),
});

/**
 * Functions are either passed directly as execute or wrapped in an async arrow. The wrapper turns
 * an error thrown synchronously into a rejected promise, so a caller that awaits the result meets
 * both kinds of failure in the same way.
 */
export const graphApis: StudioApiDefinition[] = [
  defineStudioApi({
    ...QUERY,
    id: 'graph.listChapters',
    title: '列出全部章节',
    description: '获取作品全部章节的概览：各章的序号、标题，以及场景、交互与连线的数量。',
    parameters: z.object({}),
    execute: async (_, context) => listChapters(context),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'graph.getChapter',
    title: '获取章节蓝图图结构',
    description: `读取章节的连线、场景与交互，以及入口和挂载点。entryScene 是播放起点；suggestedConnectFrom 是从入口沿唯一出边走到的开放末端，续写应接在这里，而不是入口。章节较长时分批返回，hint 给出下一批的 startNode。${EXITS_NOTE}${SCENE_ROLE_GUIDANCE}`,
    parameters: z.object({
      chapterIndex,
      startNode: z.number().default(0).describe('从第几个节点读起（从 0 起，先场景后交互），用于分批读取'),
    }),
    // startNode is taken out first because it only selects a part of the result: getChapter reads
    // by chapter index, and chapterPart then starts at that node. Scenes are counted before
    // interactions, so in a chapter with 5 scenes a startNode of 5 begins at the first
    // interaction.
    execute: async ({ startNode, ...params }, context) =>
      chapterPart(getChapter(params.chapterIndex, context), startNode),
    // The chapter arriving here has already been through chapterPart, so the formatter needs
    // startNode again to know where in the chapter this part begins.
    toModel: (chapter, { startNode }, room) => chapterForModel(chapter, startNode, room),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'graph.getNode',
    title: '读取单个节点详情',
    description: `读取一个场景或交互节点的详情，以及进出它的连线。${EXITS_NOTE}场景附带 sceneRole、hasOutgoingConnections、isTerminalCandidate 与 endingBehavior。${SCENE_ROLE_GUIDANCE}`,
    parameters: z.object({ chapterIndex, nodeId: z.string().describe('节点 ID') }),
    // Unlike in getChapter, the parameters go on whole, since both fields serve to find the node.
    execute: async (params, context) => getNode(params, context),
    toModel: nodeForModel,
  }),
  defineStudioApi({
    ...EDIT,
    id: 'graph.createScene',
    title: '创建场景节点',
    description: `在当前或指定章节创建场景节点，可绑定本地视频。设计提示：场景是叙事单元而不是镜头，可以承载很长一段连续剧情；为插入交互才切分场景，不要因换镜头而切分。建好后，视频由作者在「节点属性 → 基本信息」里更换，工具只能另建场景来替换。${GUIDE_NOTE}`,
    parameters: z.object({
      chapterIndex,
      label: z.string().describe('场景标题'),
      summary: optionalText('剧情梗概'),
      videoAssetPath,
      durationSeconds: sceneSeconds,
      isEntry: isEntry.default(false),
      endingType: endingType.default('failure'),
      connectFromNodeId,
      insertIntoNodeId: optionalText(`${INSERTION}与 isEntry 互斥`),
    }),
    execute: createScene,
    // Only the scene is reduced by its schema; the other fields of the result, such as details of
    // the placement, go on unchanged.
    toModel: ({ scene, ...result }) => ({ ...result, scene: withoutDefaults(PloqSceneSchema, scene) }),
  }),
  defineStudioApi({
    ...EDIT,
    id: 'graph.createInteraction',
    title: '创建交互节点',
    description: `在当前或指定章节创建交互节点。每个分支生成一个按钮贴片和一个舞台出口，样式与尺寸在被修改前跟随主题的选项样式；可设置倒计时。条件分支（自动分流）把 timeoutSeconds 设为 0：不问观众，直接走第一个条件成立的分支。建好后用 stage_addOutput 传入分支的 outputId、name 和 requiredConditions；最后一个分支不设条件，就是“否则”。设计提示：选项之间应有信息、代价或风险上的差别；不改变路线的小互动更适合放在场景中途的时间轴锚点上（interaction_addTimelineHandle）。建好后，倒计时由作者在「节点属性 → 基础 → 超时时间」里修改，工具只能另建交互来替换。${GUIDE_NOTE}`,
    parameters: z.object({
      chapterIndex,
      label: z.string().describe('交互节点标题'),
      choicePrompt: optionalText('画面上的提示文案，如「你会做出什么决定？」'),
      timeoutSeconds: z.number().default(10).describe('选择倒计时（秒），默认 10；-1 表示无限等待；0 是条件分支'),
      options: z
        .array(
          z.object({
            text: z.string().describe('分支文案，用作按钮贴片的文字和舞台出口的名称'),
            targetNodeId: optionalText(
              '该分支连向的已有节点；省略则之后的 graph_createScene 会接到未连线的分支上；互动挂在中途打点上时，则接到片尾',
            ),
          }),
        )
        .min(1)
        .describe('分支列表'),
      materializeButtons,
      connectFromNodeId,
      insertIntoNodeId: optionalText(
        `${INSERTION}新节点的首个出口会接向该节点，因此 options[0] 不能再指定其他 targetNodeId`,
      ),
    }),
    execute: async (params, context) => createInteraction(params, context),
    // The model gets the list of exits in place of the full interaction node. Later calls refer to
    // exits by their ids, for example as sourceHandleId in connectNodes, so the list has to stay
    // in the result.
    toModel: ({ interaction, ...result }) => ({ ...result, exits: readExits(interaction).map(describeExit) }),
  }),
  defineStudioApi({
    ...EDIT,
    id: 'graph.connectNodes',
    title: '连接蓝图节点',
    description:
      '在两个节点之间建立连线（场景锚点、交互选项与舞台出口均可）。同一出口重复连向同一目标不产生变化；连向其他目标视为冲突，除非 replaceExisting 为 true。',
    parameters: z.object({
      ...ends,
      sourceHandleId: optionalText(
        '起点的出口 ID。交互出口通常写作 option-<出口 id>，也接受裸 id、旧写法 stage-<出口 id> 和 timeout。必须取自 graph_getChapter 或 interaction_getInteractionDetails 的出口列表，禁止臆造或改写',
      ),
      replaceExisting: z
        .boolean()
        .optional()
        .describe('只有显式传 true 才会替换同一出口连向其他目标的连线，否则报告冲突'),
    }),
    // replaceExisting has no default. Leaving it out has the same meaning as false: an exit that
    // already leads to another node is reported as a conflict and keeps its connection.
    execute: async (params, context) => connectNodes(params, context),
  }),
  defineStudioApi({
    ...EDIT,
    id: 'graph.updateNode',
    title: '修改节点属性',
    description: '修改已有场景或交互节点的标题、梗概、提示文案、时长等属性；只改动传入的字段。',
    parameters: z.object({
      chapterIndex,
      nodeId: z.string().describe('节点 ID'),
      label: optionalText('新标题'),
      summary: optionalText('新梗概（仅场景）'),
      prompt: optionalText('新的提示文案（仅交互）'),
      durationSeconds: z
        .number()
        .optional()
        .describe('新时长（秒），仅限无视频的场景，完播出口随之移动。已绑定视频的场景由视频决定时长，传入会报错'),
      isEntry,
      endingType,
      position: PloqCanvasPositionSchema.optional().describe('新的画布绝对坐标'),
    }),
    // chapterIndex and nodeId find the node; the remaining fields are the change. None of them has
    // a default, because a value filled in by the schema would look like a wish of the caller and
    // overwrite the node's own.
    execute: async (params, context) => updateNode(params, context),
  }),
  defineStudioApi({
    ...DELETION,
    id: 'graph.deleteNodes',
    title: '删除蓝图节点',
    description: '一次删除若干场景或交互节点，并移除与它们相连的全部连线。调用前须经创作者确认。',
    parameters: z.object({ chapterIndex, nodeIds: z.array(z.string()).min(1).describe('要删除的节点 ID') }),
    // An empty list is rejected by the schema, so the function receives at least one id. Removing
    // a node also removes the connections that touch it.
    execute: async (params, context) => deleteNodes(params, context),
  }),
  defineStudioApi({
    ...EDIT,
    id: 'graph.batchCreateStoryBranch',
    title: '批量构建故事分支线',
    description: `一步创建整条故事线，自动排版与连线。连续剧情：scenes 按播放顺序排列，交互挂在最后一个场景之后。先选择再分叉：每个选项用 targetIndex 或 targetSceneName 指明目标，排在分支场景之前且未被选项指向的视频先串到交互，然后分叉。不给挂载点时接在本章的 suggestedConnectFrom（主线的开放末端，见 graph_getChapter），除非本章只有开场，否则不会接在入口场景上。设计提示：场景按播放顺序承载连续剧情，不要一个镜头建一个；分叉汇合、长伪分支、死路、伏笔回收等拓扑见${GUIDE_NOTE}`,
    parameters: z.preprocess(normalizeBatchCreateStoryBranchInput, storyBranchParameters),
    execute: batchCreateStoryBranch,
  }),
  defineStudioApi({
    ...EDIT,
    id: 'graph.createChapter',
    title: '新建章节',
    description: '创建一个独立的章节，带有章节单元和一个初始开场场景。',
    parameters: z.object({
      title: z.string().describe('章节标题，如「第二章：迷雾重重」「终局之战」'),
      label: optionalText('章节显示标签，如「第二章」；省略则自动编号'),
    }),
    execute: async (params, context) => createChapter(params, context),
    // The chapter is taken out of the result and put back in reduced form, so the full one doesn't
    // reach the model beside it.
    toModel: ({ chapter, ...result }) => ({ ...result, chapter: withoutDefaults(PloqChapterSchema, chapter) }),
  }),
  defineStudioApi({
    ...EDIT,
    id: 'graph.updateChapter',
    title: '更新章节信息',
    description: '修改已有章节的标题、显示标签、封面素材与封面填充方式；填充方式可按章节单独设置，也可继承全局默认。',
    parameters: z.object({
      chapterIndex: requiredChapterIndex,
      title: optionalText('新标题'),
      label: optionalText('新的显示标签'),
      coverImageAssetId: optionalText('封面图片的素材 ID 或工程内相对路径；空字符串移除封面'),
      coverScaleMode: CoverScaleModeSchema.optional().describe(
        '本章封面的填充方式；传入即改用本章自己的设置，除非 coverScaleModeCustomized 另有指定',
      ),
      coverScaleModeCustomized: z
        .boolean()
        .optional()
        .describe('false 恢复继承星路图的全局填充方式；true 使用本章的 coverScaleMode'),
    }),
    // coverScaleModeCustomized has three states. Left out, a given coverScaleMode makes the
    // chapter use its own setting; true keeps the chapter's own; false returns it to the global
    // one, even if a mode is sent along.
    execute: async (params, context) => updateChapter(params, context),
  }),
  defineStudioApi({
    ...DELETION,
    id: 'graph.deleteChapter',
    title: '删除章节',
    description: '删除章节及其全部节点与连线；作品至少保留一个章节。调用前须经创作者确认。',
    parameters: z.object({ chapterIndex: requiredChapterIndex }),
    // The index is a position and not a lasting id: after chapter 1 is deleted, the former chapter
    // 2 answers to 1. Several deletions in a row therefore need fresh indexes or an order from the
    // highest down.
    execute: async (params, context) => deleteChapter(params, context),
  }),
  defineStudioApi({
    ...EDIT,
    id: 'graph.disconnectNodes',
    title: '断开蓝图连线',
    description: '精确移除两个节点之间的一条或多条连线。',
    parameters: z.object({
      ...ends,
      sourceHandleId: optionalText('起点的锚点或选项 ID；省略则移除两节点之间的全部连线'),
    }),
    // The scope depends on sourceHandleId: with it, only connections from that exit are removed;
    // without it, all those from the source to the target node are.
    execute: async (params, context) => disconnectNodes(params, context),
  }),
  defineStudioApi({
    ...EDIT,
    id: 'graph.updateInteractionOptions',
    title: '更新交互节点选项与分支（兼容入口）',
    description:
      '兼容入口：写入的内容立即归一为舞台出口，作品不再保留旧式选项分支；新请求请用 stage_addOutput 新增或修改舞台出口。条件与效果的语义不变。不带 id 且文案唯一的条目继承原出口 id，连线与 handle 保持稳定；省略的条件、效果与文案沿用出口现值；未列出的舞台出口连同连线原样保留；删除分支请用 stage_removeOutput。',
    parameters: z.object({
      chapterIndex,
      nodeId: z.string().describe('交互节点 ID'),
      options: z
        .array(
          z.object({
            id: optionalText(
              '选项现有的 id（见 interaction_getInteractionDetails），修改已有选项时必传；省略时若恰有一个同名出口则沿用其 id，否则新建',
            ),
            text: z.string().describe('按钮文案'),
            targetNodeId: optionalText('沿用 id 时：省略保留原连线，空字符串断开，其他值改接到该节点'),
            requiredConditions: z.array(PloqConditionSchema).optional().describe('全部满足时该选项才可用'),
            variableEffects: z.array(variableEffectSchema).optional().describe('选择该选项时应用的变量变化'),
          }),
        )
        .min(1)
        .describe('重新提交的完整选项列表'),
    }),
    // For an option that keeps its id, a missing field means that the exit's present value stays.
    // An empty requiredConditions list is a given value and passes the schema as such, so it isn't
    // the same as leaving the field out. Exits that aren't listed stay too, so a shorter list
    // doesn't delete a branch.
    execute: async (params, context) => updateInteractionOptions(params, context),
  }),
  defineStudioApi({
    ...EDIT,
    id: 'graph.formatLayout',
    title: '格式化蓝图节点布局',
    description:
      '用故事线排版引擎重排本章全部节点：主线沿父节点所在行延续，兄弟节点同列竖叠，碰撞时换行。只计算坐标，不改动连线。它会覆盖用户的手动排版，只在用户明确要求格式化或整理画布时调用。创建与插入已会增量落位并让位（见 graph_suggestPlacement），严禁把它当作例行的收尾步骤。',
    parameters: z.object({ chapterIndex }),
    // Overwrites the positions of all nodes in the chapter, including those that the user arranged
    // by hand. Creating and inserting place their nodes themselves and don't need this step
    // afterwards.
    execute: async (params, context) => formatChapterLayout(params, context),
    // Passes on three fields by name, so anything else that the layout returns stays out of the
    // model's view. The index is renamed while unpacking because chapterIndex is already the
    // shared schema in this module.
    toModel: ({ chapterIndex: index, chapterTitle, arrangedCount }) => ({
      chapterIndex: index,
      chapterTitle,
      arrangedCount,
    }),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'graph.suggestPlacement',
    title: '查询新节点建议落位',
    description:
      '只读计算即将创建的节点应落在哪里，不写入任何内容。续写时对齐挂载出口所在行，兄弟按出口顺序竖叠。插入时先找空档；没有空档则给出 moves，把下游子树整体右移并保持用户的相对排版。让位需移动超过 8 个节点时 needsFormat 为 true 并就近落位，由用户决定是否格式化。坐标是节点左上角的画布坐标，节点实际尺寸见 graph_getChapter 的 canvasSize。创建类操作已应用同一套落位，本查询只用于预先了解位置或让位的影响。',
    parameters: z.object({
      chapterIndex,
      mountNodeId: optionalText('新节点接续的挂载点节点 ID'),
      mountHandleId: optionalText('挂载出口 ID（场景锚点、option-<出口 id> 或 timeout），用于对齐出口所在行'),
      insertBeforeNodeId: optionalText('插入目标：新节点位于挂载点与该节点之间，结果附带让位方案'),
      nodeKind: z.enum(['scene', 'interaction']).default('scene').describe('节点类型，决定尺寸估算；默认 scene'),
      exitCount: z.number().optional().describe('交互节点的出口数，决定卡片高度的估算；默认 2'),
      position: PloqCanvasPositionSchema.optional().describe('期望落点（如拖线松手处）；给出时落点优先，并做磁吸对齐'),
    }),
    // A query that only calculates, so the suggested moves aren't applied. nodeKind arrives as
    // 'scene' by default, whereas an omitted exitCount stays undefined and the default of 2 is
    // left to the function.
    execute: async (params, context) => suggestPlacement(params, context),
  }),
  defineStudioApi({
    ...EDIT,
    id: 'graph.splitScene',
    title: '时间轴切分场景节点 (⌘B / Ctrl+B)',
    description:
      '在指定时间把场景切成两段：切点之后的时间轴锚点随之平移，连线自动改接，前半段末尾与后半段之间补一条衔接连线。场景有视频时，桌面端会把它切成两个独立的视频。',
    parameters: z.object({
      chapterIndex,
      sceneId: z.string().describe('要切分的场景 ID'),
      splitTime: z.number().describe('切分时间（秒），须大于 0 且小于场景总时长'),
      part1VideoAssetPath: optionalText('前半段的视频；两段都省略时从场景视频切出'),
      part2VideoAssetPath: optionalText('后半段的视频；两段都省略时从场景视频切出，只给一段则另一段沿用整条原视频'),
      part2Label: optionalText('后半段的标题；默认在原标题后加「(下半段)」'),
    }),
    execute: splitScene,
    // Names each field instead of spreading the rest, so a field added to the result of splitScene
    // reaches the model only if it is added here too.
    toModel: ({ scene1, scene2, relayConnection }) => ({
      scene1: withoutDefaults(PloqSceneSchema, scene1),
      scene2: withoutDefaults(PloqSceneSchema, scene2),
      relayConnection,
    }),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'graph.listEndingScenes',
    title: '列出全剧终局场景',
    description:
      '列出结局配置的候选：片尾没有后续的非入口场景，附所在章节及是否有自定义舞台。这只是按配置筛选，不能证明作者已完成结局设计；未连线的 failure 场景可能尚待续写，请结合 sceneRole、连线与作者意图判断。',
    parameters: z.object({
      type: z.enum(['victory', 'failure', 'all']).default('all').describe('按结局类型筛选，默认 all'),
      startItem,
    }),
    // The slice comes after the filter by type, so startItem counts within the filtered list: with
    // type 'failure' and 10, the first ten failure scenes are skipped, whatever victory scenes lie
    // between them. It is renamed because startItem is also the imported schema.
    execute: async ({ type, startItem: first }, context) => listEndingScenes(type, context).slice(first),
  }),
];
