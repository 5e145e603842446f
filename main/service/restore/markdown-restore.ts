import { mkdir, readFile, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { decodeHTML } from 'entities/decode';
import type { RestoreSuccess } from '#bridge/contract/pseudonym.ts';
import { createFileAtomically, replaceFileAtomically } from '#main/base/atomic-file.ts';
import { runInThread } from '#main/base/limited-thread.ts';
import { isPathFree } from '#main/base/path-exists.ts';
import { pseudonymSpelling, tokenSpellings } from '#main/entities/pseudonym-spelling.ts';
import { addedWords } from '#main/entities/word-pseudonyms.ts';
import { fitColumns } from '#main/markdown/drawn-tables/fitted-columns.ts';
import { withoutEscapes } from '#main/markdown/markdown-escapes.ts';
import { applyPatches, type TextPatch } from '#main/markdown/reviewed-document.ts';
import { OriginalQueues } from '#main/office/pseudonyms/original-queues.ts';
import { contextOf } from '#main/office/pseudonyms/place-context.ts';
import { bareAddress } from '#main/storage/pseudonym-tables/copy-notes.ts';
import type { RestoreMapping } from '#main/storage/pseudonym-tables/restore-mapping.ts';
import { removeEntityTextSpaces } from '#shared/entities/identity-text.ts';
import { standsByItself } from '#shared/entities/sought-texts.ts';
import { codedError, codeOf } from '#shared/errors.ts';
import { firstPassing } from '#shared/first-passing.ts';
import { findPatternMatches, type PatternOccurrence } from '#shared/literal-finder.ts';
import type { RestoreStats } from '#shared/pseudonym-table.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';
import { type Address, addressesIn, withoutGuesses } from './markdown-addresses.ts';
import { type MarkdownPlaces, readMarkdownPlaces } from './markdown-places.ts';
import { withoutLiveTags } from './markdown-tags.ts';
import { firstNumberedPath } from './output-names.ts';
import { leftIn } from './unrestored-tokens.ts';

export const MARKDOWN_NOT_UTF8 = 'MARKDOWN_INVALID_UTF8';
export const MARKDOWN_TOO_LARGE = 'MARKDOWN_RESTORE_TOO_LARGE';

/** Several times what can go out: tokens are longer than names, and the other side adds its own text. */
const MOST_BYTES = 50 * 1024 ** 2;
/** "\\*", "&#42;", "&lt;"; and the blanks and line ends that editors and assistants put into "【姓名 001】" */
const ESCAPED_SIGN =
  /\\[!-/:-@[-`{-~]|&(?:#\d{1,7}|#x[\da-f]{1,6}|[a-z][a-z\d]{1,31});|(?<=【[^【】]{0,60})[\s\u200b-\u200d\u2060]{1,60}(?:>[>\s]{0,60})?(?=[^【】]{0,60}】)/gi;
const REFERENCE = /&(?:#\d{1,7}|#x[\da-f]{1,6}|[a-z][a-z\d]{1,31});/gi;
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

const TAGS_REMOVED = '可能自动联网或运行程序的网页代码（已改为普通文字）';
/** Viewers end an address at a blank. The export took the marks away that ended this one: "见<https://a.cn>后" */
const WEB_ADDRESS = /^https?:\/\/[^\s<>]+$/i;
const GOES_ON = /^[^\p{ASCII}\s]/u;
/** What a text would be read as: two numbers such as 138****5678 would lose their stars, and bold what is between. */
const READ_AS_MARKUP = /[*`|]|~(?=~)|<(?=[a-z!/?])|\[(?=[^\]]*\][([])|&(?=#?\w+;)/gi;
const TABLE_ROW = /^[ \t>]*\|/;
/** "| 12 | 甲 |" */
const ROW_NUMBER = /^\| *\d+ *(?=\|)/gm;
const blanked = ({ length }: string) => ' '.repeat(length);
const WHOLE_ROW = /^[ \t>]*\|.*/gm;
const CELL_BORDER = /(?<!\\)\|/g;
const LINE_END = /\r\n?|\n/g;
const ADDRESSES_KEPT = '网址和图片地址中的假名（未还原）';

export function restoreMarkdownText(
  returned: string,
  mapping: RestoreMapping,
): { text: string; stats: RestoreStats } {
  const { mappings, occurrenceQueues = {}, writtenForms = {}, addresses: ownAddresses = [] } = mapping;
  const originals = new Map(
    Object.entries(mappings).filter(([token, original]) => token.trim() && trimmedTextOf(original)),
  );
  const tokens = [...originals.keys()];
  const names = [...originals.values(), ...Object.values(occurrenceQueues).flat()];
  const source = withoutGuesses(withoutLiveTags(returned), names);
  const found = findSpelled(source, tokens);
  const addresses = [addressesIn(source), hiddenAddressesIn(source)];
  let known: MarkdownPlaces | undefined;
  const places = () => (known ??= readMarkdownPlaces(source));
  const left = new Set(ownAddresses);
  /** It stood in the document before, or nobody can follow it. */
  const isHarmless = (bare: string | undefined, hit: PatternOccurrence) =>
    bare !== undefined && (left.has(bareAddress(bare)) || places().isPlainCode(hit));
  const chosen: PatternOccurrence[] = [];
  let inAddresses = 0;
  // A token that stands there as it is goes before one that would have to be read out of it.
  const candidates = [...found, ...findEscaped(source, tokens)];
  for (const hit of candidates.sort((a, b) => a.start - b.start || b.end - a.end)) {
    const isLive = addresses.some((own) => {
      const next = own[firstPassing(own.length, (index) => own[index].end > hit.start)];
      return next && next.start < hit.end && !isHarmless(next.bare, hit);
    });
    if (isLive) inAddresses += 1;
    else if (hit.start >= (chosen.at(-1)?.end ?? 0)) chosen.push(hit);
  }
  const words = addedWords(
    chosen.map(({ pattern }) => pattern),
    mapping.wordCounts,
  );
  const hits = chosen.filter((hit) => !words.has(hit.pattern) || standsByItself(source, hit));

  // The other copies of a workbook have no such numbers. Of a document each cell was noted as a line of its own.
  const beside = mapping.excelCellQueues
    ? source.replace(ROW_NUMBER, blanked)
    : source.replace(WHOLE_ROW, (row) => row.replace(CELL_BORDER, '\n'));
  const queues = new OriginalQueues(
    Object.entries(occurrenceQueues),
    {
      tokens: hits.map(({ pattern }) => pattern),
      contextAt: (index) => contextOf(beside, hits[index].start, hits[index].end),
    },
    new Map(Object.entries(writtenForms)),
  );
  // Without an original in it the text stays as it came, unless there were none to put in.
  const isWritten = hits.length > 0 || tokens.length === 0;
  const hasLiveTags = isWritten && source !== returned;
  const handled = [hasLiveTags && TAGS_REMOVED, inAddresses > 0 && ADDRESSES_KEPT].filter(
    (text) => text !== false,
  );
  const patches: TextPatch[] = [];
  let copied = 0;
  let isInRow = TABLE_ROW.test(source);
  for (const hit of hits) {
    const before = source.slice(copied, hit.start);
    const lineEnd = before.lastIndexOf('\n');
    if (lineEnd >= 0) isInRow = TABLE_ROW.test(before.slice(lineEnd + 1));
    const original = queues.next(hit.pattern) ?? originals.get(hit.pattern)!;
    const isLink = WEB_ADDRESS.test(original) && GOES_ON.test(source.slice(hit.end, hit.end + 1));
    const asText = isLink ? `<${original}>` : original.replace(READ_AS_MARKUP, '\\$&');
    const written = asText !== original && places().isText(hit) ? asText : original;
    // A name that went on in the next line of its cell would cut the row in two.
    const { start, end } = hit;
    patches.push({ start, end, text: isInRow ? written.replace(LINE_END, '<br>') : written });
    copied = end;
  }
  const text = applyPatches(source, fitColumns(source, patches));
  const stats = {
    mapping_entries: originals.size,
    tokens_in_doc: new Set(found.map(({ pattern }) => pattern)).size,
    total_replacements: hits.length,
    occurrence_queues_used: Object.keys(occurrenceQueues).length,
    restore_fallbacks: queues.fallbacks,
    ...(handled.length > 0 && { content_removed: handled }),
    tokens_not_in_mapping: [],
    ...leftIn(withoutEscapes(text), mapping),
  };
  return { text: isWritten ? text : returned, stats };
}

function readSign(written: string): string {
  if (written.startsWith('&')) return decodeHTML(written);
  return written.startsWith('\\') ? written.slice(1) : '';
}

interface ReadText {
  text: string;
  /** Where in the source an offset of the text is. */
  placeOf(offset: number): number;
}

/** None without such signs. */
function readSigns(source: string, signs: RegExp, read: (written: string) => string): ReadText | undefined {
  const found: { readEnd: number; end: number }[] = [];
  let shift = 0;
  const text = source.replace(signs, (written, offset: number) => {
    const sign = read(written);
    const end = offset + written.length;
    shift += written.length - sign.length;
    found.push({ readEnd: end - shift, end });
    return sign;
  });
  const placeOf = (offset: number) => {
    const last = found[firstPassing(found.length, (index) => found[index].readEnd > offset) - 1];
    return last ? offset - last.readEnd + last.end : offset;
  };
  return found.length > 0 ? { text, placeOf } : undefined;
}

/** Some viewers make a link of "h&#116;tps&#58;//a.cn" too. */
function hiddenAddressesIn(source: string): Address[] {
  // A bracket that is written like this belongs to no link.
  const read = readSigns(source, REFERENCE, (written) => decodeHTML(written).replace(/[[\]()<>]/g, '_'));
  return read
    ? addressesIn(read.text).map((address) => ({
        ...address,
        start: read.placeOf(address.start),
        end: read.placeOf(address.end),
      }))
    : [];
}

function findSpelled(text: string, tokens: readonly string[]): PatternOccurrence[] {
  const { spellings, tokenAt } = tokenSpellings(tokens);
  return [...findPatternMatches(pseudonymSpelling(text), spellings).values()].flat().flatMap((place) => {
    const pattern = tokenAt(text, place);
    return pattern ? [{ ...place, pattern }] : [];
  });
}

/** Each export escapes other signs in other ways, and whoever works on the document may write them anew. */
function findEscaped(source: string, tokens: readonly string[]): PatternOccurrence[] {
  const read = readSigns(source, ESCAPED_SIGN, readSign);
  if (!read) return [];
  const spellings = new Map(
    tokens.flatMap((token) => [
      [removeEntityTextSpaces(token), token],
      [token, token],
    ]),
  );
  return findSpelled(read.text, [...spellings.keys()]).map(({ pattern, start, end }) => ({
    pattern: spellings.get(pattern)!,
    start: read.placeOf(start),
    end: read.placeOf(end),
  }));
}
