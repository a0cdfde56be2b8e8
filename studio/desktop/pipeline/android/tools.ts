// Runs Android's own tools, if it finds them, to align and check a package. Packages are complete without them.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { findOnSearchPath, findResource, type Installation, runProgram } from '../installation.ts';
import { checkAbort } from '../packagingJobs.ts';

const ENDING = process.platform === 'win32' ? '.exe' : '';
const WINDOWS_JAVA_HOMES = ['Microsoft\\jdk-17.0.20.101-hotspot', 'Java\\jdk-17', 'Eclipse Adoptium\\jdk-17'].map(
  (folder) => `C:\\Program Files\\${folder}`,
);
const DEBIAN_APKSIGNER = '/usr/share/java/apksigner.jar';

async function runAndroidTool(program: string, args: string[], signal: AbortSignal): Promise<void> {
  try {
    await runProgram(program, args, { signal, windowsHide: true });
  } finally {
    checkAbort(signal);
  }
}

/** Returns whether `aligned` was written. */
export async function zipalign(app: Installation, apk: string, aligned: string, signal: AbortSignal): Promise<boolean> {
  const program = findResource(app, `tools/zipalign${ENDING}`);
  if (!program) return false;
  try {
    await runAndroidTool(program, ['-p', '-f', '4', apk, aligned], signal);
    return true;
  } catch (error) {
    checkAbort(signal);
    console.warn('[apkPackagingEngine] zipalign 失败，沿用已自行对齐的安装包:', error);
    return false;
  }
}

/** Throws if apksigner refuses the signature. Returns false if apksigner or Java is missing. */
export async function verifyWithApksigner(app: Installation, apk: string, signal: AbortSignal): Promise<boolean> {
  const jar = findResource(app, 'tools/apksigner.jar') ?? [DEBIAN_APKSIGNER].find(existsSync);
  if (!jar) return false;
  const java = resolveJavaExecutable();
  if (java) await runAndroidTool(java, ['-jar', jar, 'verify', '--min-sdk-version', '24', apk], signal);
  else console.warn('[apkPackagingOutput] Java unavailable; using internal V2 verification');
  return Boolean(java);
}

function resolveJavaExecutable(): string | undefined {
  const homes = [process.env.JAVA_HOME || [], process.platform === 'win32' ? WINDOWS_JAVA_HOMES : []].flat();
  const name = `java${ENDING}`;
  return homes.map((home) => join(home, 'bin', name)).find(existsSync) ?? findOnSearchPath(name);
}
