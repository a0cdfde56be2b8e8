import { HAS_HUNG } from '#studio/extensibility/host/hangs.ts';
import { AWAITING_YES } from '#studio/extensibility/host/status.ts';
import { translate } from '#studio/i18n/language.tsx';

/** For each hint: words of the error messages that it fits, its dictionary key, and its text. */
const HINTS: readonly [words: string[], key: string, hint: string][] = [
  [
    ['作品上下文', '作品已切换', 'RUNTIME_PROJECT_MISMATCH'],
    'no_work',
    '作品上下文未就绪：请稍候重试，或重新打开作品后再启用该扩展。',
  ],
  [
    ['尚未接入作品持久化', 'RUNTIME_PERSISTENCE_UNAVAILABLE', 'SnapshotJournal', '未保存、未绑定'],
    'not_saved',
    '宿主尚未接入作品持久化：请重启 Studio 后重试；若持续出现请反馈该报错原文。',
  ],
  [
    ['源码与编译产物不一致', '清单已变化', '能力声明已变化'],
    'changed',
    '扩展源码在编译期间发生了变化：请再次刷新该扩展重试。',
  ],
  [[AWAITING_YES], 'waiting', '请让助手编译扩展并确认，或在扩展详情里点「刷新（热更新）」。'],
  [[HAS_HUNG], 'hung', '请先修好它的代码（例如没有尽头的循环），或换用新版本，再勾选「启用」。'],
  [['源码目录必须唯一'], 'copied', '请把多出来的那个文件夹移出 extensions-dev，或给它的清单换一个 id。'],
  [['完整目录枚举', '无法归档的二进制文件'], 'odd_files', '扩展目录里有无法归档的文件：请整理扩展目录后重新编译。'],
];

const OTHER_HINT = '请修复扩展源码或清单后重试激活；若持续失败，请重开作品并携带报错原文反馈。';

/** What the author can do about a failed activation. */
export function activationFailureHint(message: string): string {
  const [, key = 'other', hint = OTHER_HINT] =
    HINTS.find(([words]) => words.some((word) => message.includes(word))) ?? [];
  return translate(`extensions.hint.${key}`, hint);
}
