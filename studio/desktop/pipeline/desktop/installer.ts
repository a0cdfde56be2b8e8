// Has makensis pack an application's folder into a setup program.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { moveFileAtomicStrict } from '../../project/strictWrite.ts';
import { unfinishedIn } from '../../project/wholeFiles.ts';
import { endWithStudio } from '../childPrograms.ts';
import { findOnSearchPath, findResource, type Installation } from '../installation.ts';
import { readMediaHeader } from '../mediaJobs.ts';
import { checkAbort } from '../packagingJobs.ts';
import { collectFiles, megabytes, sizeOfFiles } from '../shippedFiles.ts';
import { type InstallerFacts, installerScript } from './installerScript.ts';

export const MAX_INSTALLER_BYTES = 2 ** 31 - 2 ** 20;
const REPORT_INTERVAL_MS = 400;
const HEARTBEAT_MS = 2000;
/** With this stub, makensis makes a 64-bit installer, to match the 64-bit program. */
const DEBIAN_64_BIT_STUB = '/usr/share/nsis/Stubs/lzma_solid-amd64-unicode';

export interface InstallerProgress {
  phase: 'packing' | 'compressing';
  processedFiles: number;
  totalFiles: number;
  processedBytes: number;
  elapsedMs: number;
}

interface InstallerRequest extends Omit<InstallerFacts, 'files' | 'outFile' | 'iconPath'> {
  outputPath: string;
  hostDir: string;
  /** An icon file's bytes. */
  icon?: Buffer | undefined;
  onProgress: (progress: InstallerProgress) => void;
  signal: AbortSignal;
}

export function resolveMakensis(app: Installation, hostDir: string): string {
  const shipped = 'tools/nsis/Bin/makensis.exe';
  const installed = join(process.env['ProgramFiles(x86)'] ?? 'C:/Program Files (x86)', 'NSIS/Bin/makensis.exe');
  const places =
    process.platform === 'win32'
      ? [join(hostDir, shipped), findResource(app, shipped), installed, findOnSearchPath('makensis.exe')]
      : [findOnSearchPath('makensis')];
  const found = places.find((path) => path && existsSync(path));
  if (found) return found;
  throw new Error(
    [
      '未找到 NSIS 工具链（makensis.exe）。生成 Windows 安装包需要它：',
      '  - 正式环境：随基座分发的 tools/nsis',
      '  - 开发环境：请安装 NSIS（Windows: winget install NSIS.NSIS；macOS: brew install makensis；Ubuntu: sudo apt install nsis）',
      '如果只需要可分发目录，可在打包设置中关闭「生成安装包」。',
    ].join('\n'),
  );
}

/** Makes the setup program. An older one is replaced only when the new one is complete. */
export async function buildWindowsInstaller(app: Installation, request: InstallerRequest): Promise<void> {
  const makensis = resolveMakensis(app, request.hostDir);
  const files = await collectFiles(request.appDir);
  const bytes = await sizeOfFiles(request.appDir, files);
  if (bytes > MAX_INSTALLER_BYTES) throw new Error(`作品共 ${megabytes(bytes, 0)} MB，超过安装包 2 GB 的上限`);

  const work = unfinishedIn(dirname(request.outputPath));
  await mkdir(work, { recursive: true });
  try {
    const [script, outFile] = [join(work, 'installer.nsi'), join(work, 'installer.exe')];
    const iconPath = request.icon && join(work, 'installer.ico');
    if (iconPath && request.icon) await writeFile(iconPath, request.icon);
    await writeFile(script, installerScript({ ...request, files, outFile, iconPath }));
    await runMakensisStreaming(makensis, script, files.length, request);
    const start = Buffer.from(await readMediaHeader(outFile, 2).catch(() => [])).toString();
    if (start !== 'MZ') throw new Error(start ? '生成的安装器不是有效 PE 文件' : 'NSIS 编译成功但未产出安装器文件');
    await moveFileAtomicStrict(outFile, request.outputPath);
  } finally {
    await rm(work, { recursive: true, force: true }).catch((error: unknown) =>
      console.warn('[desktop-packaging] 安装包临时目录未能清理:', error),
    );
  }
}

async function runMakensisStreaming(makensis: string, script: string, totalFiles: number, request: InstallerRequest) {
  const { onProgress, signal } = request;
  const began = Date.now();
  const progress: InstallerProgress = {
    phase: 'packing',
    processedFiles: 0,
    totalFiles,
    processedBytes: 0,
    elapsedMs: 0,
  };
  const report = () => {
    progress.elapsedMs = Date.now() - began;
    onProgress({ ...progress });
  };
  const readLine = (line: string) => {
    const bytes = /^File:\s+".*"\s+(\d+)\s+bytes\s*$/.exec(line)?.[1];
    if (bytes) {
      progress.processedFiles++;
      progress.processedBytes += Number(bytes);
      if (Date.now() - began - progress.elapsedMs >= REPORT_INTERVAL_MS) report();
    } else if (progress.phase === 'packing' && /writing output/i.test(line)) {
      progress.phase = 'compressing';
      report();
    }
  };
  report();
  checkAbort(signal);

  const target = existsSync(DEBIAN_64_BIT_STUB) ? ['-XTarget amd64-unicode'] : [];
  const child = spawn(makensis, ['-V4', ...target, script], {
    cwd: dirname(script),
    // On Linux, makensis reads file names in the encoding of the locale.
    env: process.platform === 'linux' ? { ...process.env, LC_ALL: 'C.UTF-8' } : process.env,
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  });
  endWithStudio(child);
  const kill = () => child.kill('SIGKILL');
  signal.addEventListener('abort', kill);
  const heartbeat = setInterval(report, HEARTBEAT_MS);
  let errors = '';
  createInterface(child.stdout).on('line', readLine);
  child.stderr.setEncoding('utf8').on('data', (part: string) => (errors = (errors + part).slice(-4000)));
  try {
    const [code] = (await once(child, 'close')) as [number | null];
    checkAbort(signal);
    if (code !== 0) throw new Error(`makensis 退出码 ${code}\n${errors}`);
    report();
  } finally {
    clearInterval(heartbeat);
    signal.removeEventListener('abort', kill);
  }
}
