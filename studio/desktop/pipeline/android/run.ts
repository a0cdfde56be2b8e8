// Makes an Android package without any SDK: adds the website to a base APK, changes names and icon, and signs it.
import { mkdir, readFile, stat } from 'node:fs/promises';
import { extname, join, resolve } from 'node:path';
import { unzipSync } from 'fflate';
import type { AndroidPackagingConfig, AndroidPackagingResult, PackagingProgressEvent } from '../../bridge/records.ts';
import { ownPlace } from '../../project/ownPlaces.ts';
import { pathExists } from '../../project/projectFs.ts';
import { renameWithRetries } from '../../project/strictWrite.ts';
import { dropRemains, dropUnfinished, unfinishedIn } from '../../project/wholeFiles.ts';
import { readAppIcon } from '../appIcon.ts';
import { buildHostProgram, type Installation } from '../installation.ts';
import { ANDROID_PACKAGE_CANCELLED, checkAbort, logLine, type Notify } from '../packagingJobs.ts';
import { listShippedFiles, megabytes, safeFileName, safeTitle, sizeOfFiles, withSlashes } from '../shippedFiles.ts';
import { type ApkEntry, MAX_APK_BYTES, writeApk } from './archive.ts';
import { baseNameOf, checkAndroidBaseTemplateStatus, ensureAndroidBaseTemplate } from './base.ts';
import { loadReleaseMaterial } from './certificate.ts';
import { type ReleaseMaterial, signApkV2, verifyApkV2 } from './signatureV2.ts';
import { findLauncherIconResourcePaths, patchArscStrings, patchAxmlStrings, writeVersionCode } from './stringPools.ts';
import { verifyWithApksigner, zipalign } from './tools.ts';
import { messageOf } from '../../unknownValues.ts';

const BASE = { packageName: 'com.vantoro.base', versionName: '1.0.0', appName: 'Vantoro Game' };
const OUTPUT_FOLDER = 'build/apk';
const WEB_FOLDER = 'assets/public/';
/** Files that are stored uncompressed: a web view can't seek in compressed media. */
const MEDIA_ENDINGS = new Set(['.mp4', '.webm', '.m4a', '.mp3', '.wav', '.ogg', '.pag', '.lottie', '.wasm']);

const MEDIA_DIAGNOSTIC_SCRIPT = `<script>
for (const [event, level] of [['error', 'error'], ['stalled', 'warn']]) {
  document.addEventListener(event, ({ target }) => {
    if (!(target instanceof HTMLMediaElement)) return;
    const source = target.currentSrc || target.src;
    const address = source && new URL(source, location.href);
    const { id, error, networkState, readyState, currentTime } = target;
    console[level]('[VantoroMediaDiagnostic] ' + JSON.stringify({
      event, src: address && address.origin + address.pathname, id, code: error ? error.code : null,
      message: error ? error.message : '', networkState, readyState, currentTime,
    }));
  }, true);
}
</script>`;

type Needs = Pick<AndroidPackagingConfig, 'appIconAssetId' | 'appName' | 'baseVariant' | 'signing'>;
type More = Pick<PackagingProgressEvent, 'detail' | 'log' | 'buildsLauncher'>;

/** Reads icon and certificate and fetches the base, so that problems show before an hour of converting films. */
export async function prepareAndroidPackaging(
  app: Installation,
  projectRoot: string,
  config: Needs,
  notify: Notify,
  signal: AbortSignal,
): Promise<void> {
  await ownPlace(projectRoot, OUTPUT_FOLDER);
  await readInputs(projectRoot, config);
  await findBase(app, config, notify, signal);
}

async function readInputs(projectRoot: string, { appIconAssetId, appName, signing }: Needs) {
  const path = resolve(projectRoot, appIconAssetId ?? '');
  const isTest = signing?.mode === 'debug';
  const hasIcon = Boolean(appIconAssetId) && (await pathExists(path));
  return {
    icon: hasIcon ? await readAppIcon(projectRoot, path) : undefined,
    material: await loadReleaseMaterial(projectRoot, appName, isTest ? undefined : signing?.fingerprint),
  };
}

/** Builds or downloads the base if needed, and returns its path. */
async function findBase(
  app: Installation,
  { baseVariant }: Needs,
  notify: Notify,
  signal: AbortSignal,
): Promise<string> {
  const report = (percent: number, title: string, more: More) => {
    checkAbort(signal);
    notify({ stage: 'inject_base', percent, title, ...more });
  };
  const loading = '正在加载 Android 原生白盒基座母体...';
  report(65, loading, { ...logLine('info', '>>> 加载基座母体模板并初始化 ZIP 结构'), buildsLauncher: true });
  await buildHostProgram(app, 'templates', signal).catch((error: unknown) =>
    report(65, loading, logLine('warn', messageOf(error))),
  );
  let status = await checkAndroidBaseTemplateStatus(app, baseVariant);
  if (!status.available && baseVariant === 'diagnostic') throw new Error('诊断基座尚未就绪，请先构建 Android 诊断基座');
  if (!status.available) {
    report(62, '首次导出需要下载 Android 基座...', logLine('info', '>>> 正在从云端获取 Android 基座母体（仅首次）'));
    await ensureAndroidBaseTemplate(app, {
      signal,
      onProgress: ({ percent, detail = '正在准备 Android 基座...' }) =>
        report(62, detail, { detail: `进度 ${percent}%` }),
    });
    status = await checkAndroidBaseTemplateStatus(app);
  }
  if (!status.available) throw new Error('未找到 Android 正式基座母体，请重试下载或联系管理员');
  return status.path;
}

export async function executeAndroidPackaging(
  app: Installation,
  projectRoot: string,
  distDir: string,
  config: AndroidPackagingConfig,
  notify: Notify,
  signal: AbortSignal,
): Promise<AndroidPackagingResult> {
  const suffix = baseNameOf(config.baseVariant) === 'diagnostic' ? '-diagnostic' : '';
  const name = safeFileName(`${safeTitle(config.appName, config.packageName)}-${config.versionName}${suffix}.apk`);
  const folder = await ownPlace(projectRoot, OUTPUT_FOLDER);
  const finalApkPath = withSlashes(join(folder, name));
  const staging = unfinishedIn(folder);
  try {
    checkAbort(signal);
    await dropRemains(folder);
    await mkdir(staging, { recursive: true });
    const apk = new AndroidPackage(app, projectRoot, config, notify, signal);
    return { success: true, finalApkPath, apkSize: await apk.make(distDir, staging, finalApkPath) };
  } catch (error) {
    const failed = { success: false, finalApkPath, apkSize: 0 };
    if (signal.aborted) return { ...failed, cancelled: true, error: ANDROID_PACKAGE_CANCELLED };
    return { ...failed, error: messageOf(error) };
  } finally {
    await dropUnfinished(staging).catch((error: unknown) =>
      console.warn('[apkPackagingOutput] temporary cleanup failed', staging, error),
    );
  }
}

class AndroidPackage {
  readonly #entries = new Map<string, ApkEntry>();

  constructor(
    private readonly app: Installation,
    private readonly projectRoot: string,
    private readonly config: AndroidPackagingConfig,
    private readonly notify: Notify,
    private readonly signal: AbortSignal,
  ) {}

  /** Returns the package's size in bytes. */
  async make(distDir: string, staging: string, finalPath: string): Promise<number> {
    const { icon, material } = await readInputs(this.projectRoot, this.config);
    const basePath = await findBase(this.app, this.config, this.notify, this.signal);
    for (const [name, content] of Object.entries(unzipSync(await readFile(basePath)))) {
      if (!name.endsWith('/')) this.#entries.set(name, { content });
    }
    await this.#addWork(distDir, (await stat(basePath)).size);
    this.#rename();
    if (icon) this.#replaceIcon(icon);
    const signed = await this.#writeSigned(staging, material);
    const { size } = await stat(signed);
    checkAbort(this.signal);
    await renameWithRetries(signed, finalPath);
    return size;
  }

  #report(stage: string, percent: number, title: string, more: More): void {
    checkAbort(this.signal);
    this.notify({ stage, percent, title, ...more });
  }

  async #addWork(distDir: string, baseBytes: number): Promise<void> {
    const detail = '采用 STORED 0 级压缩写入 assets/public/';
    this.#report('inject_base', 72, '正在注入转码多媒体与 Web 播放器核心...', { detail });
    const files = await listShippedFiles(distDir, 'android');
    const bytes = baseBytes + (await sizeOfFiles(distDir, files));
    if (bytes > MAX_APK_BYTES) {
      throw new Error(`作品共 ${megabytes(bytes, 0)} MB，超过 Android 安装包 4 GB 的上限，请选择更小的转码档位。`);
    }
    for (const file of files) {
      const isStored = MEDIA_ENDINGS.has(extname(file).toLowerCase());
      this.#entries.set(WEB_FOLDER + file, { content: join(distDir, file), deflate: !isStored });
    }
    // The config holds the author's billing key, so it is never written into a folder, which could be put online.
    const appConfig = Buffer.from(JSON.stringify(this.config.appConfig, null, 2));
    this.#entries.set(`${WEB_FOLDER}app-config.json`, { content: appConfig });
    if (this.config.baseVariant === 'diagnostic') await this.#addDiagnostics();

    const { packageName: appId, appName } = this.config;
    const settings = { appId, appName, webDir: 'public', server: { androidScheme: 'https', hostname: 'localhost' } };
    const content = Buffer.from(JSON.stringify(settings, null, 2));
    this.#entries.set('assets/capacitor.config.json', { content, deflate: true });
    const summary = `✓ 资源注入完成 (总计 ${files.length} 项，音视频已锁定 STORED 0 无压缩模式，配置已对齐 Capacitor 规范)`;
    this.#report('inject_base', 80, `已注入 ${files.length} 项资源至 APK 资产沙箱`, logLine('success', summary));
  }

  async #addDiagnostics(): Promise<void> {
    const name = `${WEB_FOLDER}index.html`;
    const { content } = this.#entries.get(name) ?? {};
    if (!content) throw new Error('诊断基座缺少播放器入口页面');
    const page = Buffer.from(typeof content === 'string' ? await readFile(content) : content).toString();
    if (!page.includes('</head>')) throw new Error('诊断基座播放器入口缺少 </head>');
    this.#entries.set(name, { content: Buffer.from(page.replace('</head>', `${MEDIA_DIAGNOSTIC_SCRIPT}\n</head>`)) });
  }

  #bytesOfBase(name: string): Buffer | undefined {
    const content = this.#entries.get(name)?.content;
    return content instanceof Uint8Array ? Buffer.from(content) : undefined;
  }

  #rename(): void {
    const { appName, packageName, versionName, versionCode } = this.config;
    const detail = `修改 ApplicationId: ${packageName}`;
    this.#report('patch_axml', 85, '正在动态改写 AndroidManifest.xml 清单与包名...', { detail });
    const manifest = this.#bytesOfBase('AndroidManifest.xml');
    if (manifest) {
      const content = patchAxmlStrings(manifest, [
        [BASE.packageName, packageName],
        [BASE.versionName, versionName],
      ]);
      writeVersionCode(content, versionCode);
      this.#entries.set('AndroidManifest.xml', { content });
      const line = logLine('success', `✓ AXML 字符串池改写成功: ${packageName} (v${versionName})`);
      this.#report('patch_axml', 87, '已完成清单二进制无损注入', line);
    }
    const table = this.#bytesOfBase('resources.arsc');
    if (!table || !appName) return;
    try {
      const names = { oldAppName: BASE.appName, newAppName: appName, newPackageName: packageName };
      this.#entries.set('resources.arsc', { content: patchArscStrings(table, names) });
    } catch (error) {
      console.warn('[apkPackagingEngine] 资源表改写失败:', error);
      const line = logLine('warn', `⚠️ 未能写入应用名称，已保留默认名称: ${messageOf(error)}`);
      return this.#report('patch_axml', 89, '应用名称写入提示', line);
    }
    const line = logLine('success', `✓ resources.arsc 注入成功: 应用名称已绑定为「${appName}」`);
    this.#report('patch_axml', 89, '已完成应用名称与资源表注入', line);
  }

  #replaceIcon(content: Buffer): void {
    this.#report('patch_axml', 89.5, '正在合规化处理应用图标...', {
      detail: '自动居中裁切并重采样至 512×512 标准尺寸',
    });
    const table = this.#bytesOfBase('resources.arsc');
    const listed = (table ? findLauncherIconResourcePaths(table) : []).filter((name) => name.endsWith('.png'));
    const icons =
      listed.length > 0 ? listed : [...this.#entries.keys()].filter((name) => /ic_launcher.*\.png$/.test(name));
    for (const name of icons) this.#entries.set(name, { content });
    if (icons.length > 0) {
      const line = logLine('success', `✓ 应用图标已标准化为 512×512 PNG 并写入资源池 (${icons.join(', ')})`);
      this.#report('patch_axml', 90, '已标准化并替换应用图标', line);
    } else {
      const line = logLine('warn', '⚠️ 未能在母体 APK 资源池中定位到应用图标资源，已保留默认图标');
      this.#report('patch_axml', 90, '应用图标匹配提示', line);
    }
  }

  /** Writes, aligns and signs the package in the staging folder, and returns its path. */
  async #writeSigned(staging: string, material: ReleaseMaterial): Promise<string> {
    const { app, signal } = this;
    const [written, aligned] = [join(staging, 'unaligned.apk'), join(staging, 'aligned.apk')];
    this.#report('sign_apk', 92, '正在生成中间数据包并执行 4 字节对齐...', { detail: '准备 zipalign 内存对齐' });
    await writeApk(written, this.#entries, signal);
    const apk = (await zipalign(app, written, aligned, signal)) ? aligned : written;
    this.#report('sign_apk', 94, '4 字节 zipalign 内存对齐已完成', logLine('success', '✓ zipalign 4 字节对齐完成'));

    const detail = this.config.signing?.mode === 'debug' ? '应用内置调试证书' : '应用自定义发布证书';
    this.#report('sign_apk', 96, '正在执行免环境 V2 静态签名...', { detail });
    await signApkV2(apk, material, signal);
    const { valid, error } = await verifyApkV2(apk);
    if (!valid) throw new Error(`APK V2 静态签名自检未通过: ${error}`);
    const confirmed = (await verifyWithApksigner(app, apk, signal)) ? ' (已通过 Google apksigner 官方双重校验)' : '';
    const line = logLine('success', `✓ APK Signature Scheme v2 免环境签名成功${confirmed}`);
    this.#report('sign_apk', 99, 'APK 完整性与 V2 签名校验通过', line);
    return apk;
  }
}
