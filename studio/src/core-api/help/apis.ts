/*
 * Declares the help operations: three list, read and search the official documents, and the fourth
 * opens a Studio panel without changing the work. Each pairs a zod schema for its parameters with
 * an `execute` that hands over to the help or view code. Only reading a document also shapes its
 * answer for the model, since a long text may not fit.
 */
import { z } from 'zod';
import { defineStudioApi, type StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { revealStudioLocation } from '#studio/state/view/places.ts';
import { parseHeadings } from '../docs/headings.ts';
import { textWithinRoom } from '../modelAnswers.ts';
import { DESIGN_GUIDE, DOC_CATEGORIES } from './catalog.ts';
import { DOC_IDS, listOfficialDocs, readOfficialDoc, searchOfficialDocs } from './help.ts';

const QUERY = { category: 'help', access: 'query', writeClass: 'read' } as const;

export const helpApis: StudioApiDefinition[] = [
  defineStudioApi({
    ...QUERY,
    id: 'help.listOfficialDocs',
    title: '获取官方文档与技能目录',
    description: '列出全部产品指南、架构规范、扩展 SDK 手册与设计参考文档的目录。',
    parameters: z.object({
      category: z
        .enum(['all', ...DOC_CATEGORIES])
        .default('all')
        .describe('按文档分类筛选，默认 all'),
    }),
    execute: async ({ category }) => listOfficialDocs(category),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'help.readOfficialDoc',
    title: '查阅官方权威设计手册与SDK文档',
    description: '按标识读取一篇官方文档（如扩展 SDK 教程、时间轴循环规则、蓝图数据流），获取准确的规则与代码示例。',
    parameters: z.object({
      docId: z.string().describe(`文档标识（${DOC_IDS}）、文档的相对路径，或 ${DESIGN_GUIDE.address}`),
      sectionHeading: z.string().optional().describe('二级或三级标题；传入时只返回该小节'),
    }),
    execute: ({ docId, sectionHeading }, context) => readOfficialDoc(docId, sectionHeading, context),
    toModel: (document, _, room) =>
      textWithinRoom(document, room, 1, (next) => {
        const headings = parseHeadings(document.content);
        const cut = headings.findLastIndex(({ line }) => line < next);
        // Without a heading before the cut the index is -1, and a bare slice(-1) would name only
        // the last heading instead of all of them.
        const sections = headings.slice(Math.max(0, cut)).map(({ title }) => title);
        return { hint: '文档较长，这些小节不全或未列出，请传 sectionHeading 读取', sections };
      }),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'help.searchOfficialDocs',
    title: '检索官方手册知识点',
    description: '按关键词全文检索全部官方文档与 SDK 手册。',
    parameters: z.object({
      keyword: z
        .string()
        .describe("关键词，如 '超时'、'排版配置'、'setPlayerEntryPage'、'loopDuration'、'commandRegistry'"),
    }),
    execute: ({ keyword }) => searchOfficialDocs(keyword),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'help.revealStudioLocation',
    title: '打开创作者问到的 Studio 面板',
    description:
      '按界面上的名称（中文或英文）打开创作者问到的左侧栏面板或视图，不改动作品。没有对应落点、仍在开始页，或该面板需要先选中画布节点时返回 opened=false；此时请按返回的 hint 口头指路，不要假装已经打开。',
    parameters: z.object({
      location: z.string().describe("创作者问到的功能名称，如 '超时'、'资源池'、'变量'、'主题'、'试玩'"),
    }),
    execute: async ({ location }) => revealStudioLocation(location),
  }),
];
