/*
 * Turns failures and results of a restore into the sentences shown to the user. restoreErrorText
 * weighs the code of a failure against its words; the notices read the stats of the restored
 * files. They take a single result or a batch alike, mostly by way of restoredFilesOf, and return
 * an empty string when there is nothing to tell.
 */
import { baseName } from '#shared/file-kinds.ts';
import { groupBy } from '#shared/group-by.ts';
import { fieldsOf, textOf } from '#shared/unknown-values.ts';
import type { RestoredBatch, RestoredFile } from './restore-roads.ts';

const AUTH_CODE = /AUTH|KEY_HIERARCHY/;
/** A sentence of the back end that was written for the user, with no system message in it: "回填超时。…". */
const FOR_THE_USER = /^[^:]*\p{Script=Han}[^:]*$/u;
const GIVES_ADVICE = /请/;

const FORMAT_TEXT =
  '文档无法读取或格式无效。请用 Word/WPS 重新保存为 DOCX 后重试；原文件和已生成文件会保留。';
const SHEET_FORMAT_TEXT =
  '表格无法读取或格式无效。请用 Excel/WPS 重新保存为 XLSX 后重试；原文件和已生成文件会保留。';

/** The first row whose code fits gives the text. */
const CAUSES: readonly [code: RegExp, text: string][] = [
  [
    /EACCES|EPERM|EROFS|ENOSPC|EDQUOT/,
    '还原文件未能保存。请关闭 Word/WPS 中打开的文档，检查磁盘空间，或为本次任务重新选择可写目录。',
  ],
  [
    /ENOENT|SOURCE_NOT_FOUND|INPUT_NOT_READABLE/,
    '输入文档、假名表或保存目录无法访问。请检查文件是否仍存在；保存目录失效时可重新选择目录。',
  ],
  [/TIMEOUT/, '回填超时。请先核对输出目录，关闭占用文档的程序后重试；较大的文档可分批处理。'],
  [/PYTHON|DEPENDENCY|SPAWN/, '文档处理组件未能启动。请重启Tavrin后重试；仍失败时请修复安装。'],
  [/MAPPING/, '对应假名表无法读取。请重新验证身份并检查原假名表文件；已生成的文件会保留。'],
  [
    /^CSV_/,
    'CSV 无法读取或无法按原编码保存。请检查引号、分隔符，或另存为 UTF-8 CSV 后重试；原文件和已生成文件会保留。',
  ],
  [/HASH|FORMAT/, FORMAT_TEXT],
];

/** For a failed answer or whatever was thrown. */
export function restoreErrorText(failure: unknown): string {
  // Failures come as answers with error_type and error, or as thrown errors with code and message;
  // the fields of answers go first.
  const fields = fieldsOf(failure);
  const code = textOf(fields.error_type ?? fields.code).toUpperCase();
  const words = textOf(fields.error ?? fields.message);
  // Comes before the words are looked at, so an expired login gets the same text whatever the back
  // end wrote.
  if (AUTH_CODE.test(code)) return '身份验证已失效，请重新验证后继续回填。';
  const isForTheUser = FOR_THE_USER.test(words);
  // Words that already give advice beat the table of causes. Without 请 they are used only at the
  // end, when no cause fits the code.
  if (isForTheUser && GIVES_ADVICE.test(words)) return words;

  // CSV_FORMAT_INVALID fits both /^CSV_/ and FORMAT; the CSV row stands first and wins. Moving the
  // last row up would give it the text for Word documents.
  const text = CAUSES.find(([codes]) => codes.test(code))?.[1];
  // The format text speaks of DOCX, so it is exchanged when the failed file is an XLSX. This needs
  // inputPath in the failure.
  if (text === FORMAT_TEXT && /\.xlsx$/i.test(textOf(fields.inputPath))) return SHEET_FORMAT_TEXT;
  if (text) return text;
  return isForTheUser
    ? words
    : '回填未完成。请核对输入文档、假名表和输出目录；已生成的文件会保留，确认结果后可重试。';
}

export function zeroReplacementNotice(result: RestoredFile | RestoredBatch): string {
  if (!('results' in result))
    return result.stats.total_replacements === 0 ? '已生成文件，本次未找到可替换的内容。' : '';
  const count = result.results.filter(
    (entry) => entry.success && entry.stats.total_replacements === 0,
  ).length;
  return count > 0 ? `${count} 份文档未找到可替换的内容，已正常生成文件。` : '';
}

/**
 * Limits the different pseudonyms named per document, not their occurrences.
 */
const NAMED_UNRESTORED = 20;

/**
 * Failed rows have neither stats nor outputPath, so they are sifted out before anything reads
 * these.
 */
const restoredFilesOf = (result: RestoredFile | RestoredBatch) =>
  ('results' in result ? result.results : [result]).filter((file) => file.success);

/**
 * Counts places, not kinds: a token that is left three times adds three, while unrestoredNotice
 * names it once with its number.
 */
export function unrestoredCount(result: RestoredFile | RestoredBatch): number {
  return restoredFilesOf(result).reduce((sum, { stats }) => sum + stats.residual_tokens.length, 0);
}

/** What a restore as a report brings back. */
export const hasOthersTokens = (result: RestoredFile | RestoredBatch): boolean =>
  restoredFilesOf(result).some(({ stats }) => stats.has_others_tokens);

export function savedBesideNotice(result: RestoredFile | RestoredBatch): string {
  const names = restoredFilesOf(result).map(({ outputPath }) => `《${baseName(outputPath)}》`);
  // With five files the first three are named, followed by "等 5 份文件"; up to three are named
  // without a total.
  const rest = names.length > NAMED_FILES ? `等 ${names.length} 份文件` : '';
  return `已另存为${names.slice(0, NAMED_FILES).join('、')}${rest}，先前生成的文件会保留。`;
}

export const isUnchecked = (result: RestoredFile | RestoredBatch): boolean =>
  restoredFilesOf(result).some(({ stats }) => stats.is_unchecked);

export function uncheckedNotice(result: RestoredFile | RestoredBatch): string {
  const names = restoredFilesOf(result).flatMap(({ outputPath, stats }) =>
    stats.is_unchecked ? `《${baseName(outputPath)}》` : [],
  );
  if (names.length === 0) return '';
  return `${names.join('、')}回填后无法读取全文，未能检查是否还有假名。请打开文件，搜索“【”核对。`;
}

/** Says which, how often, and of several documents in which of them. */
export function unrestoredNotice(result: RestoredFile | RestoredBatch): string {
  const parts = restoredFilesOf(result).flatMap(({ outputPath, stats }) => {
    // Residual tokens 【张某1】, 【张某1】, 【机构001】 become "【张某1】（2 处）、【机构001】". In a batch the file name
    // goes in front, and a document with nothing left over adds no part.
    const counts = [...groupBy(stats.residual_tokens, (token) => token)];
    if (counts.length === 0) return [];
    const named = counts
      .slice(0, NAMED_UNRESTORED)
      .map(([token, { length }]) => (length > 1 ? `${token}（${length} 处）` : token));
    const rest = counts.length > NAMED_UNRESTORED ? `等 ${counts.length} 种` : '';
    return `${'results' in result ? `《${baseName(outputPath)}》` : ''}${named.join('、')}${rest}`;
  });
  if (parts.length === 0) return '';
  // Written by hand into an address, a name would go where we have not let it go.
  const reason = removedContentNotice(result)
    ? '网址等处的假名请勿改回，以免真实信息外传。其余不在假名表中，或属于同批的其他文档，或写法已被改动，请在文件中核对后手动改回。'
    : hasOthersTokens(result)
      ? '属于同批其他文档的可以一并还原。其余不在假名表中，或写法已被改动，请在文件中核对后手动改回。'
      : '假名表中没有这些假名，或它们属于同批的其他文档，或其写法已被改动。请在文件中核对后手动改回。';
  return `未还原：${parts.join('；')}。${reason}`;
}

const NAMED_TOKENS = 3;
/**
 * Shared by the notices on saved files and on unreadable tables.
 */
const NAMED_FILES = 3;

export function unreadableTablesNotice(files: readonly string[]): string {
  if (files.length === 0) return '';
  const named = files.slice(0, NAMED_FILES).join('、') + (files.length > NAMED_FILES ? ' 等' : '');
  return `${files.length} 份假名表无法读取，已跳过：${named}。文件可能已损坏，或来自另一台电脑、另一版本。其他假名表可正常使用。`;
}

/** What a returned document could have sent the restored names out with. */
export function removedContentNotice(result: RestoredFile | RestoredBatch): string {
  const files = 'results' in result ? result.results : [result];
  // Failed rows contribute nothing, and the Set names a kind of content once even if several
  // documents had it.
  const removed = new Set(files.flatMap((file) => (file.success && file.stats.content_removed) || []));
  return removed.size > 0
    ? `为防止真实信息随文件外泄，返回稿中的以下内容已移除或停用：${[...removed].join('；')}。`
    : '';
}

/** A full name and its short form share a pseudonym, and only its places tell them apart. */
export function mergedNamesNotice(result: RestoredFile | RestoredBatch): string {
  const fallbacks = restoredFilesOf(result).flatMap(({ stats }) => stats.restore_fallbacks);
  // A fallback whose documentCount is 0 or missing is passed over. The Set keeps a pseudonym that
  // fell back in several files from being named twice.
  const tokens = [...new Set(fallbacks.flatMap(({ token, documentCount }) => (documentCount ? token : [])))];
  if (tokens.length === 0) return '';
  const named = tokens.slice(0, NAMED_TOKENS).join('、');
  const rest = tokens.length > NAMED_TOKENS ? `等 ${tokens.length} 个假名` : '';
  return `${named}${rest}对应多种写法（如全称和简称）。文档有改动，对应不到原处的已还原为最长的写法，请核对这些名称。`;
}
