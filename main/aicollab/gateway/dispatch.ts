// From a request to its answer. This is the one way in from outside: whatever isn't named here can't be asked for.
import type { OcrDaemonStatus } from '#bridge/contract/ocr.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import { GATEWAY_METHODS, type GatewayMethod } from '#shared/aicollab/tool-names.ts';
import { codeOf } from '#shared/errors.ts';
import { fieldsOf, isOneOf } from '#shared/unknown-values.ts';
import { AiCollabError } from '../jobs/job-error.ts';
import { authenticate } from './authentication.ts';

/** What the caller gives is checked by the operation itself. */
export type GatewayOperations = Record<
  Exclude<GatewayMethod, 'gateway_ping'>,
  (caller: AiCollabCaller, params: unknown) => Promise<unknown>
>;

export interface GatewayAccess {
  sessionSecret: string;
  operations: GatewayOperations;
  /** Whether the page stands that a job needs. */
  isUiReady(): boolean;
  /** Whether the user has set up this assistant. */
  isConfigured(caller: AiCollabCaller): Promise<boolean>;
  ocrStatus?(): OcrDaemonStatus;
}

export type GatewayResponse = { id: string } & (
  | { ok: true; result: unknown }
  | { ok: false; error: { code: string; message: string } }
);

/** Never fails. */
export async function dispatchGatewayRequest(
  access: GatewayAccess,
  request: unknown,
): Promise<GatewayResponse> {
  const fields = fieldsOf(request);
  const id = typeof fields.id === 'string' ? fields.id : 'invalid';
  try {
    const caller = authenticate(request, access.sessionSecret);
    if (!(await access.isConfigured(caller))) {
      throw new AiCollabError(
        'MCP_CONNECTOR_NOT_CONFIGURED',
        '请先在Tavrin AI 协作设置中复制当前客户端的配置',
      );
    }
    return { id, ok: true, result: await answerOf(access, caller, fields.method, fields.params) };
  } catch (error) {
    return { id, ok: false, error: tellableError(error) };
  }
}

async function answerOf(
  access: GatewayAccess,
  caller: AiCollabCaller,
  method: unknown,
  params: unknown,
): Promise<unknown> {
  if (!isOneOf(method, GATEWAY_METHODS)) {
    throw new AiCollabError('METHOD_NOT_ALLOWED', '安全网关不支持该操作');
  }
  return method === 'gateway_ping' ? ping(access) : access.operations[method](caller, params);
}

function ping({ isUiReady, ocrStatus }: GatewayAccess) {
  const uiReady = isUiReady();
  return { ready: uiReady, uiReady, ocr: ocrStatus?.(), pid: process.pid, schemaVersion: 1 };
}

/** The text of an unexpected error may name a file or quote a document, so it stays here. */
function tellableError(error: unknown): { code: string; message: string } {
  if (error instanceof AiCollabError) return { code: error.code, message: error.message };
  const code = codeOf(error);
  if (code === 'AI_JOB_INDEX_RECOVERY_REQUIRED') {
    return {
      code,
      message: '协作任务记录暂时无法读取，请联系支持处理；已有成果文件会保留。不要反复轮询',
    };
  }
  return { code: 'INTERNAL_ERROR', message: '安全网关暂时无法完成请求' };
}
