/** By the code with which the system refuses work on files. */
const FILE_FAILURES: Readonly<Record<string, string>> = {
  ENOENT: '找不到文件或文件夹',
  EISDIR: '这是文件夹，不是文件',
  EEXIST: '同名的文件或文件夹已存在',
  EACCES: '没有访问权限',
  EPERM: '没有访问权限',
  EROFS: '磁盘是只读的',
  ENOSPC: '磁盘空间不足',
  EDQUOT: '磁盘空间不足',
  EBUSY: '文件正被其他程序使用',
  EIO: '磁盘读写出错',
  ENAMETOOLONG: '文件名太长',
};

/** What a failure tells the author. One of the main process arrives wrapped in the names of its channel and its class. */
export function errorText(error: unknown): string {
  const message = ((error instanceof Error && error.message) || String(error))
    .replace(/^Error invoking remote method '[^']*':\s*/, '')
    .replace(/^(?:SnapshotJournalError|Error|TypeError|SyntaxError|RangeError):\s*/, '')
    // Of an outage the explanation is enough.
    .replace(/(?<=^|^网络请求失败: )[A-Z][A-Z_]+：/, '');
  const [, code = '', first, target] = /^(E[A-Z]+): .*?(?:'(.*?)'(?: -> '(.*)')?|$)/.exec(message) ?? [];
  const failure = FILE_FAILURES[code];
  if (!failure) return message;
  // A copy names its source first, but the disk that is full is the target's.
  const path = (failure === FILE_FAILURES.ENOSPC && target) || first;
  return path ? `${failure}：${path}` : failure;
}
