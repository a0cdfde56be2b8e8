// Makes a desktop application: a copy of the host with player and work inside.
import { createHash } from 'node:crypto';
import { cp, mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { createQueues } from '../../bridge/queue.ts';
import type {
  DesktopApplication,
  DesktopPackagingConfig,
  DesktopPackagingResult,
  DesktopPlatform,
  PackagingProgressEvent,
} from '../../bridge/records.ts';
import { ownPlace } from '../../project/ownPlaces.ts';
import { copyNumber, findFreePath, pathExists, readJsonRecord } from '../../project/projectFs.ts';
import { renameWithRetries } from '../../project/strictWrite.ts';
import { readAppIcon } from '../appIcon.ts';
import { buildHostProgram, type Installation } from '../installation.ts';
import { computeFileSha256 } from '../mediaFiles.ts';
import { checkAbort, logLine, type Notify } from '../packagingJobs.ts';
import { preparePlayer } from '../playerBuild.ts';
import * as shipped from '../shippedFiles.ts';
import { writePageTitle } from '../web/shell.ts';
import { applyWindowsBranding, buildIco } from './branding.ts';
import { HOST_NAME, hostFolderName, resolveDesktopBasePath } from './host.ts';
import { buildWindowsInstaller, type InstallerProgress, MAX_INSTALLER_BYTES, resolveMakensis } from './installer.ts';
import { readMain, workIdIn } from '../../project/storyFiles.ts';
import { dropUnfinished, moveToFreeName, unfinishedIn } from '../../project/wholeFiles.ts';
import { cleanupOutputDirs, publishOutputDir } from './outputFolders.ts';
import { applyWindowsSignature, openSigningStore, type WindowsSigner } from './signing.ts';
import { messageOf } from '../../unknownValues.ts';

const { collectFiles, copyFiles, megabytes, safeFileName, safeTitle, withSlashes } = shipped;
const OUTPUT_FOLDER = 'build/desktop';
const DATA_FILES = ['bundle.json', 'index.json', 'loading-screen.json'];
const SPLASH_ELEMENT = '<div id="vantoro-boot-splash"';

type More = Pick<PackagingProgressEvent, 'detail' | 'log' | 'buildsLauncher'>;

interface Inputs {
  icon?: Buffer;
  signer?: WindowsSigner;
}

/** Reads icon and certificate and fetches the host, so that problems show before an hour of converting films. */
export async function prepareDesktopPackaging(
  app: Installation,
  projectRoot: string,
  config: DesktopPackagingConfig,
  notify: Notify,
  signal: AbortSignal,
): Promise<void> {
  await readInputs(projectRoot, config);
  const hostDir = await fetchHost(app, config.platform, notify, signal);
  if (config.platform !== 'win32' || !config.makeInstaller) return;
  // Only warnings: the application is useful without an installer. But the author may prefer to stop here.
  const warn = (text: string) => notify({ stage: 'prepare', percent: 12, title: '打包提示', ...logLine('warn', text) });
  try {
    resolveMakensis(app, hostDir);
  } catch (error) {
    warn(messageOf(error));
  }
  const sizes = (config.mediaPaths ?? []).map((path) => stat(join(projectRoot, path)).catch(() => ({ size: 0 })));
  const bytes = (await Promise.all(sizes)).reduce((sum, { size }) => sum + size, 0);
  if (bytes > MAX_INSTALLER_BYTES) {
    warn(
      `作品用到的素材共 ${megabytes(bytes, 0)} MB，安装包最多容纳 2 GB：转码后若仍超出，将只有应用目录而没有安装包。`,
    );
  }
}

async function readInputs(
  projectRoot: string,
  { platform, iconPngPath, signing }: DesktopPackagingConfig,
): Promise<Inputs> {
  await ownPlace(projectRoot, OUTPUT_FOLDER);
  if (platform !== 'win32') return {};
  const inputs: Inputs = {};
  if (iconPngPath) {
    if (!(await pathExists(iconPngPath))) throw new Error(`自定义图标不存在: ${iconPngPath}`);
    // Windows shows no icon larger than 256 pixels.
    inputs.icon = await readAppIcon(projectRoot, iconPngPath, 256);
  }
  if (signing?.pkcs12Path) {
    const { pkcs12Path, password } = signing;
    if (!(await pathExists(pkcs12Path))) throw new Error(`签名证书不存在: ${pkcs12Path}`);
    inputs.signer = openSigningStore(await readFile(pkcs12Path), password);
  }
  return inputs;
}

/** Builds or downloads the host if needed, and returns its folder. */
async function fetchHost(
  app: Installation,
  platform: DesktopPlatform,
  notify: Notify,
  signal: AbortSignal,
): Promise<string> {
  const report = (percent: number, title: string, more?: More) => {
    checkAbort(signal);
    notify({ stage: 'prepare', percent, title, ...more });
  };
  report(5, '正在校验桌面基座...', { buildsLauncher: true });
  await buildHostProgram(app, hostFolderName(platform), signal).catch((error: unknown) =>
    report(5, '正在校验桌面基座...', logLine('warn', messageOf(error))),
  );
  return resolveDesktopBasePath(app, platform, {
    signal,
    onProgress: ({ phase, percent, detail }) => {
      const title = phase === 'download' ? '正在下载桌面基座（首次打包）' : '正在准备桌面基座';
      report(Math.min(12, Math.round(5 + percent * 0.07)), title, { detail });
    },
  });
}

/** One run at a time for each project, since a run deletes the folders of earlier ones. */
const runs = createQueues();

export function executeDesktopPackaging(
  app: Installation,
  projectRoot: string,
  distDir: string,
  config: DesktopPackagingConfig,
  notify: Notify,
  signal: AbortSignal,
): Promise<DesktopPackagingResult> {
  return runs(projectRoot, async () => {
    const application = new DesktopPackage(app, projectRoot, config, notify, signal);
    try {
      return await application.make(distDir);
    } catch (error) {
      await dropUnfinished(application.staging).catch((leftover: unknown) =>
        console.warn('[desktop-packaging] 暂存目录未能清理:', leftover),
      );
      if (signal.aborted) return { success: false, cancelled: true, error: '已取消桌面应用打包' };
      return { success: false, error: messageOf(error) };
    }
  });
}

class DesktopPackage {
  readonly staging: string;
  readonly #outputRoot: string;
  readonly #title: string;
  readonly #safeTitle: string;
  readonly #isWindows: boolean;
  /** Path of the program within the application's folder. */
  readonly #program: string;
  readonly #resources: string;
  readonly #applied = { icon: false, versionInfo: false, signed: false };
  readonly #warnings: string[] = [];
  #inputs: Inputs = {};
  #workId = '';

  constructor(
    private readonly app: Installation,
    private readonly projectRoot: string,
    private readonly config: DesktopPackagingConfig,
    private readonly notify: Notify,
    private readonly signal: AbortSignal,
  ) {
    this.#title = config.title || config.appName;
    // `safeTitle` removes dots and blanks at the end, since Windows drops them from a folder's name.
    this.#safeTitle = safeTitle(this.#title, config.packageName, HOST_NAME);
    this.#outputRoot = join(projectRoot, OUTPUT_FOLDER);
    this.staging = unfinishedIn(this.#outputRoot);
    this.#isWindows = config.platform === 'win32';
    this.#program = this.#isWindows ? `${this.#safeTitle}.exe` : `${HOST_NAME}.app/Contents/MacOS/${HOST_NAME}`;
    this.#resources = join(this.staging, this.#isWindows ? 'resources' : `${HOST_NAME}.app/Contents/Resources`);
  }

  async make(distDir: string): Promise<DesktopPackagingResult> {
    for (const name of DATA_FILES) {
      if (await pathExists(join(distDir, name))) continue;
      throw new Error(`作品构建数据不完整：缺少 ${name}，请先执行「导出构建」再打包桌面应用。`);
    }
    this.#inputs = await readInputs(this.projectRoot, this.config);
    this.#workId = workIdIn(await readMain(this.projectRoot)) ?? '';
    const playerDir = await preparePlayer(this.app, this.notify);
    const hostDir = await this.#copyHost();
    await this.#inject(playerDir, distDir);
    await this.#describe();
    await this.#verify();
    // The installer comes first: it takes minutes, and if it is cancelled, the last application must still be there.
    const wantsInstaller = this.#isWindows && this.config.makeInstaller;
    const installer = wantsInstaller ? await this.#makeInstaller(hostDir) : { installerPath: null };
    const outputDir = await this.#publish();
    const totalBytes = await shipped.dirSize(outputDir);

    const summary = logLine('success', `产物: ${outputDir} (${megabytes(totalBytes)} MB)`);
    this.notify({ stage: 'verify', percent: 100, title: '桌面应用打包完成', ...summary });
    for (const text of this.#warnings) {
      this.notify({ stage: 'verify', percent: 100, title: '打包提示', ...logLine('warn', text) });
    }
    return {
      success: true,
      outputDir: withSlashes(outputDir),
      executablePath: withSlashes(join(outputDir, this.#program)),
      totalBytes,
      applied: this.#applied,
      ...installer,
    };
  }

  #report(stage: string, percent: number, title: string, more?: More): void {
    checkAbort(this.signal);
    this.notify({ stage, percent, title, ...more });
  }

  async #copyHost(): Promise<string> {
    const hostDir = await fetchHost(this.app, this.config.platform, this.notify, this.signal);
    this.#report('prepare', 15, '正在复制基座目录...', { detail: hostDir });
    await mkdir(this.#outputRoot, { recursive: true });
    await cp(hostDir, this.staging, { recursive: true, verbatimSymlinks: true });
    return hostDir;
  }

  async #inject(playerDir: string, distDir: string): Promise<void> {
    const [player, game] = [join(this.#resources, 'player'), join(this.#resources, 'game-dist')];
    this.#report('inject_data', 40, '正在注入播放器...');
    for (const folder of [player, game]) await dropUnfinished(folder);
    const playerFiles = await collectFiles(playerDir);
    if (!playerFiles.includes('index.html')) throw new Error(`播放器产物不完整，缺少 index.html：${playerDir}`);
    await copyFiles(playerDir, playerFiles, player, this.signal);
    const hash = createHash('sha256');
    for (const path of playerFiles) hash.update(path).update(await computeFileSha256(join(player, path)));
    const source = `播放器来源 ${playerDir}（${hash.digest('hex').slice(0, 12)}…）`;
    this.#report('inject_data', 44, '播放器已注入', logLine('info', source));

    this.#report('inject_data', 45, '正在注入作品数据...', { detail: 'game-dist' });
    // Leaves out the player that a web export has put among the work's files, since it may be an older one.
    const isOwn = (path: string) => !playerFiles.includes(path) && !/^(?:static|assets)\/(?![0-9a-f]{64}\.)/.test(path);
    await copyFiles(distDir, (await shipped.listShippedFiles(distDir, 'desktop')).filter(isOwn), game, this.signal);

    const page = join(player, 'index.html');
    await writePageTitle(page, this.#title);
    if ((await readJsonRecord(join(game, 'boot-splash.json')))?.mode === 'none') {
      await writeFile(page, (await readFile(page, 'utf8')).replace(SPLASH_ELEMENT, '$& style="display:none"'));
    }
  }

  async #describe(): Promise<void> {
    this.#report('apply_metadata', 65, '正在写入应用元信息...');
    const host = { title: this.#title, window: { fullscreen: true, width: 1920, height: 1080 } };
    await writeFile(join(this.#resources, 'game-host.json'), JSON.stringify(host, null, 2));
    const program = join(this.staging, this.#program);
    const hostProgram = this.#isWindows ? join(this.staging, `${HOST_NAME}.exe`) : program;
    if (!(await pathExists(hostProgram))) throw new Error(`基座缺少可执行文件: ${hostProgram}`);
    if (!this.#isWindows) {
      this.#warnings.push('macOS 产物需在 macOS 构建机上重新签名与公证，当前仅完成数据注入。');
      return;
    }
    this.#report('apply_metadata', 68, '正在设置应用名称...');
    await renameWithRetries(hostProgram, program);
    await this.#brand(program);
    await this.#sign(program);
  }

  async #brand(program: string): Promise<void> {
    const { appName, versionName } = this.config;
    this.#report('apply_metadata', 72, '正在写入图标与版本信息...');
    const names = { productName: appName, fileDescription: this.#title, versionName, originalFilename: this.#program };
    const { iconCount, versionInfo } = await applyWindowsBranding(program, names, this.#inputs.icon);
    Object.assign(this.#applied, { icon: iconCount > 0, versionInfo });
    if (!versionInfo) this.#warnings.push('可执行文件不含版本信息资源，已跳过版本信息写入');
    const summary = `应用名 ${this.#program}，${iconCount > 0 ? `图标 ${iconCount} 个尺寸` : '沿用基座图标'}`;
    this.#report('apply_metadata', 76, '图标与版本信息已写入', logLine('success', summary));
  }

  async #sign(program: string): Promise<void> {
    const { signer } = this.#inputs;
    if (!signer) {
      this.#warnings.push('未配置签名证书：产物可直接运行，但首次启动会触发 SmartScreen 提示。');
      return;
    }
    this.#report('apply_metadata', 80, '正在写入代码签名...');
    await applyWindowsSignature(program, signer);
    this.#applied.signed = true;
    const summary = `签名证书: ${signer.info.subject}（有效期至 ${signer.info.notAfter}）`;
    this.#report('apply_metadata', 84, '代码签名已写入', logLine('success', summary));
  }

  async #verify(): Promise<void> {
    this.#report('verify', 88, '正在校验产物完整性...');
    for (const name of DATA_FILES) {
      const { size } = await stat(join(this.#resources, 'game-dist', name));
      if (size === 0) throw new Error(`注入后的 ${name} 为空，产物不完整`);
    }
    checkAbort(this.signal);
  }

  async #publish(): Promise<string> {
    const { outputDir, notes } = await publishOutputDir(this.staging, this.#outputRoot, this.#safeTitle, this.#workId);
    this.#warnings.push(...notes);

    this.notify({ stage: 'verify', percent: 97, title: '正在清理历史产物...' });
    const { removed, failed, freedBytes } = await cleanupOutputDirs(this.#outputRoot, outputDir, this.#workId);
    const freed = logLine('info', `释放 ${megabytes(freedBytes)} MB，删除 ${removed} 项`);
    if (removed > 0) this.notify({ stage: 'verify', percent: 98, title: '已清理历史产物', ...freed });
    if (failed > 0) this.#warnings.push(`有 ${failed} 个历史产物被占用，本次未清理（关闭正在运行的作品后会自动清理）`);
    return outputDir;
  }

  /** Makes the installer. A failure is only a warning, since the application is useful without one. */
  async #makeInstaller(hostDir: string): Promise<Pick<DesktopApplication, 'installerPath' | 'installerProblem'>> {
    const { versionName } = this.config;
    const outputPath = join(this.#outputRoot, safeFileName(`${this.#safeTitle}-${versionName}-setup.exe`));
    try {
      await buildWindowsInstaller(this.app, {
        appDir: this.staging,
        hostDir,
        outputPath,
        versionName,
        exeFileName: this.#program,
        productName: this.#safeTitle,
        workId: this.#workId || this.#title,
        icon: this.#inputs.icon && buildIco(this.#inputs.icon),
        signal: this.signal,
        onProgress: (progress) => this.notify({ stage: 'verify', title: '正在生成安装包...', ...describe(progress) }),
      });
    } catch (error) {
      checkAbort(this.signal);
      this.#warnings.push(`安装包生成失败（目录产物仍可用）: ${messageOf(error)}`);
      await this.#setAside(outputPath).catch((busy: unknown) => this.#warnings.push(messageOf(busy)));
      return { installerPath: null, installerProblem: messageOf(error) };
    }
    this.notify({ stage: 'verify', percent: 96, title: '安装包已生成', ...logLine('success', outputPath) });
    return { installerPath: withSlashes(outputPath) };
  }

  /** Renames the last installer of this name when no new one could be made; else it would pass for the new one. */
  async #setAside(installer: string): Promise<void> {
    if (!(await pathExists(installer))) return;
    const name = basename(installer).replace(/\.exe$/, '-old.exe');
    const place = await moveToFreeName(installer, () => findFreePath(this.#outputRoot, name, false, copyNumber));
    this.#warnings.push(`上一次的安装包已改名为 ${basename(place)}`);
  }
}

function describe({ phase, processedFiles, totalFiles, processedBytes, elapsedMs }: InstallerProgress) {
  if (phase === 'compressing') {
    return { percent: 96, detail: `正在 LZMA 压缩（体积优先，约 1-3 分钟）… 已用时 ${Math.round(elapsedMs / 1000)}s` };
  }
  return {
    percent: 92 + Math.min(3, Math.round((processedFiles / (totalFiles || 1)) * 3)),
    detail: `正在打包文件 ${processedFiles}/${totalFiles}（${megabytes(processedBytes, 0)} MB）`,
  };
}
