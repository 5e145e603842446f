import { localName, readXml } from '#main/base/xml/xml-reader.ts';
import { clamp } from '#shared/numbers.ts';
import { DocxPackage } from './docx-package.ts';
import { foldedText } from './folded-text.ts';
import { type PartRole, readPartRoles } from './part-roles.ts';
import { joinParagraphs, readStory, type StoryNote, type StoryParagraph } from './story.ts';

export type DocxNoteKind = 'footnote' | 'endnote';

const LABELS: Record<DocxNoteKind, string> = { footnote: '脚注', endnote: '尾注' };
const SEPARATOR_TYPES: ReadonlySet<string> = new Set(['separator', 'continuationseparator']);

export interface DocxNoteLocation {
  region: 'footnote' | 'endnote' | 'header_footer' | 'image_ocr' | 'body';
  noteId?: number;
  /** How often the same text stands in the note before this place. */
  noteOccurrenceIndex?: number;
}

/** One line per note: [脚注 2] 见合同第三条 */
export function readDocxNotes(bytes: Uint8Array, kind: DocxNoteKind): string {
  const lines: string[] = [];
  for (const [{ id, type }, text] of readItems(bytes, `${kind}s`)) {
    if (SEPARATOR_TYPES.has(type ?? '') || (id ?? 0) < 0) continue;
    lines.push(`[${LABELS[kind]}${id === undefined ? '' : ` ${id}`}] ${text}`);
  }
  return lines.join('\n');
}

/** One line per comment. An export can keep the comments, so the names in them have to be found as well. */
export function readDocxComments(bytes: Uint8Array): string {
  return readItems(bytes, 'comments')
    .map(([, text]) => `[批注] ${text}`)
    .join('\n');
}

/** Takes the place of a reviewer's name. */
export const ANONYMOUS_REVIEWER = '匿名用户';

export interface DocxCommentFacts {
  count: number;
  /** Who is named as the author of one. */
  authors: string[];
}

export function readCommentFacts(bytes: Uint8Array): DocxCommentFacts {
  const authors = new Set<string>();
  let count = 0;
  const docx = new DocxPackage(bytes);
  for (const [name, role] of readPartRoles(docx)) {
    if (role !== 'comments') continue;
    readXml(
      docx.readXml(name) ?? '',
      {
        open(tag, attributes) {
          if (localName(tag) !== 'comment') return;
          count += 1;
          const author = attributes['w:author']?.trim();
          if (author && author !== ANONYMOUS_REVIEWER) authors.add(author);
        },
      },
      { lenient: true },
    );
  }
  return { count, authors: [...authors] };
}

/** The notes or comments of a part that hold text. */
function readItems(bytes: Uint8Array, role: PartRole): [StoryNote, string][] {
  const items = new Map<StoryNote, StoryParagraph[]>();
  for (const paragraph of readParts(bytes, role).flat()) {
    if (!paragraph.note) continue;
    const paragraphs = items.get(paragraph.note);
    if (paragraphs) paragraphs.push(paragraph);
    else items.set(paragraph.note, [paragraph]);
  }
  return [...items]
    .map(([note, paragraphs]): [StoryNote, string] => [note, joinParagraphs(paragraphs)])
    .filter(([, text]) => text !== '');
}

/** One line per header or footer: [页眉] 甲公司内部文件 */
export function readDocxHeaderFooterText(bytes: Uint8Array): string {
  const linesOf = (role: PartRole, label: string) =>
    readParts(bytes, role)
      .map(joinParagraphs)
      .filter((text) => text !== '')
      .map((text) => `[${label}] ${text}`);
  return [...linesOf('footer', '页脚'), ...linesOf('header', '页眉')].join('\n');
}

/** A damaged side part must not keep the body from being read. */
function openPackage(bytes: Uint8Array): DocxPackage | undefined {
  try {
    return new DocxPackage(bytes);
  } catch {
    return undefined;
  }
}

function readParts(bytes: Uint8Array, wanted: PartRole): StoryParagraph[][] {
  const docx = openPackage(bytes);
  if (!docx) return [];
  return [...readPartRoles(docx)]
    .filter(([, role]) => role === wanted)
    .map(([name]) => readStory(docx.readXml(name) ?? ''));
}

// The lines above, read back

const NOTE_PREFIXES: readonly (readonly [RegExp, DocxNoteKind])[] = [
  [/^\[脚注\s*(-?\d{1,10})?\]\s*/, 'footnote'],
  [/^\[尾注\s*(-?\d{1,10})?\]\s*/, 'endnote'],
];
const LONGEST_PREFIX = 40;

/** Where the place of a text lies, told by the beginning of its line. */
export function docxNoteLocation(text: string, offset: number, original?: string): DocxNoteLocation {
  const end = clamp(offset, 0, text.length);
  const lineStart = end === 0 ? 0 : text.lastIndexOf('\n', end - 1) + 1;
  const beginning = text.slice(lineStart, Math.min(end, lineStart + LONGEST_PREFIX));
  for (const [prefix, region] of NOTE_PREFIXES) {
    const found = prefix.exec(beginning);
    if (!found) continue;
    const before = text.slice(lineStart + found[0].length, end);
    return {
      region,
      ...(found[1] && { noteId: Number(found[1]) }),
      ...(original && { noteOccurrenceIndex: countNoteOccurrences(before, original) }),
    };
  }
  if (/^\[(?:页眉|页脚)\]/.test(beginning)) return { region: 'header_footer' };
  return { region: beginning.startsWith('[图片OCR]') ? 'image_ocr' : 'body' };
}

/** The masking script counts the same way to find the occurrence that is meant. */
function countNoteOccurrences(text: string, needle: string): number {
  const wanted = foldedText(needle);
  if (!wanted) return 0;
  return foldedText(text).split(wanted).length - 1;
}
