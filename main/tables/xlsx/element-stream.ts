// Rewrites a part of any size as text: what isn't changed passes as it was written.
import { TextDecoder } from 'node:util';
import { TextStream } from '#main/base/text-stream.ts';
import { TABLE_STREAM_LIMITS, tableFormatError, tableLimit } from '../table-limits.ts';

/** The attributes of a start tag, whose values may hold a ">". */
const ATTRIBUTES = String.raw`(?:\s+[^\s=<>/]+\s*=\s*(?:"[^"]*"|'[^']*'))*\s*`;
/** "x:", or nothing. */
const ANY_PREFIX = String.raw`(?:[\w.-]+:)?`;

/** In characters: links, rules and merged ranges for a hundred thousand cells take a tenth of it. */
const MAX_REST = 128 * 1024 ** 2;

/** Beyond 64 K characters each text gets memory of its own, which takes longer than to write it. */
const PIECE_CHARACTERS = 32 * 1024;

export interface ElementRewrite {
  /** Such as "sheetData". */
  container: string;
  /** Such as "row". */
  element: string;
  containerAttributes?(attributes: string): string;
  rewrite(attributes: string, content: string, prefix: string): string;
  /** What is added at the container's end. */
  tail?(prefix: string): string;
  /** For all that stands before the container. */
  before?(xml: string): string;
  /** For all that follows the container. */
  after?(xml: string): string | Promise<string>;
}

/** Matches an element that never holds one of its own name: its prefix, its attributes, and any content. */
export function elementPattern(local: string): RegExp {
  return new RegExp(
    String.raw`<(${ANY_PREFIX})${local}(${ATTRIBUTES})(?:/>|>([\s\S]*?)</\1${local}\s*>)`,
    'g',
  );
}

export function attributePattern(name: string, flags = ''): RegExp {
  return new RegExp(String.raw`\s(?:${name})\s*=\s*["']([^"']*)["']`, flags);
}

export function writeElement(prefix: string, local: string, attributes: string, content: string): string {
  return content
    ? `<${prefix}${local}${attributes}>${content}</${prefix}${local}>`
    : `<${prefix}${local}${attributes}/>`;
}

/** Text in which a comment would be none. */
const [COMMENT, VERBATIM] = [
  { start: '<!--', end: '-->' },
  { start: '<![CDATA[', end: ']]>' },
];

/** Where a "<!" starts. Of its two characters only the second is rare. */
function declarationIn(bytes: Buffer): number {
  let mark = bytes.indexOf(0x21);
  while (mark >= 0 && bytes[mark - 1] !== 0x3c) mark = bytes.indexOf(0x21, mark + 1);
  return mark < 0 ? mark : mark - 1;
}

/** What somebody noted between the elements is in no cell. For all encodings that write a "<" as one byte. */
export async function* withoutComments(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let held: Buffer = Buffer.alloc(0);
  let open: typeof COMMENT | undefined;
  for await (const chunk of chunks) {
    // Without the copies: there is a comment in hardly any sheet, and each piece would be made three times.
    held =
      held.length > 0
        ? Buffer.concat([held, chunk])
        : Buffer.from(chunk.buffer, chunk.byteOffset, chunk.length);
    const kept: Buffer[] = [];
    const take = (length: number, isKept = true): void => {
      if (isKept) kept.push(held.subarray(0, length));
      held = held.subarray(length);
    };
    for (;;) {
      if (open) {
        const end = held.indexOf(open.end);
        take(end < 0 ? Math.max(0, held.length - 2) : end + 3, open !== COMMENT);
        if (end < 0) break;
        open = undefined;
      }
      const start = declarationIn(held);
      if (start < 0) {
        take(held.at(-1) === 0x3c ? held.length - 1 : held.length);
        break;
      }
      take(start);
      const head = held.toString('latin1', 0, VERBATIM.start.length);
      open = [COMMENT, VERBATIM].find((one) => head.startsWith(one.start));
      if (open) take(open.start.length, open !== COMMENT);
      else if ([COMMENT, VERBATIM].some((one) => one.start.startsWith(head))) break;
      else take(2);
    }
    yield kept.length === 1 ? kept[0] : Buffer.concat(kept);
  }
  if (open !== COMMENT) yield held;
}

export async function* rewriteElements(
  chunks: AsyncIterable<Uint8Array>,
  job: ElementRewrite,
): AsyncGenerator<string> {
  const containerStart = new RegExp(`<(${ANY_PREFIX})${job.container}(${ATTRIBUTES})(/?)>`);
  const containerEnd = new RegExp(String.raw`</${ANY_PREFIX}${job.container}\s*>`);
  const elements = elementPattern(job.element);
  const decoder = new TextStream(new TextDecoder('utf-8', { fatal: true }));
  let place: 'before' | 'inside' | 'after' = 'before';
  let prefix = '';
  let held = '';
  const take = (length: number): string => {
    const taken = held.slice(0, length);
    held = held.slice(length);
    return taken;
  };

  for await (const chunk of withoutComments(chunks)) {
    held += decoder.decode(chunk);
    let out = '';
    const start = place === 'before' && containerStart.exec(held);
    if (start) {
      const [tag, ownPrefix, attributes, isEmpty] = start;
      prefix = ownPrefix;
      const xml = take(start.index);
      out += `${job.before?.(xml) ?? xml}<${prefix}${job.container}${job.containerAttributes?.(attributes) ?? attributes}>`;
      held = (isEmpty ? `</${prefix}${job.container}>` : '') + held.slice(tag.length);
      place = 'inside';
    }
    if (place === 'inside') {
      const end = held.search(containerEnd);
      const open = end < 0 ? held : held.slice(0, end);
      let done = 0;
      for (const { 0: whole, 1: own, 2: attributes, 3: content = '', index } of open.matchAll(elements)) {
        out += open.slice(done, index) + job.rewrite(attributes, content, own);
        done = index + whole.length;
        if (out.length < PIECE_CHARACTERS) continue;
        yield out;
        out = '';
      }
      take(done);
      if (end >= 0) {
        out += take(end - done) + (job.tail?.(prefix) ?? '');
        place = 'after';
      }
    }
    if (place === 'after') {
      if (!job.after) out += take(held.length);
      else if (held.length > MAX_REST) tableLimit('工作表中数据区域以外的内容过大，请整理副本后导出');
    } else if (held.length > 2 * TABLE_STREAM_LIMITS.rowBytes) tableLimit('工作表单行 XML 超过输出上限');
    yield out;
  }
  if (place !== 'after') throw tableFormatError('工作表缺少数据区域');
  if (job.after) yield await job.after(held);
}
