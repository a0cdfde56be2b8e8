import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport, type StdioServerParameters } from '@modelcontextprotocol/sdk/client/stdio.js';
import { type CallToolResult, ToolListChangedNotificationSchema } from '@modelcontextprotocol/sdk/types.js';

/** An outside AI client: the protocol's own, started from a server entry as authors paste it. */
export async function connectMcpClient(entry: StdioServerParameters) {
  const client = new Client({ name: 'test', version: '1' });
  let listChanges = 0;
  client.setNotificationHandler(ToolListChangedNotificationSchema, () => {
    listChanges++;
  });
  await client.connect(new StdioClientTransport({ ...entry, stderr: 'ignore' }));
  const callTool = async (name: string, parameters: Record<string, unknown> = {}) =>
    (await client.callTool({ name: `vantoro_${name}`, arguments: parameters })) as CallToolResult;
  return {
    callTool,
    /** The data of a call. One that fails throws what the model would read. */
    async call<Data = Record<string, unknown>>(name: string, parameters?: Record<string, unknown>): Promise<Data> {
      const { isError, content } = await callTool(name, parameters);
      const text = content[0]?.type === 'text' ? content[0].text : '';
      if (isError) throw new Error(text);
      return JSON.parse(text) as Data;
    },
    toolNames: async () => (await client.listTools()).tools.map(({ name }) => name),
    listChanges: () => listChanges,
    close: () => client.close(),
  };
}
