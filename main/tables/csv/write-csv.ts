import { loadIconv } from '#main/base/late-packages.ts';
import { liveFormulaTest } from '../formulas/live-formulas.ts';
import type { TableMasks } from '../output/table-masks.ts';
import type { TableSource } from '../table-source.ts';
import { encodeCsv, KEEP_MARK, UTF8_MARK } from './csv-encoding.ts';

/** =A1, @SUM(1), -1+cmd|x; but not +86 138-1234-5678, which can call nothing. */
const FORMULA = /^\s*(?:[=@]|[+-](?![\d\s().,-]*$))/;
/** As it is written where the source had no formula. */
export const PROTECTED_FORMULA = new RegExp(`^'${FORMULA.source.slice(1)}`);
const MADE_TEXT = '会联网、启动程序或读取其他文件的公式（已改为文本，开头加了撇号）';

const startsSomething = liveFormulaTest([], true);
/** An original that stands in the address of a link would leave with one click. */
const LINK = /HYPERLINK/i;

/** Also a text that was made of one. */
export const isLikeFormula = (text: string) => FORMULA.test(text) || PROTECTED_FORMULA.test(text);

const isProtectedLive = (text: string) => PROTECTED_FORMULA.test(text) && startsSomething(text.slice(1));

interface CsvWriting {
  asUtf8?: boolean;
  isRestore?: boolean;
  /** Nothing is made harmless, and what an export has made harmless is a formula again. */
  keepsFormulas?: boolean;
  /** Gets the name of what was made harmless. */
  removed?: Set<string>;
  signal?: AbortSignal;
}

/** The source with only its masked fields rewritten: in its own encoding, or wholly in UTF-8 with a mark. */
export async function* csvChunks(
  source: TableSource,
  masks: TableMasks,
  { asUtf8 = false, isRestore = false, keepsFormulas = false, removed, signal }: CsvWriting = {},
): AsyncGenerator<Uint8Array> {
  if (masks.live.some(({ target }) => target !== 'value')) throw new Error('CSV 仅支持单元格文本标记');
  const { csvEncoding = 'utf8', csvBom = 0, book } = source;
  const decoder =
    asUtf8 && csvEncoding !== 'utf8' ? loadIconv().getDecoder(csvEncoding, KEEP_MARK) : undefined;
  const bytes = forwardReader(source, asUtf8 ? csvBom : 0);
  const textOf = (masked: string, before: string): string => {
    if (keepsFormulas) return isProtectedLive(masked) ? masked.slice(1) : masked;
    const isTellingLink = isRestore && masked !== before && LINK.test(masked);
    const isLive = FORMULA.test(masked) && (isTellingLink || startsSomething(masked));
    if (isLive || isProtectedLive(masked)) removed?.add(MADE_TEXT);
    // A spreadsheet program would run it, quoted or not.
    return isLive || (FORMULA.test(masked) && !FORMULA.test(before)) ? `'${masked}` : masked;
  };
  async function* copyTo(end: number): AsyncGenerator<Uint8Array> {
    for await (const piece of bytes.upTo(end))
      yield decoder ? Buffer.from(decoder.write(Buffer.from(piece))) : piece;
  }
  try {
    if (asUtf8) yield UTF8_MARK;
    for await (const { sheetId, cells } of source.iterate(undefined, signal)) {
      for (const cell of cells) {
        const text = textOf(masks.maskedText(sheetId, cell) ?? cell.text, cell.text);
        if (text === cell.text) continue;
        // ="86712345" has its own, and is read as it stands.
        const hasNewQuotes = text.startsWith('"') || (text.includes('"') && !cell.text.includes('"'));
        const needsQuotes =
          cell.quoted || hasNewQuotes || /[\r\n]/.test(text) || text.includes(book.csvDelimiter ?? ',');
        yield* copyTo(cell.sourceStart as number);
        yield encodeCsv(
          needsQuotes ? `"${text.replaceAll('"', '""')}"` : text,
          asUtf8 ? 'utf8' : csvEncoding,
        );
        for await (const _replaced of bytes.upTo(cell.sourceEnd as number));
      }
    }
    yield* copyTo(source.size);
  } finally {
    await bytes.close();
  }
}

/** Reads the source once, however many fields change: a read may be a call to another thread. */
function forwardReader(source: TableSource, start: number) {
  const chunks = source.sourceChunks(start)[Symbol.asyncIterator]();
  let position = start;
  let held: Uint8Array = new Uint8Array();
  return {
    async *upTo(end: number): AsyncGenerator<Uint8Array> {
      while (position < end) {
        if (held.length === 0) held = (await chunks.next()).value;
        const piece = held.subarray(0, end - position);
        held = held.subarray(piece.length);
        position += piece.length;
        yield piece;
      }
    },
    close: () => chunks.return?.(),
  };
}
