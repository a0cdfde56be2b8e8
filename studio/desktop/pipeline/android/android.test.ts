/*
 * Runs Android packaging and the handling of release keys on real files in folders made for each
 * test. The packaging tests are skipped unless both command-line tools are found, while the key
 * test always runs. That last test is one sequence over a single folder: each step relies on the
 * files that the steps before it left, so they can't be reordered.
 */
import { execFileSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { copyFile, mkdir, readdir, readFile, rm, rmdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { strFromU8, unzipSync } from 'fflate';
import { expect, test, vi } from 'vitest';
import type { AndroidPackagingConfig } from '../../bridge/records.ts';
import { filesIn, folderWith } from '../../project/testFolder.ts';
import { findOnSearchPath } from '../installation.ts';
import { generateProjectCertificateOnMain, loadReleaseMaterial } from './certificate.ts';
import { executeAndroidPackaging } from './run.ts';

const resourcesFolder = fileURLToPath(new URL('../../../resources', import.meta.url));
const LAST = 'build/apk/Rain-1.0.apk';
const CONFIG = { projectKey: 'key' };

const hasTools = ['apktool', 'aapt'].every((name) => findOnSearchPath(name));

async function packaging() {
  const root = await folderWith({
    'build/dist/index.html': '<head></head>',
    'build/dist/A.MP4': 'odd',
    [LAST]: 'last',
  });
  const app = { isPackaged: false, resourcesFolder, userDataFolder: root };
  // Aborts the job at the first progress report that reaches `cancelAt`. No percentage reaches
  // Infinity, so a run without that argument is never cancelled. Each run has its own controller,
  // so one cancelled run doesn't stop the next.
  const run = (changes: Partial<AndroidPackagingConfig>, cancelAt = Infinity) => {
    const job = new AbortController();
    const config = {
      appName: 'Rain',
      packageName: 'org.example.rain',
      versionName: '1.0',
      versionCode: 12,
      appConfig: CONFIG,
      ...changes,
    };
    const notify = ({ percent }: { percent: number }) => percent >= cancelAt && job.abort();
    return executeAndroidPackaging(app, root, join(root, 'build/dist'), config, notify, job.signal);
  };
  return { root, run };
}

test.runIf(hasTools)('a diagnostic package has a name of its own, and can have a very long one', async () => {
  const { root, run } = await packaging();
  // Five characters repeated twelve times take 180 bytes in UTF-8. With the 19 bytes of
  // "-1.0-diagnostic.apk" the file name has 199, still below the 255 that common file systems
  // allow.
  const appName = '很长的名字'.repeat(12);
  const { finalApkPath, error } = await run({ appName, baseVariant: 'diagnostic' });
  // `toEqual` ignores undefined properties, so leaving `error` out of the expected object still
  // demands that there is none.
  expect({ finalApkPath, error }).toEqual({ finalApkPath: join(root, `build/apk/${appName}-1.0-diagnostic.apk`) });
  const badging = execFileSync('aapt', ['dump', 'badging', finalApkPath], { encoding: 'utf8' });
  expect(badging).toContain(`application-label:'${appName}'`);
  expect(badging).toContain("versionCode='12' versionName='1.0'");
  expect(badging).toContain('application-debuggable');
  const files = unzipSync(await readFile(finalApkPath));
  // Unlike a dot, `[^]` also matches line breaks, so the marker may stand on any line before the
  // closing head tag.
  expect(strFromU8(files['assets/public/index.html']!)).toMatch(/VantoroMediaDiagnostic[^]*<\/head>/);
  expect(JSON.parse(strFromU8(files['assets/public/app-config.json']!))).toEqual(CONFIG);
});

test.runIf(hasTools)('neither a cancellation nor an icon that is the key touches the last package', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { root, run } = await packaging();
  for (const percent of [72, 92, 96]) expect(await run({}, percent)).toMatchObject({ success: false, cancelled: true });
  expect((await run({ appIconAssetId: '.HV/certs/release.key.pk8' })).error).toContain('必须是作品文件夹内的图片');
  // This file does lie in the work folder, so the refusal has to come from its content.
  expect((await run({ appIconAssetId: 'build/dist/index.html' })).error).toContain('不是可识别的图片');
  // Compares the whole folder, so a leftover partial file fails the test just as a changed package
  // would.
  expect(await filesIn(join(root, 'build/apk'))).toEqual({ 'Rain-1.0.apk': 'last' });
});

test('a release key is never lost, and never signs under the certificate of another', async () => {
  const root = await folderWith();
  const certs = join(root, '.HV/certs');
  const first = await loadReleaseMaterial(root, '雨夜 Rain!');
  const certificate = new X509Certificate(first.certDer);
  // Of the name '雨夜 Rain!' only the ASCII letters reach the certificate's subject.
  expect(certificate.subject).toBe('C=CN\nO=Vantoro\nCN=Rain');
  expect(certificate.verify(certificate.publicKey)).toBe(true);
  // The mask drops the file type bits; what remains lets only the owner read and write the key.
  expect((await stat(join(certs, 'release.key.pk8'))).mode & 0o777).toBe(0o600);
  await rm(join(certs, 'release.cert.pem'));
  // The result must equal the first in full, certificate included, although the certificate's own
  // file is gone.
  expect(await loadReleaseMaterial(root, 'Rain')).toEqual(first);

  // It refuses the write as a full disk does.
  await mkdir(join(certs, 'release.keystore.tmp'));
  // A folder now occupies the temporary file's name, so writing there fails, and the old material
  // must still load afterwards.
  await expect(generateProjectCertificateOnMain(root)).rejects.toThrow('EISDIR');
  expect(await loadReleaseMaterial(root, 'Rain')).toEqual(first);
  await rmdir(join(certs, 'release.keystore.tmp'));
  await generateProjectCertificateOnMain(root);
  // A successful replacement moves the old files into a folder of their own, from which the old
  // key can be recovered unchanged.
  const aside = (await readdir(certs)).find((name) => name.startsWith('replaced-'))!;
  expect(await readFile(join(certs, aside, 'release.key.pk8'), 'utf8')).toBe(first.privateKeyPem);
  // Puts the old key beside the new certificate, a pair that must be refused.
  await copyFile(join(certs, aside, 'release.key.pk8'), join(certs, 'release.key.pk8'));
  await expect(loadReleaseMaterial(root, 'Rain')).rejects.toThrow('不配对');

  // Asking for the first certificate by its fingerprint changes the refusal: the folder now holds
  // another one, so the wanted one counts as missing.
  await expect(loadReleaseMaterial(root, 'Rain', certificate.fingerprint256)).rejects.toThrow('没有这个作品的发布证书');
  await rm(join(certs, 'release.key.pk8'));
  await expect(loadReleaseMaterial(root, 'Rain')).rejects.toThrow('没有这个作品的发布证书');
  await rm(certs, { recursive: true });
  // Without a fingerprint an empty folder gets a new key, as at the start of this test. With one,
  // it must fail instead.
  await expect(loadReleaseMaterial(root, 'Rain', certificate.fingerprint256)).rejects.toThrow('没有这个作品的发布证书');
});
