// The small window that is shown while the first studio window loads behind it.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { htmlLanguage, say } from './language.ts';
import type { DesktopRuntime, DesktopWindow } from './runtime/index.ts';

const MIN_DISPLAY_MS = 800;
export const SAFETY_TIMEOUT_MS = 4000;

export interface SplashController {
  window: DesktopWindow;
  /** Closes the splash and shows `target`; only the first call counts. */
  dismiss(target: DesktopWindow): void;
}

export async function createSplashScreen(runtime: DesktopRuntime, icon?: string): Promise<SplashController> {
  const { app, windows } = runtime;
  const html = buildSplashHtml(app.version, loadSplashLogoDataUrl(app.resourcesFolder, icon));
  const window = await windows.create({
    width: 500,
    height: 340,
    address: `data:text/html;charset=utf-8,${encodeURIComponent(html)}`,
    kind: 'plain',
    frame: 'none',
    background: '#121214',
    title: 'Vantoro.AI Studio',
    icon,
  });
  const began = Date.now();
  let isDismissed = false;
  let isTimedOut = false;

  const handOver = async (target: DesktopWindow) => {
    // The splash closes even if `target` is closed meanwhile: left open, it would keep the studio running.
    const closed = new Promise<void>((resolve) => target.on('closed', resolve));
    try {
      if (!target.isDestroyed) await Promise.race([target.show(), closed]);
    } finally {
      await window.destroy();
    }
  };
  const dismiss = (target: DesktopWindow) => {
    if (isDismissed) return;
    isDismissed = true;
    clearTimeout(safety);
    const warn = (error: unknown) => console.warn('[main] 启动闪屏交接失败:', error);
    setTimeout(() => void handOver(target).catch(warn), Math.max(0, MIN_DISPLAY_MS - (Date.now() - began)));
  };
  const safety = setTimeout(() => {
    isTimedOut = true;
    void window.destroy();
  }, SAFETY_TIMEOUT_MS);

  window.on('open-refused', ({ address }) => {
    if (address === 'splash://minimize') void window.minimise();
    if (address === 'splash://close') app.quit();
  });
  // Closing the splash cancels the start-up.
  window.on('closed', () => {
    clearTimeout(safety);
    if (!isDismissed && !isTimedOut) app.quit();
  });
  return { window, dismiss };
}

export function findIcon(resourcesFolder: string): string | undefined {
  const file = join(resourcesFolder, 'icons/icon.png');
  if (existsSync(file)) return file;
  console.warn('[main] 应用图标加载后 image 为空，路径:', file);
  return undefined;
}

function loadSplashLogoDataUrl(resourcesFolder: string, icon?: string): string | undefined {
  const logo = read(join(resourcesFolder, 'icons/logo.svg'))?.toString('utf8');
  if (logo?.includes('<svg')) return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(logo)}`;
  const image = icon?.endsWith('.png') ? read(icon) : undefined;
  return image?.length ? `data:image/png;base64,${image.toString('base64')}` : undefined;
}

function read(file: string): Buffer | undefined {
  try {
    return readFileSync(file);
  } catch {
    // The splash opens without the picture.
    return undefined;
  }
}

const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };
export const escapeSplashText = (value: string): string => value.replace(/[&<>"']/g, (sign) => ESCAPES[sign]!);

const steps = () => [
  [say('正在打开工作台…'), 28],
  [say('正在装载蓝图…'), 56],
  [say('正在启动扩展宿主…'), 82],
  [say('准备就绪'), 100],
];

function buildSplashHtml(version: string, logo?: string): string {
  return `<!doctype html>
<html lang="${htmlLanguage()}">
<meta charset="utf-8">
<title>Vantoro.AI Studio</title>
${logo ? `<link rel="icon" href="${logo}">` : ''}
<style>
  :root { color-scheme: dark }
  * { box-sizing: border-box }
  html { background: #121214 }
  body { margin: 0; height: 100vh; overflow: hidden; display: flex; flex-direction: column; padding: 16px 20px 22px;
    border: 1px solid #ffffff14; border-radius: 12px; background: radial-gradient(120% 90% at 50% 0, #1d1d24, #121214 70%);
    color: #f5f5f7; font: 13px/1.5 Inter, "Noto Sans CJK SC", "PingFang SC", "Microsoft YaHei", system-ui, sans-serif;
    -webkit-app-region: drag; user-select: none; cursor: default }
  header, footer div { display: flex; align-items: center; justify-content: space-between }
  small { color: #8e8e99; font-size: 12px; font-variant-numeric: tabular-nums }
  button { -webkit-app-region: no-drag; width: 28px; height: 24px; padding: 0; border: 0; border-radius: 6px;
    background: none; color: #8e8e99 }
  button:hover, button:focus-visible { background: #ffffff14; color: #f5f5f7; outline: none }
  #close:hover, #close:focus-visible { background: #e5484d }
  svg { width: 12px; height: 12px; stroke: currentColor; fill: none; stroke-width: 1.3; vertical-align: -1px }
  main { flex: 1; display: grid; place-content: center; justify-items: center; gap: 4px; text-align: center }
  img { width: 40px; height: 40px; margin-bottom: 10px }
  h1 { margin: 0; font-size: 20px; font-weight: 600; letter-spacing: .01em }
  p { margin: 0; color: #a1a1ab }
  #track { height: 3px; border-radius: 2px; background: #ffffff14; overflow: hidden; margin-bottom: 10px }
  #bar { height: 100%; width: 15%; border-radius: 2px; background: linear-gradient(90deg, #6d5efc, #a78bfa);
    transition: width .35s ease-out }
  i { width: 6px; height: 6px; margin-right: 8px; border-radius: 50%; background: #a78bfa; animation: blink 1.2s infinite }
  footer span { display: flex; align-items: center; color: #c9c9d1 }
  @keyframes blink { 50% { opacity: .3 } }
  @media (prefers-reduced-motion: reduce) { i { animation: none } #bar { transition: none } }
</style>
<header><small>v${escapeSplashText(version)}</small><span>
  <button title="${say('最小化')}" aria-label="${say('最小化')}" onclick="window.open('splash://minimize')"><svg viewBox="0 0 12 12"><path d="M2 6h8"/></svg></button>
  <button title="${say('关闭')}" aria-label="${say('关闭')}" id="close" onclick="window.open('splash://close')"><svg viewBox="0 0 12 12"><path d="m2.5 2.5 7 7m0-7-7 7"/></svg></button>
</span></header>
<main>${logo ? `<img src="${logo}" alt="">` : ''}<h1>Vantoro.AI Studio</h1><p>${say('互动影游创作工具')}</p></main>
<footer><div id="track" style="display:block"><div id="bar"></div></div>
  <div><span><i></i><b id="text" style="font-weight:400">${say('正在打开工作台…')}</b></span><small id="percent">15%</small></div></footer>
<script>
  const steps = ${JSON.stringify(steps())};
  const get = (id) => document.getElementById(id);
  const next = () => {
    const [text, percent] = steps.shift();
    get('text').textContent = text;
    get('percent').textContent = percent + '%';
    get('bar').style.width = percent + '%';
    if (steps.length) setTimeout(next, 300);
  };
  next();
</script>
</html>`;
}
