// A document reduced to what must survive being saved in an old format and opened again.
import { isDeepStrictEqual } from 'node:util';
import { sha256 } from '#main/base/sha256.ts';
import { UNSEEN } from '#shared/unseen.ts';
import { openOfficeArchive } from '../reading/docx-package.ts';
import {
  attributeOf,
  decodeReferences,
  MAIN_PART,
  openDocxParts,
  openingTags,
  TAG_REST,
} from './docx-parts.ts';

export interface DocxRoundTripSnapshot {
  body: string;
  /** Sorted: a word processor numbers these parts as it likes. */
  headers: string[];
  footers: string[];
  footnotes: string;
  endnotes: string;
  comments: string;
  structures: { rows: number; cells: number; textboxes: number; images: number };
}

const PART_LABELS: Record<keyof DocxRoundTripSnapshot, string> = {
  body: '正文、表格或文本框',
  headers: '页眉',
  footers: '页脚',
  footnotes: '脚注',
  endnotes: '尾注',
  comments: '批注',
  structures: '表格、文本框或图片结构',
};

/** Fields whose result is another after every opening: page numbers, and the clock. */
const CHANGING_FIELD = /^\s*(?:PAGE|NUMPAGES|SECTIONPAGES|DATE|TIME)\b/i;
const BLANKS = new RegExp(`[\\s${UNSEEN}]`, 'g');
/** A tag that tells of text or fields, with the text that follows it. */
const TOKEN = new RegExp(`(<(/?)w:(fldSimple|fldChar|instrText|t|tab|br|cr)${TAG_REST})([^<]*)`, 'gi');

interface OpenField {
  kind: 'simple' | 'complex';
  instruction: string;
  isInResult: boolean;
  result: string;
}

/** The visible text of a part, without spacing, field instructions and the results that change by themselves. */
export function fieldAwareDocxText(xml: string): string {
  const fields: OpenField[] = [];
  let output = '';
  const emit = (text: string) => {
    const field = fields.at(-1);
    if (!field) output += text;
    else if (field.isInResult) field.result += text;
  };
  const close = (isCompleted: boolean) => {
    const { instruction, result } = fields.pop()!;
    if (!isCompleted || !CHANGING_FIELD.test(instruction)) emit(result);
  };

  for (const [, tag, closing, element, content] of xml.matchAll(TOKEN)) {
    const name = element.toLowerCase();
    const field = fields.at(-1);
    const isEmpty = tag.endsWith('/>');
    if (closing) {
      if (name === 'fldsimple' && field?.kind === 'simple') close(true);
    } else if (name === 'fldsimple') {
      const instruction = attributeOf(tag, 'w:instr') ?? '';
      if (!isEmpty) fields.push({ kind: 'simple', instruction, isInResult: true, result: '' });
    } else if (name === 'fldchar') {
      const type = attributeOf(tag, 'w:fldCharType')?.toLowerCase();
      if (type === 'begin') fields.push({ kind: 'complex', instruction: '', isInResult: false, result: '' });
      else if (type === 'separate' && field?.kind === 'complex') field.isInResult = true;
      else if (type === 'end' && field?.kind === 'complex') close(true);
    } else if (name === 'instrtext') {
      if (field && !field.isInResult && !isEmpty) field.instruction += decodeReferences(content);
    } else if (name === 't') {
      if (!isEmpty) emit(decodeReferences(content));
    } else emit(name === 'tab' ? '\t' : '\n');
  }
  while (fields.length > 0) close(false);
  return output.normalize('NFKC').replace(BLANKS, '');
}

export function docxRoundTripSnapshot(docx: Uint8Array): DocxRoundTripSnapshot {
  const parts = openDocxParts(docx);
  return snapshotOf(new Map(parts.stories.map((name) => [name, parts.text(name)])), fieldAwareDocxText);
}

/** Of the XML of the stories, by part name. */
export function snapshotOf(
  stories: ReadonlyMap<string, string>,
  textOf: (xml: string) => string,
): DocxRoundTripSnapshot {
  const textsOf = (prefix: string) =>
    [...stories]
      .filter(([name]) => name.toLowerCase().startsWith(prefix))
      .map(([, xml]) => textOf(xml))
      .filter(Boolean)
      .sort();
  const count = (name: string, attribute?: string) =>
    [...stories.values()]
      .flatMap((xml) => openingTags(xml, name))
      .filter((tag) => !attribute || attributeOf(tag, attribute) !== undefined).length;
  return {
    body: textsOf(MAIN_PART).join(''),
    headers: textsOf('word/header'),
    footers: textsOf('word/footer'),
    footnotes: textsOf('word/footnotes').join(''),
    endnotes: textsOf('word/endnotes').join(''),
    comments: textsOf('word/comments').join(''),
    structures: {
      // Not tables: LibreOffice makes one of two neighbours.
      rows: count('w:tr'),
      cells: count('w:tc'),
      textboxes: count('w:txbxContent'),
      images: count('a:blip', 'r:embed') + count('v:imagedata', 'r:id'),
    },
  };
}

/** The user's names of the parts that differ. */
export function differingParts(before: DocxRoundTripSnapshot, after: DocxRoundTripSnapshot): string[] {
  return (Object.keys(PART_LABELS) as (keyof DocxRoundTripSnapshot)[])
    .filter((part) => !isDeepStrictEqual(before[part], after[part]))
    .map((part) => PART_LABELS[part]);
}

/** For two conversions of one file, which can differ in the ids that they give and in the fields that change. */
export function holdSameDocument(one: Uint8Array, other: Uint8Array): boolean {
  return (
    differingParts(docxRoundTripSnapshot(one), docxRoundTripSnapshot(other)).length === 0 &&
    isDeepStrictEqual(picturesOf(one), picturesOf(other))
  );
}

function picturesOf(docx: Uint8Array): string[] {
  const { entries, read } = openOfficeArchive(docx);
  return [...entries.values()]
    .filter(({ name }) => name.startsWith('word/media/'))
    .map((entry) => sha256(read(entry)))
    .sort();
}
