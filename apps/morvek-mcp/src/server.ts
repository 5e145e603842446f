// The program that an outside assistant starts: speaks MCP over its standard streams. Nothing else may be printed there.
import { readFileSync } from 'node:fs';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { environment } from '#platform/environment.ts';
import { fieldsOf } from '#shared/unknown-values.ts';
import { ADAPTER_VERSION } from './buildInfo.ts';
import { openToolbox } from './tools.ts';

/** Shows a client that asked for it that a long wait is alive. */
const PROGRESS_INTERVAL_MS = 5000;
/** For writing the journal once the client has gone. */
const CLOSING_MS = 2000;

const toolbox = openToolbox({
  adapterId: environment.MORVEK_AI_ADAPTER_ID,
  userDataPath: environment.MORVEK_USER_DATA,
  isDevelopment: environment.MORVEK_DEV_INSTANCE === '1',
  installedClientVersion: environment.MORVEK_CLIENT_INSTALLED_VERSION,
});

const server = new Server(
  {
    name: 'morvek',
    title: 'Tavrin',
    version: ADAPTER_VERSION,
    icons: iconsFrom(environment.MORVEK_MCP_ICON_PATH),
  },
  { capabilities: { tools: {} }, instructions: toolbox.guide },
);

server.setRequestHandler(ListToolsRequestSchema, () => ({
  tools: toolbox.tools.map(({ isReadOnly = false, ...tool }) => ({
    ...tool,
    annotations: { readOnlyHint: isReadOnly, destructiveHint: false, openWorldHint: false },
  })),
}));

server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal, sendNotification }) => {
  const startedAt = Date.now();
  const progressToken = params._meta?.progressToken;
  const tellProgress = () => {
    const progress = Math.round((Date.now() - startedAt) / 1000);
    const message = `正在等待Tavrin（${progress} 秒）`;
    sendNotification({
      method: 'notifications/progress',
      params: { progressToken: progressToken!, progress, message },
    }).catch(() => {});
  };
  const timer = progressToken === undefined ? undefined : setInterval(tellProgress, PROGRESS_INTERVAL_MS);
  try {
    const { isError, result } = await toolbox.call(params.name, params.arguments, signal);
    return { isError, content: [{ type: 'text', text: textFor(result) }] };
  } finally {
    clearInterval(timer);
  }
});

/** What the user must hear and what comes next stand first: a long answer may be read only in part. */
function textFor({ userMessage, instructions, nextAction, ...rest }: Record<string, unknown>): string {
  return JSON.stringify({ userMessage, instructions, nextAction, ...rest });
}

function iconsFrom(path: string | undefined) {
  try {
    const icon = readFileSync(path ?? '');
    const mimeType = icon[0] === 0xff ? 'image/jpeg' : 'image/png';
    return [{ src: `data:${mimeType};base64,${icon.toString('base64')}`, mimeType }];
  } catch {
    return undefined;
  }
}

async function quit(): Promise<void> {
  setTimeout(() => process.exit(), CLOSING_MS).unref();
  await toolbox.close();
  process.exit();
}

const transport = new StdioServerTransport();
// The protocol's version is agreed on inside the library and shows only in the answer that it sends.
const send = transport.send.bind(transport);
transport.send = (message) => {
  const { protocolVersion } = fieldsOf('result' in message ? message.result : undefined);
  if (protocolVersion) {
    const clientVersion = server.getClientVersion()?.version;
    toolbox.introduce({ protocolVersion, clientVersion, clientVersionSource: 'client_handshake' });
  }
  return send(message);
};
// The client ends us by closing our input, or simply by ending itself.
process.stdin.on('end', quit);
process.stdout.on('error', quit);
await server.connect(transport);
