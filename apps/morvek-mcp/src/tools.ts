// The tools for one conversation with an outside assistant. Every adapter offers them, whatever its host looks like.
import { randomBytes, randomUUID } from 'node:crypto';
import { throwIfAborted } from '#shared/abort-error.ts';
import { AI_ADAPTERS, type AiAdapterId } from '#shared/aicollab/adapters.ts';
import { MCP_TOOL_NAMES, type McpToolName } from '#shared/aicollab/tool-names.ts';
import { codeOf } from '#shared/errors.ts';
import { type Fields, fieldsOf, isOneOf } from '#shared/unknown-values.ts';
import { type AdapterJournal, openJournal } from './aiDiagnostics.ts';
import { ADAPTER_VERSION } from './buildInfo.ts';
import { newConversation } from './conversation.ts';
import { AdapterError, GatewayClient } from './gatewayClient.ts';
import { AFTER_REFUSAL } from './next-steps.ts';
import { OPERATIONS } from './operations.ts';
import { checkedArguments } from './tool-arguments.ts';
import { GUIDE, TOOL_DEFINITIONS, type ToolDefinition } from './tool-definitions.ts';

/** The usual programs give a call up after a minute. */
const CALL_MS = 55_000;

export interface ToolboxOptions {
  adapterId: string | undefined;
  /** Where the application keeps its data, and tells how to reach it. */
  userDataPath: string | undefined;
  isDevelopment: boolean;
  installedClientVersion?: string;
}

export interface Toolbox {
  /** For the assistant, before it uses the first tool. */
  guide: string;
  tools: (ToolDefinition & { name: McpToolName })[];
  /** What the host tells of itself; goes into the diagnostics only. */
  introduce(client: Fields): void;
  /** Never fails: a refusal is an answer, with a code and a text. */
  call(name: string, args: unknown, signal?: AbortSignal): Promise<{ isError: boolean; result: Fields }>;
  /** Resolves when the journal is written. */
  close(): Promise<void>;
}

interface Connection {
  gateway: GatewayClient;
  journal: AdapterJournal;
}

export function openToolbox(options: ToolboxOptions): Toolbox {
  const conversation = newConversation();
  const connection = connectionOf(options);
  let client: Fields = {
    installedClientVersion: options.installedClientVersion,
    connectorVersion: ADAPTER_VERSION,
  };

  async function run(
    tool: McpToolName,
    args: Fields,
    traceId: string,
    signal?: AbortSignal,
  ): Promise<Fields> {
    if (!connection) {
      throw new AdapterError(
        'CONNECTOR_MISMATCH',
        '连接配置不完整，请在Tavrin AI 协作设置中重新复制当前客户端的配置',
      );
    }
    const deadline = Date.now() + CALL_MS;
    const result = await OPERATIONS[tool](
      {
        conversation,
        deadline,
        ask: async (method, params) =>
          fieldsOf(await connection.gateway.call(method, params, { traceId, deadline, client, signal })),
      },
      args,
    );
    throwIfAborted(signal);
    return result;
  }

  return {
    guide: GUIDE,
    tools: MCP_TOOL_NAMES.map((name) => ({ name, ...TOOL_DEFINITIONS[name] })),
    introduce: (facts) => {
      client = { ...client, ...facts };
    },
    async call(name, given, signal) {
      const startedAt = Date.now();
      const traceId = randomUUID();
      let args: Fields = {};
      const record = (outcome: string, event: Fields, details: Fields = {}) =>
        connection?.journal.record({
          stage: 'tool',
          outcome,
          tool: name,
          traceId,
          jobId: args.jobId ?? details.jobId,
          roundId: args.roundId ?? details.roundId,
          client,
          details: { ...args, ...details },
          ...event,
        });
      try {
        if (!isOneOf(name, MCP_TOOL_NAMES)) {
          throw new AdapterError('INVALID_TOOL_ARGUMENTS', '没有这个工具');
        }
        args = checkedArguments(name, given);
        client = { ...client, ...declaredModel(args) };
        record('started', {});
        const result = await run(name, args, traceId, signal);
        const outcome = fieldsOf(result.wait).retry === true ? 'waiting' : 'succeeded';
        record(outcome, { state: result.status, durationMs: Date.now() - startedAt }, result);
        return { isError: false, result };
      } catch (error) {
        const outcome = signal?.aborted ? 'cancelled' : 'failed';
        record(outcome, { error, durationMs: Date.now() - startedAt });
        const refusal = refusalOf(error);
        return { isError: true, result: { ...refusal, instructions: AFTER_REFUSAL[refusal.code] } };
      }
    },
    close: async () => connection?.journal.flush(),
  };
}

/** None with a configuration that is incomplete, or for another program. */
function connectionOf({ adapterId, userDataPath, isDevelopment }: ToolboxOptions): Connection | undefined {
  if (!userDataPath || !adapterId || !Object.hasOwn(AI_ADAPTERS, adapterId)) return undefined;
  const adapter = adapterId as AiAdapterId;
  const caller = {
    adapterId: adapter,
    displayName: AI_ADAPTERS[adapter],
    sessionId: randomBytes(16).toString('hex'),
  };
  const journal = openJournal(userDataPath, isDevelopment, { adapter, sessionId: caller.sessionId });
  const onConnectionLost = (method: string, traceId: string) =>
    journal.record({ stage: 'transport', outcome: 'retry', method, traceId, code: 'GATEWAY_UNAVAILABLE' });
  return { journal, gateway: new GatewayClient({ userDataPath, caller, onConnectionLost }) };
}

/** Only the assistant knows its model, and says so if it likes. */
function declaredModel({ taskSummary }: Fields): Fields {
  const { modelName, modelVersion } = fieldsOf(taskSummary);
  return modelName ? { modelName, modelVersion, modelSource: 'ai_declared' } : {};
}

/** The text of an error that nobody foresaw may hold a path or worse. */
function refusalOf(error: unknown): { code: string; message: string } {
  if (error instanceof AdapterError) return { code: error.code, message: error.message };
  if (codeOf(error) === 'TASK_CANCELLED') return { code: 'TASK_CANCELLED', message: '已取消' };
  return { code: 'TOOL_FAILED', message: '操作未完成' };
}
