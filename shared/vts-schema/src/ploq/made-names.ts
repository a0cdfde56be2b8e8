/** Tells names that the studio has made up from the author's. Works say nothing about that, so the text has to. */

const CHINESE = ['按钮贴片', '图片贴片', '视频贴片', '异形贴片', '进度条', 'Lottie 动效', 'PAG 动效', '画布', '贴片'];
const ENGLISH = ['Button', 'Image', 'Video', 'Hotspot', 'Progress bar', 'Lottie animation', 'PAG animation', 'Canvas'];
const EXITS_AND_QUESTIONS = ['分支', '选项', '新交互分流', 'Branch', 'Option', 'New interaction'];

/** What the studio calls new stickers, exits and questions, before their number. */
const NUMBERED = new Set([...CHINESE, ...ENGLISH, 'Sticker', ...EXITS_AND_QUESTIONS]);
const UNNUMBERED = new Set(['分支', '选项', 'Option', '按钮文字', 'Button']);

/** Whether a new part of the work still has the name or the text that it was made with. */
export const isDefaultName = (name: string): boolean =>
  name.startsWith('未命名') || UNNUMBERED.has(name) || NUMBERED.has(/^(.+)[ _][\d.]+$/.exec(name)?.[1] ?? '');

/** Whether the studio has made up the name, for a new part or for a copy. */
export const isMadeName = (name: string): boolean => isDefaultName(name) || /.(?: 副本| copy)(?: \d+)?$/.test(name);
