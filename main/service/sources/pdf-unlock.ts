import { existsSync } from 'node:fs';
import { entryFile } from '#main/base/app-entry.ts';
import { runProcess } from '#main/base/child-process.ts';
import { ProtectedDocumentError, UNLOCKED_DOCUMENT_MAX_BYTES } from './protected-document.ts';

const TIME_LIMIT_MS = 90_000;
const KEPT_ERROR_BYTES = 4096;
// "%PDF-", the least that a PDF begins with
const MIN_PDF_LENGTH = 5;

const EXIT_PASSWORD_INVALID = 3;
const EXIT_UNSUPPORTED = 4;

/** Runs the unlock program on a file and answers the unprotected PDF. */
export async function unlockPdf(path: string, password: string): Promise<Buffer> {
  const program = entryFile('scripts/ocr/unlock_protected_pdf');
  if (!existsSync(program)) throw new ProtectedDocumentError('DOCUMENT_UNLOCK_FAILED', 'PDF 解锁组件不可用');
  const { ending, exitCode, stdout, stderr } = await runProcess(process.execPath, [program, path], {
    input: password,
    limitMs: TIME_LIMIT_MS,
    stdout: { maxBytes: UNLOCKED_DOCUMENT_MAX_BYTES },
    stderr: { keepLastBytes: KEPT_ERROR_BYTES },
  });
  if (ending === 'not-started')
    throw new ProtectedDocumentError('DOCUMENT_UNLOCK_FAILED', '无法启动 PDF 解锁组件');
  if (exitCode === EXIT_PASSWORD_INVALID || stderr.includes('PASSWORD_INVALID')) {
    throw new ProtectedDocumentError('DOCUMENT_PASSWORD_INVALID', '密码不正确，请重试');
  }
  if (exitCode === EXIT_UNSUPPORTED || stderr.includes('UNSUPPORTED')) {
    throw new ProtectedDocumentError('DOCUMENT_ENCRYPTION_UNSUPPORTED', '暂不支持此 PDF 的加密方式');
  }
  if (exitCode !== 0 || stdout.length < MIN_PDF_LENGTH) {
    throw new ProtectedDocumentError('DOCUMENT_UNLOCK_FAILED', 'PDF 解锁失败或文件过大');
  }
  return stdout;
}
