// The main process's own words to the author. Pages have dictionaries of their own.
import { readFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';

const ENGLISH = {
  // While the studio starts
  互动影游创作工具: 'For interactive films and games',
  '正在打开工作台…': 'Opening the workbench…',
  '正在装载蓝图…': 'Loading the blueprint…',
  '正在启动扩展宿主…': 'Starting extensions…',
  准备就绪: 'Ready',
  最小化: 'Minimize',
  关闭: 'Close',

  // The menu for macOS
  新建窗口: 'New Window',
  文件: 'File',
  编辑: 'Edit',
  窗口: 'Window',
  开发: 'Develop',

  // Choosers of files and folders
  选择作品保存位置: 'Choose where to put the work',
  打开作品: 'Open a work',
  选择草稿默认保存位置: 'Choose the drafts folder',
  选择导出保存文件夹: 'Choose where to put the export',
  选择文件: 'Choose a file',
  '选择扩展 zip 包（需包含 manifest.json）': 'Choose an extension package (zip)',
  '无法保存到该位置，请另选位置': 'The file can’t be saved there. Choose another place.',

  // A window that hangs. These texts become part of scripts, so they hold no quotation marks.
  '这个窗口没有响应。可以继续等待，也可以关闭它；还没有保存的修改会丢失。':
    'This window is not responding. Wait for it, or close it and lose what is not saved yet.',
  'Studio 没有响应。可以继续等待，也可以结束并重新启动它；还没有保存的修改会丢失。':
    'The studio is not responding. Wait for it, or restart it and lose what is not saved yet.',
  重新启动: 'Restart',
  继续等待: 'Wait',
  关闭窗口: 'Close Window',

  // The browser's page after a sign-in
  '🎉 授权登录成功！': '🎉 You are signed in!',
  '已成功连接 Corvellina 统一账号，请返回 Vantoro.AI Studio 继续创作。':
    'Your Corvellina account is connected. Go back to Vantoro.AI Studio.',
  授权失败: 'The sign-in was refused',
  授权校验失败: 'The sign-in was stopped',
  登录兑换失败: 'The sign-in failed',
  内部错误: 'Something went wrong',
  '请返回 Vantoro.AI Studio 客户端重试。': 'Go back to Vantoro.AI Studio and try again.',
  'State 状态校验不匹配，已被安全拦截。': 'This page does not belong to the sign-in that the studio began.',
  '登录已超时，请返回 Vantoro.AI Studio 客户端重试。': 'It took too long. Go back to Vantoro.AI Studio and try again.',
  服务端换票失败: 'The service did not accept it.',
  处理授权请求发生异常: 'The answer could not be read.',
} as const;

let isEnglish = false;
let file: string | undefined;

/** Reads the language of the last run, which holds until a page tells the present one. */
export function recallLanguage(userDataFolder: string): void {
  file = join(userDataFolder, 'language.txt');
  try {
    isEnglish = readFileSync(file, 'utf8') === 'en';
  } catch {
    // There is no file until the author first chooses English.
  }
}

export async function setLanguage(language: unknown): Promise<void> {
  if (isEnglish === (language === 'en')) return;
  isEnglish = !isEnglish;
  if (file) await writeFile(file, isEnglish ? 'en' : 'zh');
}

export const say = (text: keyof typeof ENGLISH): string => (isEnglish ? ENGLISH[text] : text);
export const htmlLanguage = (): string => (isEnglish ? 'en' : 'zh-CN');
