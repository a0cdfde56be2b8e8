// `node scripts/hosts.js [name…]`: builds the programs that exports carry, as far as their sources have changed. A studio that
// runs from these sources calls it when an export first needs one of them.
import { execSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { root } from './setup.js';

const resources = join(root, 'studio/resources');
const built = join(root, 'dist/resources');
const icon = join(resources, 'icons/icon');
const VERSION = '1.0.0';

const GO = {
  program: 'go',
  advice:
    '请先安装 Go（Windows: winget install GoLang.Go；macOS: brew install go；Ubuntu: sudo apt install golang-go），再重新导出。',
};
const APKTOOL = {
  program: 'apktool',
  advice:
    '请先安装 Java 与 Apktool（Windows: choco install apktool；macOS: brew install apktool；Ubuntu: sudo apt install apktool），再重新导出。',
};

/** By the folder that each fills. */
const PROGRAMS = {
  'web-launcher': { sources: 'launcher', build: buildWebLauncher },
  'player-host/win': { sources: 'launcher', build: buildWindowsHost },
  'player-host/mac': { sources: 'launcher', build: buildMacHost },
  templates: { sources: 'android-base', build: buildAndroidBases },
};

try {
  for (const name of process.argv.length > 2 ? process.argv.slice(2) : Object.keys(PROGRAMS)) await bringUpToDate(name);
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}

async function bringUpToDate(name) {
  const sources = join(resources, 'sources', PROGRAMS[name].sources);
  const sourceHash = hashOf([sources, fileURLToPath(import.meta.url), `${icon}.png`]);
  const target = join(built, name);
  const stamp = join(built, `${name.replace('/', '-')}.${sourceHash}`);
  const isFresh = () => fs.existsSync(stamp) && fs.existsSync(target);
  if (isFresh()) return;

  // Made aside and moved into place: another studio or test may be building, or reading, at the same time.
  fs.mkdirSync(dirname(target), { recursive: true });
  const work = fs.mkdtempSync(join(built, '.making-'));
  try {
    const output = join(work, 'output');
    fs.mkdirSync(output);
    await PROGRAMS[name].build({ sources, work, output, sourceHash });
    if (isFresh()) return;
    for (const old of fs.readdirSync(built))
      if (old.startsWith(`${name.replace('/', '-')}.`)) fs.rmSync(join(built, old));
    fs.rmSync(target, { recursive: true, force: true });
    fs.renameSync(output, target);
    fs.writeFileSync(stamp, '');
  } finally {
    fs.rmSync(work, { recursive: true, force: true });
  }
}

function hashOf(paths) {
  const hash = createHash('sha256');
  const add = (path) => {
    if (fs.statSync(path).isFile()) hash.update(fs.readFileSync(path));
    else for (const name of fs.readdirSync(path).toSorted()) add(join(path, name));
  };
  paths.forEach(add);
  return hash.digest('hex');
}

/** Arguments are plain names within `cwd`: a shell runs these tools, some of which are command files on Windows. */
function runTool({ program, advice }, args, cwd, env = {}) {
  try {
    execSync(`${process.platform === 'win32' ? 'where' : 'command -v'} ${program}`, { stdio: 'ignore' });
  } catch {
    throw new Error(advice);
  }
  const command = [program, ...args.map((word) => `"${word}"`)].join(' ');
  execSync(command, { cwd, env: { ...process.env, ...env }, stdio: ['ignore', 'ignore', 'pipe'] });
}

// The launcher and the desktop host: one program under several names

function compile({ sources, work }, GOOS, GOARCH) {
  fs.cpSync(sources, join(work, 'go'), { recursive: true });
  const linking = `-ldflags=-s -w${GOOS === 'windows' ? ' -H=windowsgui' : ''}`;
  const env = { GOOS, GOARCH, CGO_ENABLED: '0', GOCACHE: join(root, '.cache/go') };
  runTool(GO, ['build', '-trimpath', '-buildvcs=false', linking, '-o', 'program'], join(work, 'go'), env);
  return fs.readFileSync(join(work, 'go/program'));
}

/** With an icon and a version resource, which packaging fills with the work's own. */
async function writeWindowsProgram(job, name) {
  const { Data, NtExecutable, NtExecutableResource, Resource } = await import('resedit');
  const program = NtExecutable.from(withoutSymbolTable(compile(job, 'windows', 'amd64')));
  const table = NtExecutableResource.from(program);
  const icons = Data.IconFile.from(fs.readFileSync(`${icon}.ico`)).icons.map(({ data }) => data);
  Resource.IconGroupEntry.replaceIconsForResource(table.entries, 1, 1033, icons);
  const version = Resource.VersionInfo.createEmpty();
  const language = { lang: 1033, codepage: 1200 };
  version.lang = language.lang;
  version.setStringValues(language, { ProductName: name, FileDescription: name, CompanyName: 'Vantoro.AI' });
  version.setFileVersion(VERSION, language.lang);
  version.setProductVersion(VERSION, language.lang);
  version.outputToResourceEntries(table.entries);
  table.outputResource(program);
  fs.writeFileSync(join(job.output, `${name}.exe`), Buffer.from(program.generate()));
}

/** Go points to a symbol table even when it is empty, and the resource editor refuses programs that have one. */
function withoutSymbolTable(program) {
  const header = program.readUInt32LE(60);
  return program.fill(0, header + 12, header + 20);
}

function writeMacApplication(job, name, programName) {
  const contents = join(job.output, `${name}.app/Contents`);
  fs.mkdirSync(join(contents, 'MacOS'), { recursive: true });
  const programs = ['amd64', 'arm64'].map((processor) => compile(job, 'darwin', processor));
  fs.writeFileSync(join(contents, 'MacOS', programName), universal(programs), { mode: 0o755 });
  const facts = {
    CFBundleExecutable: programName,
    CFBundleIdentifier: `ai.vantoro.${name.toLowerCase().split(' ').slice(1).join('-')}`,
    CFBundleName: name,
    CFBundlePackageType: 'APPL',
    CFBundleShortVersionString: VERSION,
    // The window is the browser's; the program itself has nothing to show in the Dock.
    LSUIElement: '1',
  };
  const entries = Object.entries(facts).map(([key, value]) => `  <key>${key}</key><string>${value}</string>\n`);
  const list = `<?xml version="1.0" encoding="UTF-8"?>\n<plist version="1.0"><dict>\n${entries.join('')}</dict></plist>\n`;
  fs.writeFileSync(join(contents, 'Info.plist'), list);
}

/** Programs for several processors under one header, each at a boundary of 16 KiB. */
function universal(programs) {
  const ALIGNMENT = 14;
  const header = Buffer.alloc(2 ** ALIGNMENT);
  header.writeUInt32BE(0xcafebabe, 0);
  header.writeUInt32BE(programs.length, 4);
  let offset = header.length;
  const padded = programs.map((program, index) => {
    const fields = [program.readUInt32LE(4), program.readUInt32LE(8), offset, program.length, ALIGNMENT];
    fields.forEach((field, position) => header.writeUInt32BE(field, 8 + index * 20 + position * 4));
    const length = Math.ceil(program.length / header.length) * header.length;
    offset += length;
    return Buffer.concat([program], length);
  });
  return Buffer.concat([header, ...padded]);
}

async function buildWebLauncher(job) {
  await writeWindowsProgram(job, 'Vantoro Web Launcher');
  if (process.platform === 'darwin') writeMacApplication(job, 'Vantoro Web Launcher', 'vantoro-web');
}

async function buildWindowsHost(job) {
  await writeWindowsProgram(job, 'Vantoro Game');
  writeHostManifest(job);
}

function buildMacHost(job) {
  writeMacApplication(job, 'Vantoro Game', 'Vantoro Game');
  writeHostManifest(job);
}

function writeHostManifest({ output, sourceHash }) {
  fs.writeFileSync(join(output, 'host-manifest.json'), JSON.stringify({ version: VERSION, sourceHash }, null, 2));
}

// The Android bases

function buildAndroidBases({ sources, work, output }) {
  for (const variant of ['base', 'diagnostic']) {
    const folder = join(work, variant);
    fs.cpSync(sources, folder, { recursive: true });
    for (const name of ['ic_launcher', 'ic_launcher_round']) {
      fs.cpSync(`${icon}.png`, join(folder, `res/mipmap-xxxhdpi/${name}.png`));
    }
    const manifest = join(folder, 'AndroidManifest.xml');
    const debuggable = `debuggable="${variant === 'diagnostic'}"`;
    fs.writeFileSync(manifest, fs.readFileSync(manifest, 'utf8').replace('debuggable="false"', debuggable));
    const name = `android-${variant}-template.apk`;
    runTool(APKTOOL, ['build', variant, '-o', name], work);
    fs.renameSync(join(work, name), join(output, name));
  }
}
