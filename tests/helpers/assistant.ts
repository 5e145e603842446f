// An outside assistant: the protocol's own client, started from the configuration that the user was given.
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import type { McpToolName } from '#shared/aicollab/tool-names.ts';
import { type Fields, fieldsOf, textOf } from '#shared/unknown-values.ts';
import { startTestApp, type TestApp } from '../app.ts';
import { userOf } from './user.ts';

const TOOL_LIMIT_MS = 180_000;
const DELIVERY_LIMIT_MS = 180_000;

/** As the user copies it in the settings. */
async function copiedSetup({ page }: TestApp, id = 'workbuddy'): Promise<string> {
  const answer = await page.evaluate((client) => window.pelno!.mcpConnectors.copySetup(client), id);
  if (!answer.success) throw new Error(answer.error);
  await page.browserContext().overridePermissions(new URL(page.url()).origin, ['clipboard-read']);
  return page.evaluate(() => navigator.clipboard.readText());
}

async function connectAssistant(setup: string) {
  const { command, args, env } = JSON.parse(setup).mcpServers.morvek;
  const client = new Client({ name: 'test-assistant', version: '1.0.0' });
  const transport = new StdioClientTransport({ command, args, env, stderr: 'pipe' });
  await client.connect(transport);
  /** Everything that the assistant ever learns. */
  const heard: string[] = [];

  const ask = async (name: McpToolName, params: Fields = {}): Promise<Fields> => {
    const answer = await client.callTool({ name, arguments: params }, undefined, { timeout: TOOL_LIMIT_MS });
    const text = JSON.stringify(answer);
    heard.push(text);
    const [content] = answer.content as { text: string }[];
    return { ...fieldsOf(JSON.parse(content!.text)), isError: answer.isError === true };
  };

  /** Asks again for as long as it is told to. */
  const waitFor = async (name: McpToolName, params: Fields): Promise<Fields> => {
    const end = Date.now() + DELIVERY_LIMIT_MS;
    for (;;) {
      const answer = await ask(name, { wait_seconds: 20, ...params });
      if (answer.isError || fieldsOf(answer.wait).retry !== true) return answer;
      if (Date.now() > end) throw new Error(`Nothing came: ${JSON.stringify(answer)}`);
    }
  };

  return {
    client,
    ask,
    waitFor,
    heard: () => heard.join('\n'),
    pid: () => transport.pid,
    /** Reads what it was given, writes its own version into the slot and hands it in. */
    async answers(received: Fields, change: (document: Buffer) => string | Uint8Array): Promise<Fields> {
      const { exchangePath } = fieldsOf(received.sanitizedArtifact);
      writeFileSync(textOf(received.slotPath), change(readFileSync(textOf(exchangePath))));
      return ask('submit_reviewed_document', {
        job_id: received.jobId,
        round_id: received.roundId,
        slot_id: received.slotId,
      });
    },
    close: () => client.close(),
  };
}

/** Stands between the adapter and the application from now on, and keeps all that passes. */
export async function recordGateway(userData: string): Promise<{ text(): string; close(): void }> {
  const discovery = join(userData, 'ai-collab', 'runtime', 'gateway-v1.json');
  const address = JSON.parse(readFileSync(discovery, 'utf8'));
  const pipeName = join(userData, 'relay.sock');
  const passed: Buffer[] = [];
  const relay = createServer((adapter) => {
    const application = connect(address.pipeName);
    for (const [from, to] of [
      [adapter, application],
      [application, adapter],
    ]) {
      from!.on('data', (bytes) => passed.push(Buffer.from(bytes)));
      from!.on('error', () => to!.destroy());
      from!.pipe(to!);
    }
  });
  await once(relay.listen(pipeName), 'listening');
  writeFileSync(discovery, JSON.stringify({ ...address, pipeName }));
  return {
    text: () => Buffer.concat(passed).toString(),
    close: () => relay.close(),
  };
}

/** The application with a password and an assistant that the user has set up, until the end of the test file. */
export async function startWithAssistant(password: string) {
  const outputs = mkdtempSync(join(tmpdir(), 'tavrin-test-'));
  let app = await startTestApp();
  let user = userOf(app);
  const isReady = () =>
    app.page.waitForFunction(
      async () => (await window.pelno!.mcpConnectors.getStatus())?.runtimeState === 'ready',
      { polling: 100 },
    );
  await isReady();
  await app.page.evaluate(
    async (word, folders) => {
      await window.pelno!.auth.setPassword(word);
      await window.pelno!.mcpConnectors.updateAutomation(folders);
    },
    password,
    { sanitizedOutputDir: join(outputs, '脱敏'), restoredOutputDir: join(outputs, '还原') },
  );
  const assistant = await connectAssistant(await copiedSetup(app));
  return {
    /** The folder of the masked files and that of the restored ones lie in it. */
    outputs,
    assistant,
    get app() {
      return app;
    },
    get user() {
      return user;
    },
    /** The assistant's own program goes on meanwhile. */
    async restart(): Promise<void> {
      await app.stop({ keepData: true });
      app = await startTestApp({ userData: app.userData });
      user = userOf(app);
      await isReady();
    },
    async stop(): Promise<void> {
      await assistant.close();
      await app.stop();
      rmSync(outputs, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}
