// The summary that the user copies for support. Of the report only four facts go into it: the rest names paths.
import { pelno } from '#renderer/shell/back-end.ts';

export interface OcrTrouble {
  mode: 'health-check' | 'runtime-error';
  errorCode: string;
  diagnosticSummary: string;
}

const PRESENCE = {
  // The built-in engine runs on Node.js.
  'Python 运行文件': '(?:Python|Node\\.js) exists',
  'OCR 脚本': 'Script exists',
  'OCR 模型目录': 'Model dir exists',
  'CPU 备用运行文件': 'CPU fallback exists',
};
/** OCR-INIT-PRECHECK */
const PLAIN_CODE = /^[A-Z0-9_-]{1,64}$/;

async function reportOf({ mode, diagnosticSummary }: OcrTrouble): Promise<[report: string, state: string]> {
  if (diagnosticSummary) return [diagnosticSummary, '已有诊断结果'];
  const reason = mode === 'health-check' ? 'user_copy_health_check' : 'user_copy_runtime_error';
  const answer = await pelno()
    .ocr.collectDiagnostic(reason)
    .catch(() => undefined);
  if (!answer?.success) return ['', '收集失败'];
  return [answer.summary, answer.summary ? '已收集' : '收集结果为空'];
}

function presenceIn(report: string, fact: string): string {
  const value = new RegExp(`${fact}:\\s*(true|false)`, 'i').exec(report)?.[1].toLowerCase();
  if (!value) return '未确认';
  return value === 'true' ? '存在' : '缺失';
}

export async function buildOcrDiagnosticCopy(trouble: OcrTrouble): Promise<string> {
  const [report, state] = await reportOf(trouble);
  return [
    'OCR 组件诊断摘要',
    `收集状态: ${state}`,
    ...Object.entries(PRESENCE).map(([label, fact]) => `${label}: ${presenceIn(report, fact)}`),
    '',
    '--- 用户侧信息 ---',
    `错误码: ${PLAIN_CODE.test(trouble.errorCode) ? trouble.errorCode : 'N/A'}`,
    `模式: ${trouble.mode}`,
    `时间: ${new Date().toISOString()}`,
  ].join('\n');
}
