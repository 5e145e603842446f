// Says why a document failed: to the user in plain words, to the logs without a trace of the document.

import { messageOf } from '#shared/errors.ts';

const DOCUMENT_HAS_PASSWORD = /password|encrypted|密码保护|已加密/i;
const DOCUMENT_IS_BROKEN =
  /end of central directory|is this a zip file|jszip|not a zip|invalid zip|cfb|ole2/i;

// C:\案件\a.docx, \\server\share\a.docx, /home/user/a.docx
const PATH_END = `[^\\s'"，。；）)]*`;
const LOCAL_PATH = new RegExp(
  `[A-Za-z]:[\\\\/]${PATH_END}|\\\\\\\\${PATH_END}|(?<![A-Za-z0-9])/(?:home|Users|tmp|var|mnt)/${PATH_END}`,
  'g',
);
const MAX_LOGGED_MESSAGE = 300;

export function describeDocxReadFailure(error: unknown): string {
  const message = messageOf(error, String(error ?? ''));
  if (DOCUMENT_HAS_PASSWORD.test(message)) {
    return '该文件设有密码保护，无法读取。请在 Word 中移除文件密码后重试。';
  }
  if (DOCUMENT_IS_BROKEN.test(message)) {
    return '无法读取该 Word/WPS 文档：文件格式无效、扩展名不正确或内容已损坏。';
  }
  return message;
}

export interface NerFailureRecord {
  code?: string;
  docType?: string;
  cellCount?: number;
  message?: string;
}

/** What may be logged of a failed recognition; nothing for a cancelled one. */
export function sanitizeNerRuntimeRecord(failure: {
  code?: unknown;
  message?: unknown;
  docType?: unknown;
  cellCount?: unknown;
}): NerFailureRecord | undefined {
  const { code, docType, cellCount } = failure;
  if (code === 'TASK_CANCELLED') return undefined;
  const firstLine = String(failure.message ?? '').split(/\r?\n/, 1)[0];
  const message = firstLine.slice(0, MAX_LOGGED_MESSAGE).replace(LOCAL_PATH, '[路径已省略]');
  return {
    ...(code ? { code: String(code) } : {}),
    ...(typeof docType === 'string' && docType ? { docType } : {}),
    ...(Number.isSafeInteger(cellCount) && (cellCount as number) > 0
      ? { cellCount: cellCount as number }
      : {}),
    ...(message ? { message } : {}),
  };
}
