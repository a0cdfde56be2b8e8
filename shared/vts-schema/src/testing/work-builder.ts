/** Writes works of any version as bundle entries, for tests. Records are written as given, with matching checksums. */
import { sha256Hex } from '../checksum.ts';
import {
  MINIMAL_MARKDOWN_PATH,
  MINIMAL_RESOURCES_PATH,
  MINIMAL_VARIABLES_PATH,
  PLOQ_OFFICIAL_EXTENSIONS_PATH,
  PLOQ_RUNTIME_EXTENSIONS_PATH,
} from '../ploq/bundle-entries.ts';
import { createMinimalPloqSnapshot } from '../ploq/new-work.ts';

type Raw = Readonly<Record<string, unknown>>;

/** Parts that replace those of a new work. Extensions are left out unless they are given. */
export interface WorkParts {
  /** Laid over the manifest of a new work; `undefined` removes a member, as in works that are older than it. */
  main?: Raw | undefined;
  /** Laid over the manifest's `meta`. */
  meta?: Raw | undefined;
  chapters?: readonly Raw[] | undefined;
  variables?: Raw | undefined;
  markdown?: string | undefined;
  resources?: Raw | undefined;
  runtimeExtensions?: readonly unknown[] | undefined;
  officialExtensions?: readonly unknown[] | undefined;
}

/** Builds the entries of a work. A loaded snapshot is a set of parts too, so it can be written back. */
export function buildWork(parts: WorkParts = {}): Record<string, string> {
  const fresh = createMinimalPloqSnapshot({ bundleId: 'draft-test', title: '测试作品' });
  const entries: Record<string, string> = {};
  const checksums: Record<string, string> = {};
  const write = (path: string, text: string) => {
    entries[path] = text;
    checksums[path] = sha256Hex(text);
    return { path, checksum: checksums[path] };
  };
  const writeJson = (path: string, value: unknown) => write(path, JSON.stringify(value, null, 2));
  const writeList = (path: string, list: readonly unknown[] = []) =>
    list.length > 0 ? writeJson(path, list) : undefined;

  const main = { ...fresh.main, ...parts.main };
  const references = {
    chapters: (parts.chapters ?? fresh.chapters).map((chapter, index) => {
      const identity = { unitId: String(index + 1), label: `chapter-${index + 1}`, title: `第 ${index + 1} 章` };
      const { unitId, label, title } = { ...identity, ...chapter };
      const path = `chapters/${String(index + 1).padStart(2, '0')}.json`;
      return { index, unitId, label, title, ...writeJson(path, { ...identity, index, ...chapter }) };
    }),
    variables: writeJson(MINIMAL_VARIABLES_PATH, parts.variables ?? fresh.variables),
    markdown: write(MINIMAL_MARKDOWN_PATH, parts.markdown ?? ''),
    resources: writeJson(MINIMAL_RESOURCES_PATH, parts.resources ?? fresh.resources),
    runtimeExtensions: writeList(PLOQ_RUNTIME_EXTENSIONS_PATH, parts.runtimeExtensions),
    officialExtensions: writeList(PLOQ_OFFICIAL_EXTENSIONS_PATH, parts.officialExtensions),
  };
  const meta = { ...(main.meta as Raw), ...parts.meta };
  entries['main.json'] = JSON.stringify({ ...main, meta, ...references, checksums }, null, 2);
  return entries;
}

export function buildChapter(parts: Raw = {}): Raw {
  return { scenes: [], interactions: [], connections: [], ...parts };
}

export function buildScene(id: string, parts: Raw = {}): Raw {
  const handles = [{ id: `${id}-end`, timestamp: 10, label: '场景结束' }];
  const texts = { number: '1', label: id, slugline: id };
  return { id, unitId: '1', ...texts, totalDuration: 10, handles, isEntry: false, ...parts };
}

export function buildInteraction(id: string, parts: Raw = {}): Raw {
  return { id, unitId: '1', number: '1', label: id, slugline: id, choicePrompt: '', options: [], ...parts };
}

export function buildConnection(source: string, sourceHandle: string, target: string): Raw {
  return { source, target, sourceHandle };
}
