// Turns the bytes of a Markdown file into the text on which detection runs, and a record of how that text lies in
// the source. The same bytes always give the same record, field for field.
import { extname } from 'node:path';
import type { Root } from 'mdast';
import { sha256 } from '#main/base/sha256.ts';
import { CodedError, messageOf } from '#shared/errors.ts';
import type { MarkdownBlocker, MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';
import { endBareAddresses } from './bare-addresses.ts';
import { withDrawnTables } from './drawn-tables/table-nodes.ts';
import { numberLabels } from './labels.ts';
import { completeTables } from './markdown-tables.ts';
import { type CollectOptions, collectMarkdown } from './region-collector.ts';
import { assembleScanText, placeContainers, type ScanText } from './scan-text.ts';
import { parseSyntaxTree } from './syntax-tree.ts';
import { unreadPlaces } from './unread-places.ts';

export interface MarkdownDocument {
  fileName: string;
  /** Without byte-order mark. */
  source: string;
  /**
   * The bytes as they came, with any byte-order mark. The hash in the sidecar is taken over these,
   * not over the decoded source.
   */
  sourceBuffer: Uint8Array;
  /**
   * The scan offsets in the sidecar count UTF-16 code units of this text.
   */
  scanText: string;
  sidecar: MarkdownSourceSidecar;
  /** How it was read. What is written of it has to be read in the same way. */
  options: CollectOptions;
  /** Places that an older reading left out, and that the export empties. */
  unreadCount?: number;
}

export interface MarkdownParseResult extends MarkdownDocument {
  tree: Root;
}

export type MarkdownInputErrorCode =
  | 'MARKDOWN_EXTENSION_UNSUPPORTED'
  | 'MARKDOWN_TOO_LARGE'
  | 'MARKDOWN_INVALID_UTF8'
  | 'MARKDOWN_NUL'
  | 'MARKDOWN_PARSE_FAILED'
  | 'MARKDOWN_REVIEW_CHANGED';

/**
 * The code tells callers which refusal it is; the message is meant for the user.
 */
export class MarkdownInputError extends CodedError<MarkdownInputErrorCode> {
  override readonly name = 'MarkdownInputError';
}

export const BYTE_ORDER_MARK = Uint8Array.of(0xef, 0xbb, 0xbf);

export const TOO_COMPLEX =
  '该 Markdown 文件的标记异常密集或层层嵌套，无法处理。请简化格式或拆分文件后重新导入。';

const EXTENSIONS = ['.md', '.markdown'];
const MOST_BYTES = 10 * 1024 * 1024;

/**
 * Keeps no state between calls, so one instance can read any number of files.
 */
export class MarkdownInputAdapter {
  parse(fileName: string, bytes: Uint8Array, options: CollectOptions = {}): MarkdownParseResult {
    const originalExtension = extname(fileName).toLowerCase();
    if (!EXTENSIONS.includes(originalExtension)) {
      throw new MarkdownInputError(
        'MARKDOWN_EXTENSION_UNSUPPORTED',
        `不支持的 Markdown 输入扩展名：${originalExtension || '(none)'}`,
      );
    }
    // Bytes that are missing compare as undefined, so a file shorter than the mark has none.
    const hasBom = BYTE_ORDER_MARK.every((byte, index) => bytes[index] === byte);
    const source = decodeSource(bytes, hasBom);
    const { tree, collected } = readSource(source, options);
    // Containers, tables and blockers are placed through the regions of this scan, so it has to
    // come before them.
    const scan = assembleScanText(collected.regions);
    const labels = numberLabels(collected.labels);
    return {
      fileName,
      source,
      sourceBuffer: bytes,
      scanText: scan.scanText,
      options: { ...options },
      tree,
      sidecar: {
        schemaId: 'markdown-source',
        schemaVersion: 1,
        offsetEncoding: 'utf16-code-unit',
        encoding: 'utf8',
        hasBom,
        newline: newlineOf(source),
        trailingNewline: source.endsWith('\n'),
        originalExtension,
        sourceSha256: sha256(bytes),
        sourceLength: source.length,
        scanTextSha256: sha256(scan.scanText),
        regions: scan.regions,
        sourceMap: scan.regions.flatMap(({ sourceMap }) => sourceMap),
        syntaxContainers: placeContainers(collected.containers, scan.regions),
        tables: completeTables(collected.tables, scan.regionOf),
        blockers: placeBlockers(collected.blockers, scan),
        frontmatter: collected.frontmatter,
        ...(labels.length > 0 && { labels }),
        ...(!options.shownOnly && { readsAll: true }),
      },
    };
  }

  /** The parse on whose text a review was made; fails when the source no longer gives that text. */
  parseForScanHash(fileName: string, bytes: Uint8Array, expectedHash?: string): MarkdownParseResult {
    // The present reading is tried first, and is also the answer when no hash was given.
    const current = this.parse(fileName, bytes);
    if (!expectedHash || current.sidecar.scanTextSha256 === expectedHash) return current;
    // The options add up and are never reset: the third attempt runs with the first three set.
    // Their order therefore decides which combinations are tried, and a new one in the middle
    // changes those behind it. With nine options a source that does not match is parsed ten times.
    const options: CollectOptions = {};
    for (const option of [
      'undrawnTables',
      'legacyNesting',
      'longAddresses',
      'shownOnly',
      'legacyHtml',
      'joinsLines',
      'legacyJoints',
      'omitsNumbers',
      'legacyHardBreaks',
    ] as const) {
      options[option] = true;
      // The result carries a copy of the options, so setting more of them later leaves it as it
      // is.
      const legacy = this.parse(fileName, bytes, options);
      if (legacy.sidecar.scanTextSha256 !== expectedHash) continue;
      // What the present reading finds and the older one lacks was never shown to the reviewer.
      // These places join the labels of a copied sidecar, and their number is reported.
      const unread = unreadPlaces(legacy.sidecar, current);
      const labels = [...(legacy.sidecar.labels ?? []), ...unread];
      return { ...legacy, sidecar: { ...legacy.sidecar, labels }, unreadCount: unread.length };
    }
    throw new MarkdownInputError(
      'MARKDOWN_REVIEW_CHANGED',
      'Markdown 源码或审查坐标已经变化，请重新核对审查',
    );
  }
}

function decodeSource(bytes: Uint8Array, hasBom: boolean): string {
  // The size is checked before decoding, so an oversized file costs no further work.
  if (bytes.length > MOST_BYTES) {
    throw new MarkdownInputError('MARKDOWN_TOO_LARGE', 'Markdown 文件超过 10 MiB 限制');
  }
  let source: string;
  try {
    // "fatal" makes bad bytes throw where they would otherwise turn into replacement characters.
    // The first mark is cut off by hand and "ignoreBOM" keeps a second one as text, so offsets
    // count from the same place either way.
    source = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(
      hasBom ? bytes.subarray(BYTE_ORDER_MARK.length) : bytes,
    );
  } catch {
    throw new MarkdownInputError(
      'MARKDOWN_INVALID_UTF8',
      'Markdown 文件不是有效的 UTF-8 文本。请用记事本等编辑器打开，另存为 UTF-8 编码后再导入。',
    );
  }
  if (source.includes('\0')) throw new MarkdownInputError('MARKDOWN_NUL', 'Markdown 文件包含 NUL 字符');
  return source;
}

/**
 * Parsing and collecting share one "try", as both walk the nested tree and can fail on its depth.
 */
function readSource(source: string, options: CollectOptions) {
  try {
    const tree = readTree(source, options);
    return { tree, collected: collectMarkdown(tree, source, options) };
  } catch (error) {
    // Thousands of quotes or lists inside one another exhaust the stack.
    if (error instanceof RangeError) throw new MarkdownInputError('MARKDOWN_PARSE_FAILED', TOO_COMPLEX);
    const message = messageOf(error, '');
    throw new MarkdownInputError('MARKDOWN_PARSE_FAILED', message || 'Markdown 解析失败');
  }
}

/**
 * Also used apart from the adapter; the options must be those of the first reading, or the two
 * trees differ. Each of the two options turns a later step off and so brings back an older tree.
 */
export function readTree(source: string, { undrawnTables, longAddresses }: CollectOptions): Root {
  const parsed = parseSyntaxTree(source);
  const tree = undrawnTables ? parsed : withDrawnTables(parsed, source);
  return longAddresses ? tree : endBareAddresses(tree, source);
}

function newlineOf(source: string): MarkdownSourceSidecar['newline'] {
  // A carriage return without a line feed counts as neither, so a file that has only those gives
  // "none".
  const hasPairs = source.includes('\r\n');
  // The lookbehind skips the line feeds that belong to a pair: "a\r\nb" has none alone,
  // "a\r\nb\nc" has one.
  const hasLoneFeeds = /(?<!\r)\n/.test(source);
  if (hasPairs) return hasLoneFeeds ? 'mixed' : 'crlf';
  return hasLoneFeeds ? 'lf' : 'none';
}

/**
 * Numbers the blockers from 1 in the order in which they were collected, and swaps the node of the
 * alternative text for its place in the scan text.
 */
function placeBlockers(
  blockers: ReturnType<typeof collectMarkdown>['blockers'],
  { regionOf }: ScanText,
): MarkdownBlocker[] {
  return blockers.map(({ alt, ...blocker }, index) => {
    // A blocker without alternative text, or whose text has no region, gets no scan offsets at all
    // instead of empty ones.
    const region = alt && regionOf.get(alt);
    return {
      id: `md-blocker-${index + 1}`,
      ...blocker,
      ...(region && { altScanStart: region.scanStart, altScanEnd: region.scanEnd }),
    };
  });
}
