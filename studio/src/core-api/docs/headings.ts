/** Finds the headings of a script: those in markdown, and plain lines by which writers mark acts and scenes. */
import { linesOf } from '../projectTree.ts';

export const MAX_HEADING_CHARS = 40;
const MAX_SECTION_START_CHARS = 50;

const SCRIPT_HEADING =
  /^(?:第[一二三四五六七八九十百\d]+[幕章节场集折回]|【.+】|[\d一二三四五六七八九十]+[、.]\s*.|故事梗概|人物介绍|世界观设定|分镜大纲|主要角色|剧情简介|核心立意)/;

export const isScriptHeading = (trimmed: string): boolean =>
  trimmed.length <= MAX_HEADING_CHARS && SCRIPT_HEADING.test(trimmed);

export interface Heading {
  level: number;
  title: string;
}

export function readMarkdownHeading(line: string): Heading | null {
  const [, marks, title] = /^(#{1,6})\s+(.+)/.exec(line) ?? [];
  return marks && title ? { level: marks.length, title: title.trim() } : null;
}

export function parseHeadings(text: string): (Heading & { line: number })[] {
  return linesOf(text).flatMap((raw, index) => {
    const trimmed = raw.trim();
    const heading = readMarkdownHeading(trimmed) ?? (isScriptHeading(trimmed) && { level: 2, title: trimmed });
    return heading ? [{ ...heading, line: index + 1 }] : [];
  });
}

/** Gives the section under a heading. A short plain line can begin it too, but only a markdown heading ends it. */
export function extractSection(text: string, wanted: string): string | null {
  const needle = wanted
    .replace(/^[#\s-]+/, '')
    .trim()
    .toLowerCase();
  const isMatch = (title: string) =>
    title !== '' && (title.toLowerCase().includes(needle) || needle.includes(title.toLowerCase()));
  const section: string[] = [];
  let level = 0;
  for (const line of linesOf(text)) {
    const heading = readMarkdownHeading(line);
    const trimmed = line.trim();
    if (heading && isMatch(heading.title)) level = heading.level;
    else if (heading && heading.level <= level) break;
    else if (!heading && !level && trimmed.length <= MAX_SECTION_START_CHARS && isMatch(trimmed)) level = 2;
    if (level) section.push(line);
  }
  return level ? section.join('\n') : null;
}
