// Writes the files in a work's folder that tell MCP clients how to start the studio's server script.
import { join } from 'node:path';
import { MCP_SERVER_NAME } from '../bridge/mcp.ts';
import type { Fields, McpConfigResult } from '../bridge/records.ts';
import { readFileBytesIfExists, writeFileAtomic } from '../project/projectFs.ts';
import type { WriteGuard } from '../project/writeGuard.ts';

/**
 * The two editors keep their servers under different root keys, so each path carries its own key.
 * Paths are relative to the work's folder, and the order here is the order of names in the result.
 */
const MCP_CONFIG_TARGETS = [
  { file: '.cursor/mcp.json', rootKey: 'mcpServers' },
  { file: '.vscode/mcp.json', rootKey: 'servers' },
];

export interface LaunchEntry {
  command: string;
  args: [script: string];
  env: Record<string, string>;
}

/** Never throws: failures are in the result. */
export async function writeProjectConfig(
  projectRoot: string | null,
  entry: LaunchEntry,
  guard: Pick<WriteGuard, 'assertWritableProjectPath'>,
): Promise<McpConfigResult> {
  const failed = (error: string) => ({ success: false, filePath: '', files: [], error });
  if (!projectRoot) return failed('未指定工程目录且当前无活跃工程');
  const files: string[] = [];
  const failures: string[] = [];
  // Each target has its own `try`, so a refused or damaged file doesn't keep the other from being
  // written. If only the first one fails, the result is a success that lists `.vscode/mcp.json`
  // and carries a warning about `.cursor/mcp.json`.
  for (const { file, rootKey } of MCP_CONFIG_TARGETS) {
    try {
      const path = await guard.assertWritableProjectPath(join(projectRoot, file), 'MCP 配置');
      await upsertMcpServerEntry(path, rootKey, entry);
      files.push(file);
    } catch (error) {
      failures.push(`${file}: ${(error as Error).message}`);
    }
  }
  const problem = `无法写入配置文件：${failures.join('；')}`;
  if (files.length === 0) return failed(problem);
  return { success: true, filePath: files.join(' 及 '), files, ...(failures.length > 0 && { warning: problem }) };
}

/** Adds or replaces the studio's entry. Everything else in the file stays, in its order. */
async function upsertMcpServerEntry(path: string, rootKey: string, entry: LaunchEntry): Promise<void> {
  const bytes = await readFileBytesIfExists(path);
  // A file that holds just `null` counts as an empty object, as does one without bytes. Text that
  // JSON.parse can't read, such as JSON with comments, throws here, before the write, so the
  // user's file stays as it was.
  const document: unknown = (bytes && JSON.parse(new TextDecoder().decode(bytes))) || {};
  if (typeof document !== 'object' || Array.isArray(document)) throw new Error('文件内容不是 JSON 对象');
  const servers = (document as Fields)[rootKey];
  if (Array.isArray(servers)) throw new Error(`${rootKey} 不是 JSON 对象`);
  // `typeof null` is 'object' too, but spreading null adds nothing, so a null value ends up empty
  // like a missing one.
  const others = typeof servers === 'object' ? servers : {};
  const merged = { ...document, [rootKey]: { ...others, [MCP_SERVER_NAME]: entry } };
  await writeFileAtomic(path, JSON.stringify(merged, null, 2));
}
