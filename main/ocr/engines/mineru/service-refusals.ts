// The two ways in which MinerU's resident service turns us away that the user can mend.
import { parseJsonRecord } from '#main/ocr/runner/script-protocol.ts';
import { fieldsOf, textOf } from '#shared/unknown-values.ts';
import { MineruChannelRejection, OcrCommandError } from '../command-runner.ts';

/** "code": "invalid_doclib_token" */
const ERROR_CODE = /"code"\s*:\s*"(\w+)"/;
/** is currently owned by another doclib server process (reported PID 4711) */
const HOME_BUSY = /owned\s+by\s+another\s+doclib\s+server\s+process(?:\s*\(reported\s+PID\s+(\d+)\))?/;

/**
 * The keys double as the commands that throwIfRefused accepts, so a new command needs its own
 * message here before a caller can name it.
 */
const TOKEN_MISMATCH = {
  status:
    'MINERU_DOCLIB_TOKEN_MISMATCH: doclib 服务(127.0.0.1:15980)拒绝本 MINERU_HOME 凭据（token 缺失/不匹配；doclib 端口固定跨 home 共享，常见于被其他 MINERU_HOME 实例占用——停旧服务或统一 MINERU_HOME 后自愈），已回退 CPU 内置引擎',
  start:
    'MINERU_DOCLIB_TOKEN_MISMATCH: mineru server start 被驻留 doclib 服务拒绝（本 MINERU_HOME token 缺失/不匹配；15980 端口固定跨 home 共享，停旧服务或统一 MINERU_HOME 后自愈），已回退 CPU 内置引擎',
};

function extractMineruServiceErrorCode(output: string): string | undefined {
  // A code in the parsed record wins. The pattern takes over when that gives no text, for example
  // when log lines surround the JSON.
  return textOf(fieldsOf(parseJsonRecord(output)?.error).code) || output.match(ERROR_CODE)?.[1];
}

function extractMineruDoclibHomeBusy(output: string): { pid?: number } | undefined {
  const found = output.match(HOME_BUSY);
  if (!found) return undefined;
  // Without a reported PID the answer is an empty object, not undefined, so the caller's truth
  // test still sees a busy home.
  return found[1] ? { pid: Number(found[1]) } : {};
}

function describeMineruDoclibHomeBusy(home: string, pid?: number): string {
  const owner = pid === undefined ? '' : `（PID ${pid}）`;
  return `MINERU_DOCLIB_HOME_BUSY: MinerU 数据目录(${home})正被另一个 doclib 进程占用${owner}。常见于同时开了两个Tavrin实例、或另一个 MinerU/CLI 正在运行。请关闭该进程后重试。`;
}

export function throwIfRefused(error: unknown, command: keyof typeof TOKEN_MISMATCH, home: string): void {
  // Any other error passes without a throw. A normal return therefore means only that neither
  // refusal was recognised, and the caller still holds the error.
  if (!(error instanceof OcrCommandError)) return;
  const { stdout = '', stderr = '' } = error;
  // The token code is looked for in stdout alone, and before the busy home, which may be reported
  // on either stream.
  if (extractMineruServiceErrorCode(stdout) === 'invalid_doclib_token') {
    throw new MineruChannelRejection(TOKEN_MISMATCH[command]);
  }
  const busy = extractMineruDoclibHomeBusy(`${stdout}\n${stderr}`);
  if (busy) throw new MineruChannelRejection(describeMineruDoclibHomeBusy(home, busy.pid));
}
