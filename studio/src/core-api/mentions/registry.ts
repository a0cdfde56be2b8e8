/** Finds what an author may mean after an "@", and turns the mentions of a message into context for the model. */
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import {
  AssetsMentionProvider,
  CodeMentionProvider,
  DocsMentionProvider,
  HelpMentionProvider,
} from './fileProviders.ts';
import { type MentionCandidate, type MentionProvider, type MentionResolvedContext, noted } from './provider.ts';
import { extractAtMentions } from './scan.ts';
import { StickerMentionProvider } from './stickerProvider.ts';
import { ChapterMentionProvider, SceneMentionProvider, VarsMentionProvider } from './storyProviders.ts';

const PROVIDERS: readonly MentionProvider[] = [
  SceneMentionProvider,
  StickerMentionProvider,
  AssetsMentionProvider,
  CodeMentionProvider,
  HelpMentionProvider,
  DocsMentionProvider,
  ChapterMentionProvider,
  VarsMentionProvider,
];

/** How many of each kind a bare "@" offers. */
const DEFAULT_COUNTS: Record<string, number> = { scene: 15, assets: 10 };
const DEFAULT_COUNT = 5;
const MAX_MIXED_RESULTS = 30;

const getProvider = (id: string): MentionProvider | undefined => PROVIDERS.find((provider) => provider.id === id);

/** Caches the project's file tree within one call, since three providers read it. */
function sharingOneTreeRead(context: StudioExecutionContext): StudioExecutionContext {
  const { fs } = context;
  let root: ReturnType<typeof fs.readTree> | undefined;
  return { ...context, fs: { ...fs, readTree: (path) => (path ? fs.readTree(path) : (root ??= fs.readTree(''))) } };
}

/** Searches the providers. Stops when the context's signal fires, as when the next key is pressed. */
async function search(input: string, context: StudioExecutionContext): Promise<MentionCandidate[]> {
  const text = input.replace(/^@/, '').trim();
  const [prefix = ''] = text.split(/[:/\s]/, 1);
  const named = getProvider(prefix.toLowerCase());
  if (named) return named.search(text.slice(prefix.length + 1).trim(), context);

  const sharing = sharingOneTreeRead(context);
  const candidates: MentionCandidate[] = [];
  for (const provider of PROVIDERS) {
    context.signal?.throwIfAborted();
    const room = text ? MAX_MIXED_RESULTS - candidates.length : (DEFAULT_COUNTS[provider.id] ?? DEFAULT_COUNT);
    if (room > 0) candidates.push(...(await provider.search(text, sharing)).slice(0, room));
  }
  return candidates;
}

const resolve = async (candidate: MentionCandidate, context: StudioExecutionContext): Promise<MentionResolvedContext> =>
  getProvider(candidate.kind)?.resolve(candidate, context) ?? noted(candidate, `引用：${candidate.label}`);

/** Whether a candidate is part of the work. Such candidates win over help pages, which contain almost any word. */
const isOfWork = ({ kind }: MentionCandidate) => kind !== HelpMentionProvider.id;

async function resolveMention(match: string, context: StudioExecutionContext) {
  const unpunctuated = match.replace(/[?？!！，,。.]+$/, '');
  const name = unpunctuated.slice(1).replace(/[/:]$/, '');
  const kind = getProvider(name.toLowerCase());
  // A bare "@" or "@assets" would find just any thing of the work. A bare "@docs" means its outline.
  if (!name || (kind && kind !== DocsMentionProvider)) return null;
  const found = kind
    ? (await search('@docs', context)).filter(({ id }) => id === 'docs:interactive.md')
    : await search(match, context);
  if (!kind && !found.some(isOfWork) && unpunctuated !== match) found.push(...(await search(unpunctuated, context)));
  const candidate = found.find(isOfWork) ?? found[0];
  if (!candidate) return null;
  const { estimatedTokens, content } = await resolve(candidate, context);
  return { match, label: candidate.label, kind: candidate.kind, estimatedTokens, content };
}

/** Collects what a message mentions, as context for the model. A mention that finds nothing or fails is left out. */
async function resolveMentionsFromText(text: string, context: StudioExecutionContext) {
  const sharing = sharingOneTreeRead(context);
  const resolvedMentions = [];
  for (const match of extractAtMentions(text)) {
    const resolved = await resolveMention(match, sharing).catch((error: unknown) => context.log('warn', match, error));
    if (resolved) resolvedMentions.push(resolved);
  }
  const contents = resolvedMentions.map(({ content }) => content).join('\n\n');
  return {
    resolvedMentions,
    totalMentionTokens: resolvedMentions.reduce((sum, { estimatedTokens }) => sum + estimatedTokens, 0),
    combinedMentionText: contents && `\n\n【用户通过 @ 显式引入的资产上下文】\n${contents}`,
  };
}

export const MentionRegistry = {
  getProvider,
  getAllProviders: (): readonly MentionProvider[] => PROVIDERS,
  search,
  resolve,
  resolveMentionsFromText,
};
