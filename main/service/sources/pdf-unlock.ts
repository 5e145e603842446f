import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { entryFile } from '#main/base/app-entry.ts';
import { ProtectedDocumentError, UNLOCKED_DOCUMENT_MAX_BYTES } from './protected-document.ts';

const TIME_LIMIT_MS = 90_000;
const KEPT_ERROR_LENGTH = 200;
// "%PDF-", the least that a PDF begins with
const MIN_PDF_LENGTH = 5;

const EXIT_PASSWORD_INVALID = 3;
const EXIT_UNSUPPORTED = 4;

/** Runs the unlock program on a file and answers the unprotected PDF. */
export async function unlockPdf(path: string, password: string): Promise<Buffer> {
  const program = entryFile('scripts/ocr/unlock_protected_pdf');
  if (!existsSync(program)) throw new ProtectedDocumentError('PDF 解锁组件不可用', 'DOCUMENT_UNLOCK_FAILED');
  const { exitCode, output, errors } = await runUnlock(program, path, password);
  if (exitCode === EXIT_PASSWORD_INVALID || errors.includes('PASSWORD_INVALID')) {
    throw new ProtectedDocumentError('密码不正确，请重试', 'DOCUMENT_PASSWORD_INVALID');
  }
  if (exitCode === EXIT_UNSUPPORTED || errors.includes('UNSUPPORTED')) {
    throw new ProtectedDocumentError('暂不支持此 PDF 的加密方式', 'DOCUMENT_ENCRYPTION_UNSUPPORTED');
  }
  if (exitCode !== 0 || output.length < MIN_PDF_LENGTH) {
    throw new ProtectedDocumentError('PDF 解锁失败或文件过大', 'DOCUMENT_UNLOCK_FAILED');
  }
  return output;
}

interface FinishedRun {
  /** null for a run that was ended: it took too long or wrote too much. */
  exitCode: number | null;
  output: Buffer;
  errors: string;
}

function runUnlock(program: string, path: string, password: string): Promise<FinishedRun> {
  return new Promise((resolve, reject) => {
    const child = spawn(process.execPath, [program, path], { stdio: 'pipe', windowsHide: true });
    const timer = setTimeout(() => child.kill('SIGKILL'), TIME_LIMIT_MS);
    const chunks: Buffer[] = [];
    let length = 0;
    let errors = '';
    child.stdout.on('data', (chunk: Buffer) => {
      length += chunk.length;
      if (length > UNLOCKED_DOCUMENT_MAX_BYTES) child.kill('SIGKILL');
      else chunks.push(chunk);
    });
    child.stderr.on('data', (chunk: Buffer) => {
      errors += chunk.toString().slice(0, KEPT_ERROR_LENGTH);
    });
    // A program that ends early breaks the pipe; its exit code tells why.
    child.stdin.on('error', () => undefined);
    child.stdin.end(password);
    child.on('error', () => {
      clearTimeout(timer);
      reject(new ProtectedDocumentError('无法启动 PDF 解锁组件', 'DOCUMENT_UNLOCK_FAILED'));
    });
    child.on('close', (exitCode) => {
      clearTimeout(timer);
      resolve({ exitCode, output: Buffer.concat(chunks), errors });
    });
  });
}
