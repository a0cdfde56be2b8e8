// The sample work as a template, so that a development run has something in its catalog.
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { DevTemplates, TemplateContent } from './templates.ts';

const SAMPLE = fileURLToPath(new URL('../../samples/lighthouse', import.meta.url));
const TYPES: Record<string, string> = {
  '.mp4': 'video/mp4',
  '.m4a': 'audio/mp4',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
};

/** Puts its media into the storage. */
export function sampleTemplate(templates: DevTemplates): TemplateContent {
  const content: TemplateContent = {
    title: '灯塔熄灭之夜',
    description: '风暴之夜，灯塔熄灭了。',
    entries: {},
    assets: [],
  };
  // The recursive listing names folders as well; they fall through both tests below as long as
  // their names carry none of the known endings.
  for (const name of readdirSync(SAMPLE, { recursive: true, encoding: 'utf8' })) {
    // Windows lists names with backslashes, while the patterns below and the template's paths
    // expect forward slashes.
    const [relativePath, file] = [name.replaceAll('\\', '/'), join(SAMPLE, name)];
    const contentType = TYPES[extname(name)];
    // Takes text from the top folder and directly from chapters: "chapters/one.json" fits,
    // "chapters/old/one.json" does not.
    if (/^(chapters\/)?[^/]+\.(json|md)$/.test(relativePath))
      content.entries[relativePath] = readFileSync(file, 'utf8');
    if (!contentType || !relativePath.startsWith('assets/')) continue;
    const bytes = readFileSync(file);
    const sha256 = createHash('sha256').update(bytes).digest('hex');
    // The bytes are read only for digest and size; the storage gets the file's path and streams
    // from it on request.
    templates.keep(sha256, { file });
    content.assets.push({ relativePath, sha256, size: bytes.length, contentType });
  }
  return content;
}
