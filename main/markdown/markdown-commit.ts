// Puts finished Markdown on the disk. A file that exists is only replaced when the user said so, and whatever goes
// wrong leaves the finished text for another try or another place.
import { randomBytes, randomUUID } from 'node:crypto';
import { lstat, mkdir } from 'node:fs/promises';
import { dirname, extname, join, parse, resolve } from 'node:path';
import { createFileAtomically, replaceFileAtomically } from '#main/base/atomic-file.ts';
import { assertTakesFile } from '#main/base/target-folder.ts';
import { isAbortError } from '#shared/abort-error.ts';
import { codedError, codeOf } from '#shared/errors.ts';

export interface MarkdownPreflightOptions {
  /** Free space that must be there. */
  minimumBytes?: number;
  rejectExisting?: boolean;
}

export interface MarkdownCommitOptions {
  requiredExtension?: string;
  /** Asked when the target exists: "replace", another path, or nothing to give up. */
  onConflict?: (path: string) => Answer | Promise<Answer>;
  /** Asked when an attempt fails: the path of the next attempt, or nothing to give up. */
  onWriteError?: (error: unknown, path: string) => Answer | Promise<Answer>;
  /** Without `onConflict`: "stable-suffix" takes the next free numbered name. */
  existingDestination?: 'stable-suffix' | 'reject';
}

type Answer = string | false | null | undefined;

/** What an attempt came to: the file stands, or another attempt is due. */
type Attempt = { written: true } | { written: false; next?: string };

const LARGEST_SUFFIX = 999;
const CANCELLED = 'MARKDOWN_SAVE_CANCELLED';

/** For callers outside the application, which name their files themselves. */
export function defaultMarkdownOutputPath(path: string): string {
  const { dir, name, ext } = parse(path);
  return join(dir, `${name}_已脱敏${ext}`);
}

/** A short id that the user can quote, as "3FA9-02C1". */
export function createMarkdownDiagnosticId(): string {
  const digits = randomBytes(4).toString('hex').toUpperCase();
  return `${digits.slice(0, 4)}-${digits.slice(4)}`;
}

export function markdownFailedReport(issueCode: string, message: string) {
  const diagnosticId = createMarkdownDiagnosticId();
  return { status: 'failed' as const, issueCode, diagnosticId, title: 'Markdown 未导出', message };
}

/** Proves that a place takes a new file before any work is spent on its content. */
export async function preflightMarkdownDestination(
  target: string,
  { minimumBytes, rejectExisting = false }: MarkdownPreflightOptions = {},
): Promise<void> {
  const path = resolve(target);
  if (rejectExisting && (await fileIdentity(path))) {
    throw codedError('EEXIST', '目标文件已存在');
  }
  await assertTakesFile(dirname(path), minimumBytes);
}

/** Changes whenever another program writes or replaces the file; nothing when there is none. */
async function fileIdentity(path: string): Promise<string | undefined> {
  try {
    const { ino, size, mtimeNs } = await lstat(path, { bigint: true });
    return [ino, size, mtimeNs].join();
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Writes the bytes and answers the path at which they finally stand. */
export async function commitMarkdownBuffer(
  target: string,
  bytes: Uint8Array,
  options: MarkdownCommitOptions = {},
): Promise<string> {
  let wanted = target;
  let path = target;
  for (let number = 2; ; ) {
    try {
      const attempt = await tryToCommit(path, bytes, options);
      if (attempt.written) return path;
      path = attempt.next ?? numberedPath(wanted, number++);
    } catch (error) {
      if (codeOf(error) === CANCELLED || isAbortError(error) || !options.onWriteError) throw error;
      const next = await options.onWriteError(error, path);
      if (!next) throw codedError(CANCELLED, '文件尚未保存，审查进度保留');
      path = next;
      wanted = next;
    }
  }
}

function numberedPath(target: string, number: number): string {
  const { dir, name, ext } = parse(target);
  return join(dir, `${name} (${number > LARGEST_SUFFIX ? randomUUID() : number})${ext}`);
}

async function tryToCommit(
  path: string,
  bytes: Uint8Array,
  options: MarkdownCommitOptions,
): Promise<Attempt> {
  const { requiredExtension, onConflict, existingDestination } = options;
  if (requiredExtension && extname(path).toLowerCase() !== requiredExtension.toLowerCase()) {
    throw codedError('MARKDOWN_EXTENSION_MISMATCH', `输出扩展名必须是 ${requiredExtension}`);
  }
  const takesNumber = !onConflict && existingDestination === 'stable-suffix';
  if (takesNumber && (await fileIdentity(path))) return { written: false };
  await mkdir(dirname(path), { recursive: true });
  await preflightMarkdownDestination(path, { minimumBytes: bytes.length });
  try {
    await createFileAtomically(path, bytes, join(dirname(path), `.markdown-${randomUUID()}.tmp`));
    return { written: true };
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error;
    if (takesNumber) return { written: false };
    if (!onConflict) throw error;
  }
  const shown = await fileIdentity(path);
  const answer = await onConflict(path);
  if (!answer) throw codedError(CANCELLED, '已取消保存，审查进度保留');
  if (answer !== 'replace') return { written: false, next: answer };
  // What the user agreed to replace may have changed since; then they are asked again.
  if ((await fileIdentity(path)) !== shown) return { written: false, next: path };
  await replaceFileAtomically(path, bytes);
  return { written: true };
}
