import { mkdir, readFile, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { RestoreSuccess } from '#bridge/contract/pseudonym.ts';
import { createFileAtomically, replaceFileAtomically } from '#main/base/atomic-file.ts';
import { runInThread } from '#main/base/limited-thread.ts';
import { isPathFree } from '#main/base/path-exists.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { escapeForRegion, escapeHtml } from '#main/markdown/markdown-escapes.ts';
import { OriginalQueues } from '#main/office/pseudonyms/original-queues.ts';
import type { RestoreMapping } from '#main/storage/pseudonym-tables/restore-mapping.ts';
import { codedError, codeOf } from '#shared/errors.ts';
import type { RestoreStats } from '#shared/pseudonym-table.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';
import { firstNumberedPath } from './output-names.ts';

export const MARKDOWN_NOT_UTF8 = 'MARKDOWN_INVALID_UTF8';
export const MARKDOWN_TOO_LARGE = 'MARKDOWN_RESTORE_TOO_LARGE';

/** Several times what can go out: tokens are longer than names, and the other side adds its own text. */
const MOST_BYTES = 50 * 1024 ** 2;
const THREAD_LIMITS = { limitMs: 120_000, heapMb: 1024 };

export interface MarkdownRestoreCalls {
  restore: {
    input: { source: string; mapping: RestoreMapping };
    result: { text: string; stats: RestoreStats };
  };
}

/** `uniqueName`: a file at the output path stays, and the restored one gets a number. */
export async function restoreMarkdownPseudonyms(
  inputPath: string,
  outputPath: string,
  mapping: RestoreMapping,
  uniqueName = false,
): Promise<RestoreSuccess> {
  const { text, stats } = await restoreInThread(inputPath, mapping);
  await mkdir(dirname(outputPath), { recursive: true });
  if (!uniqueName) {
    await replaceFileAtomically(outputPath, text);
    return { success: true, outputPath, stats };
  }
  const written = await firstNumberedPath(outputPath, (path) => createIfFree(path, text));
  if (!written) throw new Error('MARKDOWN_BATCH_OUTPUT_NAME_EXHAUSTED');
  return { success: true, outputPath: written, stats };
}

/** The file comes from outside, and must neither hold up the application nor use up its memory. */
async function restoreInThread(inputPath: string, mapping: RestoreMapping) {
  const tooLarge = (cause?: unknown) =>
    codedError(MARKDOWN_TOO_LARGE, 'Markdown 文件过大，无法回填。请拆分文件后重试。', { cause });
  if ((await stat(inputPath)).size > MOST_BYTES) throw tooLarge();
  const input = { source: decode(await readFile(inputPath)), mapping };
  try {
    return await runInThread<MarkdownRestoreCalls, 'restore'>(
      'markdown-restore',
      'restore',
      input,
      THREAD_LIMITS,
    );
  } catch (cause) {
    throw tooLarge(cause);
  }
}

/** Read leniently, a file in another encoding would come out with all its Chinese destroyed. */
function decode(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch (cause) {
    throw codedError(MARKDOWN_NOT_UTF8, 'Markdown 文件不是有效的 UTF-8 文本，请另存为 UTF-8 编码后重试。', {
      cause,
    });
  }
}

async function createIfFree(path: string, text: string): Promise<boolean> {
  if (!(await isPathFree(path))) return false;
  try {
    await createFileAtomically(path, text);
    return true;
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    throw error;
  }
}

export function restoreMarkdownText(
  source: string,
  { mappings, occurrenceQueues = {} }: RestoreMapping,
): { text: string; stats: RestoreStats } {
  const originals = new Map(
    Object.entries(mappings).filter(([token, original]) => token.trim() && trimmedTextOf(original)),
  );
  const tokenOfForm = writtenForms([...originals.keys()]);
  const found = findPatternMatches(source, [...tokenOfForm.keys()]);
  const hits: { start: number; end: number; token: string }[] = [];
  for (const hit of [...found.values()].flat().sort((a, b) => a.start - b.start || b.end - a.end)) {
    if (hit.start >= (hits.at(-1)?.end ?? 0)) hits.push({ ...hit, token: tokenOfForm.get(hit.pattern)! });
  }

  const queues = new OriginalQueues(
    Object.entries(occurrenceQueues),
    hits.map(({ token }) => token),
  );
  let text = '';
  let copied = 0;
  for (const { start, end, token } of hits) {
    text += source.slice(copied, start) + (queues.next(token) ?? originals.get(token));
    copied = end;
  }
  const stats = {
    mapping_entries: originals.size,
    tokens_in_doc: [...originals.keys()].filter((token) => found.get(token)?.length).length,
    total_replacements: hits.length,
    occurrence_queues_used: Object.keys(occurrenceQueues).length,
    restore_fallbacks: queues.fallbacks,
    tokens_not_in_mapping: [],
    residual_tokens: [],
  };
  return { text: text + source.slice(copied), stats };
}

/** An export escapes what would be read as markup; a form that is a token itself stays that token. */
function writtenForms(tokens: readonly string[]): Map<string, string> {
  const forms = new Map(tokens.map((token) => [token, token]));
  for (const token of tokens) {
    for (const form of [escapeForRegion(token, 'text'), escapeHtml(token)]) {
      if (!forms.has(form)) forms.set(form, token);
    }
  }
  return forms;
}
