// Says to the logs why a document failed, without a trace of the document.

// C:\案件\a.docx, \\server\share\a.docx, /home/user/a.docx
const PATH_END = `[^\\s'"，。；）)]*`;
const LOCAL_PATH = new RegExp(
  `[A-Za-z]:[\\\\/]${PATH_END}|\\\\\\\\${PATH_END}|(?<![A-Za-z0-9])/(?:home|Users|tmp|var|mnt)/${PATH_END}`,
  'g',
);
const MAX_LOGGED_MESSAGE = 300;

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
