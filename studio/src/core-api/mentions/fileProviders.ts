/** Mentions of files: documents, media, code and the built-in help. A path that no listing shows can still be typed. */
import { translate } from '#studio/i18n/language.tsx';
import { suffixOf } from '#studio/state/files/assetFiles.ts';
import { isUnderAgentWritableRoot } from '#studio/state/files/projectPaths.ts';
import { findReferencedAssets, listMediaAssets } from '../assets/assets.ts';
import { classifyMediaKind } from '../assets/mediaKinds.ts';
import { listCodeFiles, readTextFile } from '../code-files/codeFiles.ts';
import { extractOutline, listDocuments, readDocument } from '../docs/documents.ts';
import { isPdfPath } from '../docs/documentText.ts';
import type { Heading } from '../docs/headings.ts';
import { OFFICIAL_DOCS_CATALOG } from '../help/catalog.ts';
import { readOfficialDoc, searchOfficialDocs } from '../help/help.ts';
import { ESTIMATED_IMAGE_TOKENS, isVisionImagePath } from '../imageCodec.ts';
import { describedAs, fenced, firstThose, matching, type MentionProvider, needleOf } from './provider.ts';
import { fileNameOf, ownFilesFirst } from '#studio/state/files/assetKinds.ts';

/**
 * Limits the media and code lists. The list of documents isn't cut here.
 */
const MAX_FILES = 30;
const MAX_HELP_PAGES = 15;
/**
 * A longer document is cut to this length, and an outline of its headings makes up for the rest.
 */
const MAX_PREVIEW_CHARS = 3500;
const MAX_CODE_CHARS = 5000;
const MAX_HELP_CHARS = 6000;
const MAX_OUTLINE_HEADINGS = 40;

const pathFact = (path: string) => translate('agent.mention.path', '路径: {path}', { path });

const fileCandidate = (kind: string, path: string, description = pathFact(path), label = fileNameOf(path)) => ({
  id: `${kind}:${path}`,
  label,
  description,
  kind,
  insertText: `@${kind}/${path}`,
  payloadRef: { path },
});

type FileProvider = MentionProvider<{ path: string }>;

/**
 * Judges the text alone and doesn't check that the file exists. With the pattern for documents,
 * `notes/a` and `a.md` pass, but `a` doesn't.
 */
const looksLikePath = (query: string, ending: RegExp) => query.includes('/') || ending.test(query);

/**
 * A text of exactly `limit` characters stays whole. The notice comes on top of the limit, so a cut
 * text ends up somewhat longer than it.
 */
const cutWith = (text: string, limit: number, notice: string) =>
  text.length > limit ? `${text.slice(0, limit)}\n\n// ... (${notice})` : text;

export const DocsMentionProvider: FileProvider = {
  id: 'docs',
  title: '剧本文档 / 策划案',

  async search(query, context) {
    const needle = needleOf(query);
    // Adds what `matching` needs: the path as key, and the title as another text. Word files are
    // also found by a part of "word".
    const documents = (await listDocuments(context)).map((document) => ({
      ...document,
      key: document.path,
      texts: document.isDocx ? [document.title, 'word'] : [document.title],
    }));
    // A query that is just a format word filters by format instead of name: `doc` lists the Word
    // files, and `md` lists all others, even those without "md" in their path. A longer query such
    // as `md notes` is matched as usual.
    const wantsWord = ['docx', 'doc', 'word'].includes(needle);
    const isKindWord = wantsWord || ['md', 'markdown'].includes(needle);
    const found = isKindWord ? documents.filter(({ isDocx }) => isDocx === wantsWord) : matching(documents, query);
    // Offers the typed path itself when nothing listed fits, so `resolve` can still try to read
    // it.
    if (found.length === 0 && looksLikePath(query, /\.(?:docx?|md|txt|pdf)$/i)) return [fileCandidate('docs', query)];
    return found.map(({ path, title, wordCount, isDocx }) => {
      // A count of 0 makes this `false`, which `filter(Boolean)` drops below, so the description
      // then starts with the format.
      const length = wordCount > 0 && translate('agent.mention.words', '{count} 字', { count: wordCount });
      const format = isDocx ? translate('agent.mention.word_file', 'Word (.docx) 文档') : 'Markdown';
      return fileCandidate('docs', path, [length, format, pathFact(path)].filter(Boolean).join(' · '), title);
    });
  },

  async resolve({ label, payloadRef }, context) {
    const { path, content, isDocx, totalWordCount } = await readDocument(payloadRef.path, undefined, context);
    const isLong = content.length > MAX_PREVIEW_CHARS;
    // Only a cut document needs its outline, so a short one spares the second call.
    const { headings = [] } = isLong ? await extractOutline(path, context) : {};
    // Goes inside the fence, directly after the trimmed excerpt, hence the line breaks at its
    // start. The outline, if there is one, follows the sentence on the excerpt.
    const notice = [
      '\n\n...\n---',
      `> 💡 **系统提示**：本文档全文共 ${totalWordCount} 字。上方已直接提取开篇前 ${MAX_PREVIEW_CHARS} 字（含故事背景、人物介绍与首幕分镜）${outlineList(headings)}`,
      `> 若需查阅后续完整章节或指定段落台词，可直接调用工具 \`docs_readDocument(path: "${path}", sectionHeading: "章节标题")\` 精准读取。`,
    ].join('\n');
    const type = isDocx ? 'Word .docx (已提取纯文本)' : isPdfPath(path) ? 'PDF（仅路径引用，未提取正文）' : 'Markdown';
    return describedAs('docs', `剧本文档: ${label}`, [
      `### 📎 引用剧本策划文档 [${type}]：${label} (${path})`,
      '',
      fenced('markdown', isLong ? content.slice(0, MAX_PREVIEW_CHARS).trim() + notice : content),
    ]);
  },
};

/**
 * Indents by two spaces for each level below the first, so a heading of level 3 gets four.
 * Headings past the limit are dropped, and without headings the result is empty, so no bare title
 * is left in the notice.
 */
function outlineList(headings: readonly Heading[]): string {
  const lines = headings
    .slice(0, MAX_OUTLINE_HEADINGS)
    .map(({ level, title }) => `${'  '.repeat(level - 1)}- ${title}`);
  return lines.length > 0 ? `\n\n### 📑 提炼的故事结构与大纲目录：\n${lines.join('\n')}` : '';
}

export const AssetsMentionProvider: MentionProvider<{ path: string; kind: string }> = {
  id: 'assets',
  title: '媒体资产库',

  async search(query, context) {
    // `matching` moves only exact matches ahead and otherwise keeps this order, so the order also
    // decides which files fall to the limit.
    const files = ownFilesFirst(await listMediaAssets('all', '', context), ({ path }) => path);
    const listed = files.map(({ path, kind }) => ({ key: path, kind }));
    const found = matching(listed, query).slice(0, MAX_FILES);
    // No listing supplies a kind for a typed path, so it is derived from the text. A query without
    // a slash is offered only if its kind is known, which keeps ordinary words out.
    const typed = { key: query, kind: classifyMediaKind(query) };
    const isTyped = found.length === 0 && (query.includes('/') || typed.kind !== 'other');
    // `payloadRef` must come after the spread: it replaces the one with only a path, and `resolve`
    // needs the kind too.
    return (isTyped ? [typed] : found).map(({ key: path, kind }) => ({
      ...fileCandidate(
        'assets',
        path,
        translate('agent.mention.media_path', '类型: {kind} · 路径: {path}', { kind, path }),
      ),
      payloadRef: { path, kind },
    }));
  },

  async resolve({ payloadRef: { path, kind } }, context) {
    const name = fileNameOf(path);
    // Looks at the open work's snapshot. An asset that no node uses has no entry there and gets
    // the text for unused ones.
    const uses = findReferencedAssets(context.getSnapshot()).find((asset) => asset.path === path)?.usedBy;
    const usage = uses
      ? [
          `已被以下 ${uses.length} 处节点引用：`,
          ...uses.map(({ nodeName, field }) => `- 节点 [${nodeName}] (字段: ${field})`),
        ].join('\n')
      : '暂无蓝图节点引用（可用作新场景视频或图片素材）';
    const advice =
      kind === 'video'
        ? `先调用 assets_analyzeVideo(path: "${path}", timestamps: [0], quality: "sd") 读取画面，再在 graph_createScene / graph_batchCreateStoryBranch 里把 videoAssetPath 设为 "${path}"。`
        : `在创建场景节点（如 graph_createScene 或 graph_batchCreateStoryBranch）时，可直接将 videoAssetPath 指定为 "${path}"。`;
    const card = describedAs('assets', `素材: ${name}`, [
      `### 🎬 引用素材资产：${name}`,
      '',
      `- 素材文件名：${name}`,
      `- 素材类型：${kind}`,
      `- 相对路径：${path}`,
      `- 引用状态：${usage}`,
      `- 使用建议：${advice}`,
    ]);
    // A mentioned picture is sent to the model too, so its tokens are added.
    return { ...card, estimatedTokens: card.estimatedTokens + (isVisionImagePath(path) ? ESTIMATED_IMAGE_TOKENS : 0) };
  },
};

const CODE_DEPTH = 4;
const inChineseOrder = new Intl.Collator('zh');

export const CodeMentionProvider: FileProvider = {
  id: 'code',
  title: '代码与扩展源码',

  async search(query, context) {
    const files = await listCodeFiles('', context, CODE_DEPTH);
    const byName = files
      .map(({ name, path }) => ({ name, key: path }))
      .toSorted((a, b) => inChineseOrder.compare(a.name, b.name));
    // Sorting, grouping and matching each keep the order of the step before. The result is exact
    // matches first, then files under a root that the agent may write to, then the rest, with
    // names in order inside each group. Another sequence of steps would lose this.
    const found = matching(
      firstThose(byName, ({ key }) => isUnderAgentWritableRoot(key)),
      query,
    );
    if (found.length === 0 && looksLikePath(query, /\.(?:[jt]sx?|json|s?css|html|vue|ya?ml|xml)$/i)) {
      return [fileCandidate('code', query)];
    }
    return found
      .slice(0, MAX_FILES)
      .map(({ key: path }) =>
        fileCandidate(
          'code',
          path,
          isUnderAgentWritableRoot(path)
            ? translate('agent.mention.extension_path', '扩展 · 路径: {path}', { path })
            : undefined,
        ),
      );
  },

  async resolve({ payloadRef }, context) {
    // Uses the path that the read returns, which may differ from the one in the mention.
    const { relativePath: path, content, linesCount } = await readTextFile(payloadRef.path, context);
    const notice = `文件内容过长，已截取前 ${MAX_CODE_CHARS} 字符；若需读取后续内容，请调用 fs_readTextFile 读取完整内容`;
    // The language of the fence is the file's suffix without its dot, or `tsx` for a file without
    // a suffix.
    return describedAs('code', `代码: ${path}`, [
      `### 💻 引用工程代码文件：${path} (${linesCount} 行)`,
      '',
      fenced(suffixOf(path).slice(1) || 'tsx', cutWith(content, MAX_CODE_CHARS, notice)),
    ]);
  },
};

export const HelpMentionProvider: FileProvider = {
  id: 'help',
  title: '官方帮助与设计手册',

  async search(query) {
    // A mention contains the id of a help page, which `searchOfficialDocs` doesn't search.
    const named = OFFICIAL_DOCS_CATALOG.filter(({ docId }) => docId === needleOf(query));
    // A page named by its exact id excludes all others; a text search runs only when no id fits.
    const pages = named.length > 0 ? named : await searchOfficialDocs(query);
    return pages
      .slice(0, MAX_HELP_PAGES)
      .map(({ docId, summary, title }) => fileCandidate('help', docId, summary, title));
  },

  // `payloadRef.path` holds the page's `docId`, as `search` put it there.
  async resolve({ payloadRef }, context) {
    const { title, repoPath, content } = await readOfficialDoc(payloadRef.path, undefined, context);
    const notice = `官方文档内容过长，已截取前 ${MAX_HELP_CHARS} 字符；若需查看某一章节，请调用 help_readOfficialDoc 传入 sectionHeading 读取指定章节`;
    return describedAs('help', `文档: ${title}`, [
      `### 📚 官方权威设计文档：${title} (${repoPath})`,
      '',
      fenced('markdown', cutWith(content, MAX_HELP_CHARS, notice)),
    ]);
  },
};
