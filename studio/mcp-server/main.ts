// The MCP server that outside clients start. It speaks the protocol on standard input and output, so logs go to
// standard error; it starts no programs and writes no files.
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { CONNECTOR_KEY_VARIABLE, MCP_SERVER_NAME } from '#desktop/bridge/mcp.ts';
import { RUNTIME_FILE_VARIABLE, runtimeFilePath } from '#desktop/mcp/runtimeFile.ts';
import { usualUserDataFolder } from '#desktop/runtime/userData.ts';
import { StudioConnection } from './studio.ts';
import { callTool, listTools } from './tools.ts';

declare const STUDIO_VERSION: string;

const LOOK_AGAIN_MS = 2000;

const studio = new StudioConnection(
  process.env[RUNTIME_FILE_VARIABLE] || runtimeFilePath(usualUserDataFolder()),
  process.env[CONNECTOR_KEY_VARIABLE]?.trim(),
);
const server = new Server(
  { name: MCP_SERVER_NAME, version: STUDIO_VERSION },
  {
    capabilities: { tools: { listChanged: true } },
    instructions:
      '先调用 vantoro_studio_getStatus。说明中提到的工具省略了前缀 vantoro_；vantoro://help/ 开头的地址是文档，用 vantoro_help_readOfficialDoc 读取。',
  },
);
server.setRequestHandler(ListToolsRequestSchema, async () => ({ tools: await listTools(studio) }));
server.setRequestHandler(CallToolRequestSchema, ({ params }) => callTool(studio, params.name, params.arguments));

let knownRun = (await studio.find())?.token;

async function announceNewStudio(): Promise<void> {
  const run = (await studio.find())?.token;
  if (!run || run === knownRun) return;
  knownRun = run;
  await server.sendToolListChanged();
}

// `unref`, or the script would go on running without its client.
server.oninitialized = () => setInterval(() => void announceNewStudio().catch(console.error), LOOK_AGAIN_MS).unref();
await server.connect(new StdioServerTransport());
