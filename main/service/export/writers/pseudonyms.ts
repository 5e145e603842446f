import { DataFolderError } from '#main/base/data-folder.ts';
import { runDocxTask } from '#main/office/docx-thread.ts';
import { Pseudonymizer } from '#main/office/pseudonyms/pseudonymizer.ts';
import { buildMarkdownRestoreGroups } from '#main/storage/pseudonym-tables/overlap-groups.ts';
import { savePseudonymMapping } from '#main/storage/pseudonym-tables/save-mapping.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { leavesAsPseudonym } from '#shared/entities/pseudonym-marks.ts';
import { codedError, codeOf, messageOf } from '#shared/errors.ts';
import type { SavedPseudonymTable } from '#shared/pseudonym-table.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';
import { applyFailureCode } from '../failure-code.ts';
import type { ApplyTask } from './task.ts';

/** Gives every match its pseudonym, for requests that leave the choice to the back end. */
export function assignPseudonyms(matches: readonly PIIMatch[]): PIIMatch[] {
  const complete = matches.map((match) => ({
    ...match,
    original: match.original || match.text || '',
    text: match.text || match.original,
  }));
  return new Pseudonymizer().apply(complete);
}

export function hasPseudonym({ masked, meta }: PIIMatch): boolean {
  return meta?.pseudonym === true && !!masked;
}

function needsPseudonymTable(matches: readonly PIIMatch[]): boolean {
  return matches.some((match) => match.masked && leavesAsPseudonym(match));
}

/** The table picks its own matches, and has to see the vague amounts among the others. */
async function saveTable(
  { request, fileName, pseudonymTables, savedTables }: ApplyTask,
  matches: PIIMatch[],
): Promise<SavedPseudonymTable> {
  const sourceFile = request.pseudonymSourceName ?? fileName;
  const saved = await savePseudonymMapping(pseudonymTables, {
    matches,
    sourceFile,
    ...(request.outputName && { outputNames: { [sourceFile]: request.outputName } }),
    ...(request.reviewDocumentText && { texts: { [sourceFile]: request.reviewDocumentText } }),
    tableName: request.pseudonymTableName,
    scope: request.pseudonymTableScope ?? 'single',
  });
  savedTables.push(saved);
  return saved;
}

/**
 * Saves the table that leads the pseudonyms back to their originals. It comes before the document is written: one
 * without its table could never be restored.
 */
export async function savePseudonymTable(
  task: ApplyTask,
  matches: PIIMatch[],
): Promise<SavedPseudonymTable | undefined> {
  if (task.request.skipInternalPseudonymMappingSave || !needsPseudonymTable(matches)) return undefined;
  try {
    return await saveTable(task, matches);
  } catch (error) {
    const code = codeOf(error);
    const message = messageOf(error);
    throw codedError(
      code ? applyFailureCode(error) : 'PSEUDONYM_MAPPING_SAVE_FAILED',
      `假名表未能安全保存，已停止假名化导出：${message}`,
      { cause: error },
    );
  }
}

/**
 * A number in a header that doesn't leave is one place more than the file has, and the spellings of the others would come
 * back out of step. What stands nowhere else stays: the table is to know every pseudonym of the review.
 */
function withoutRemovedPlaces(matches: PIIMatch[], removedRegions: readonly string[]): PIIMatch[] {
  const leaves = ({ meta }: PIIMatch) => !removedRegions.includes(meta?.region ?? '');
  const leaving = new Set(matches.filter(leaves).map(({ masked }) => masked));
  return matches.filter((match) => leaves(match) || !leaving.has(match.masked));
}

/** The same for Word files, whose matches hold the cleaned-up text of the detection. */
export async function saveDocxPseudonymTable(
  task: ApplyTask,
  reviewed: PIIMatch[],
  removedRegions: readonly string[],
): Promise<SavedPseudonymTable | undefined> {
  if (task.request.skipInternalPseudonymMappingSave || !needsPseudonymTable(reviewed)) return undefined;
  const matches = withoutRemovedPlaces(reviewed, removedRegions);
  const originalOf = ({ meta, original, text }: PIIMatch) =>
    trimmedTextOf(meta?.restoreOriginal) || trimmedTextOf(original || text);
  const texts = [
    ...new Set(matches.flatMap((match) => [originalOf(match), trimmedTextOf(match.meta?.fullName)])),
  ];
  // What is wrong with a file that can't be read is told by the masking.
  const forms = await runDocxTask('typedForms', { bytes: task.source.buffer, texts }, task.signal).catch(
    () => new Map<string, string>(),
  );
  throwIfAborted(task.signal);
  const asTyped = matches.map((match) => {
    const restoreOriginal = forms.get(originalOf(match));
    const fullName = forms.get(trimmedTextOf(match.meta?.fullName));
    return {
      ...match,
      meta: { ...match.meta, ...(restoreOriginal && { restoreOriginal }), ...(fullName && { fullName }) },
    };
  });
  return savePseudonymTable(task, asTyped);
}

/** The same for Markdown files, which have a failure of their own. */
export async function saveMarkdownPseudonymTable(
  task: ApplyTask,
  matches: PIIMatch[],
): Promise<SavedPseudonymTable | undefined> {
  if (task.request.skipInternalPseudonymMappingSave || !needsPseudonymTable(matches)) return undefined;
  try {
    return await saveTable(task, matches);
  } catch (error) {
    if (error instanceof DataFolderError) throw error;
    throw codedError('MARKDOWN_MAPPING_SAVE_FAILED', '假名表未能保存，文档尚未导出；请检查假名表设置后重试', {
      cause: error,
    });
  }
}

/** Notes, in the first match, where several pseudonyms were written as one; the table and the page look there. */
export function withRestoreGroups(matches: PIIMatch[], text: string): PIIMatch[] {
  const [first, ...others] = matches;
  if (!first) return matches;
  const groups = buildMarkdownRestoreGroups(text, matches);
  return [{ ...first, meta: { ...first.meta, markdownRestoreGroups: groups } }, ...others];
}
