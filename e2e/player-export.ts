import { execFileSync } from 'node:child_process';
import {
  cpSync,
  createReadStream,
  mkdirSync,
  mkdtempSync,
  type ReadStream,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createLoadingScreenBootstrap, ingestPloqEntries, type PloqSnapshot } from '#schema';
import { buildWork, type WorkParts } from '#schema/testing/work-builder.ts';

const PLAYER = fileURLToPath(new URL('../dist/player', import.meta.url));
const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.mp4': 'video/mp4',
};

export interface Film {
  colour: string;
  seconds: number;
  /** Hertz. */
  tone: number;
  size?: string;
}

/** Films of one colour and one tone each, so that a test sees and hears which one is on. */
function makeFilm(file: string, { colour, seconds, tone, size = '320x180' }: Film): void {
  const picture = `color=${colour}:size=${size}:rate=30:duration=${seconds}`;
  const sound = `sine=frequency=${tone}:duration=${seconds}`;
  const inputs = ['-f', 'lavfi', '-i', picture, '-f', 'lavfi', '-i', sound];
  const codecs = ['-c:v', 'libx264', '-pix_fmt', 'yuv420p', '-g', '15', '-c:a', 'aac', '-movflags', '+faststart'];
  execFileSync('ffmpeg', ['-nostdin', '-loglevel', 'error', '-y', ...inputs, ...codecs, file]);
}

/** A page that holds the player in a frame, as the studio does: `say` sends a message, `heard` keeps what comes back. */
const STUDIO_PAGE = `<!doctype html>
<style>body { margin: 0 } iframe { width: 100vw; height: 100vh; border: 0 }</style>
<iframe allow="autoplay"></iframe>
<script>
  document.querySelector('iframe').src = './index.html?studioPreview=1' + (location.hash || '#/pages/simulator/index');
  window.heard = [];
  window.say = (message) =>
    frames[0].postMessage({ source: 'VANTORO_STUDIO', version: 1, sessionId: 'session', ...message }, '*');
  addEventListener('message', ({ data }) => heard.push(data));
</script>`;

/** A line that can fall silent: then what it carries stops, and what is asked for gets no answer, not even later. */
export class Line {
  /** The files for which it is silent. */
  silent: RegExp | undefined;
  /** A film that came whole at once could not stop. */
  bytesPerSecond = Infinity;

  async carry(name: string, file: ReadStream, response: ServerResponse): Promise<void> {
    response.on('close', () => file.destroy());
    for await (const part of file) {
      await new Promise((resolve) => setTimeout(resolve, ((part as Buffer).length / this.bytesPerSecond) * 1000));
      if (this.silent?.test(name)) return;
      response.write(part);
    }
    response.end();
  }
}

/** A plain web server, as any host has. */
export const createFileServer = (folder: string, line?: Line) =>
  createServer((request, response) => {
    if (line?.silent?.test(request.url!)) return;
    const file = join(folder, decodeURIComponent(new URL(request.url!, 'http://x').pathname));
    const path = file.endsWith('/') ? `${file}index.html` : file;
    const info = statSync(path, { throwIfNoEntry: false });
    if (!info?.isFile()) return void response.writeHead(404).end();
    const [, from = '', to = ''] = /bytes=(\d+)-(\d*)/.exec(request.headers.range ?? '') ?? [];
    const [start, end] = [Number(from), to ? Number(to) : info.size - 1];
    const headers = {
      'Content-Type': TYPES[extname(path)] ?? 'application/octet-stream',
      // Browsers take what seems old from their cache, without asking again.
      'Last-Modified': new Date(0).toUTCString(),
    };
    if (from) response.writeHead(206, { ...headers, 'Content-Range': `bytes ${start}-${end}/${info.size}` });
    else response.writeHead(200, headers);
    const content = createReadStream(path, { start, end, highWaterMark: 16_384 });
    if (line) line.carry(request.url!, content, response).catch(() => response.destroy());
    else content.pipe(response);
  });

/** A work as an export holds it, beside the built player. */
export class ExportedFolder {
  readonly folder = mkdtempSync(join(tmpdir(), 'exported-work-'));
  readonly snapshot: PloqSnapshot;
  /** File names by reference. */
  readonly #films: Record<string, string> = {};
  #address = '';
  readonly line = new Line();
  readonly #server = createFileServer(this.folder, this.line);

  /** Films by the reference under which the work names them. */
  constructor(work: WorkParts, films: Record<string, Film>) {
    this.snapshot = ingestPloqEntries(buildWork(work));
    cpSync(PLAYER, this.folder, { recursive: true });
    mkdirSync(join(this.folder, 'assets'), { recursive: true });
    const index = Object.entries(films).map(([reference, film], position) => {
      const fileName = `${String(position).padStart(64, '0')}.mp4`;
      this.#films[reference] = `./assets/${fileName}`;
      makeFilm(join(this.folder, 'assets', fileName), film);
      return [reference, { relativePath: reference, fileName, size: 1 }];
    });
    writeFileSync(join(this.folder, 'studio.html'), STUDIO_PAGE);
    this.write('index.json', Object.fromEntries(index));
    this.writeBundle();
    this.write('loading-screen.json', createLoadingScreenBootstrap(this.snapshot));
    this.write('boot-splash.json', { mode: 'none', durationSeconds: 0, customImage: null });
  }

  /** As in an Android package. */
  addAppConfig(config: object): void {
    this.write('app-config.json', config);
    this.writeBundle({ hasAppConfig: true });
  }

  /** With more of the export's options. */
  writeBundle(more = {}): void {
    const exportOptions = { target: 'standalone-web', ordinaryRuntimeCode: 'included', bundledExtensions: [], ...more };
    this.write('bundle.json', { ...this.snapshot, exportOptions });
  }

  write(name: string, value: unknown): void {
    writeFileSync(join(this.folder, name), JSON.stringify(value));
  }

  /** The work as the studio would send it if its films lay on this server. */
  withWebAddresses(): PloqSnapshot {
    const chapters = this.snapshot.chapters.map((chapter) => ({
      ...chapter,
      scenes: chapter.scenes.map((scene) => ({ ...scene, videoAssetId: this.#webAddress(scene.videoAssetId) })),
    }));
    return { ...this.snapshot, chapters };
  }

  #webAddress(reference: string): string {
    const film = this.#films[reference];
    return film ? new URL(film, this.#address).href : '';
  }

  async serve(): Promise<string> {
    await new Promise<void>((resolve) => this.#server.listen(0, '127.0.0.1', resolve));
    this.#address = `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}/`;
    return this.#address;
  }

  end(): void {
    this.#server.close();
    this.#server.closeAllConnections();
    rmSync(this.folder, { recursive: true, force: true });
  }
}
