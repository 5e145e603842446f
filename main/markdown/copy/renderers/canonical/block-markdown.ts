// The Markdown of a block that is no table.

import {
  barPartsOf,
  fieldMarkdown,
  gfmTable,
  tableCellText,
} from '#main/markdown/copy/layout/block-texts.ts';
import type { LayoutItem } from '#main/markdown/copy/layout/layout-items.ts';
import type { LayoutRow } from '#main/markdown/copy/layout/layout-rows.ts';
import {
  joinParagraphText,
  type SensitiveBoundaryIndex,
} from '#main/markdown/copy/layout/sensitive-boundary.ts';
import { numberedItemOf, withLabel, withoutBullet } from '#main/markdown/copy/layout/text-tests.ts';
import type {
  StructureBlockKind,
  StructureLayoutBlock,
} from '#main/markdown/copy/records/structure-layout.ts';
import { codeBlock, escapeBlockText, escapeInlineText } from '#main/markdown/markdown-escapes.ts';

/**
 * For a table, the text is already finished Markdown, as blockText makes it; for the other kinds
 * it is still unescaped and gets its escapes from the writer of its kind.
 */
export type BlockWithText = StructureLayoutBlock & { text: string };

/** Told of every list item whose number is written in the way of Markdown: "1、" as "1.". */
export type OnListMarker = (unitId: string) => void;

const DEFAULT_HEADING_LEVEL = 2;

/**
 * The Record type asks for a writer for each kind, so a new kind won't compile until it has one
 * here.
 */
const WRITERS: Readonly<
  Record<StructureBlockKind, (block: BlockWithText, onListMarker: OnListMarker) => string>
> = {
  // Escaping here would break the bars that divide the cells.
  table: ({ text }) => text,
  title: ({ text }) => `**${escapeInlineText(onOneLine(text))}**`,
  heading: ({ text, headingLevel = DEFAULT_HEADING_LEVEL }) =>
    `${'#'.repeat(headingLevel)} ${escapeInlineText(onOneLine(text))}`,
  // A text that fieldMarkdown can't divide into label and value is written as a plain paragraph.
  field: ({ text }) => fieldMarkdown(text) ?? escapeBlockText(text),
  list: listItemMarkdown,
  paragraph: ({ text }) => escapeBlockText(text),
};

export function renderBlockMarkdown(block: BlockWithText, onListMarker: OnListMarker): string {
  return WRITERS[block.kind](block, onListMarker).trim();
}

/** A heading ends with its line. */
const onOneLine = (text: string) => text.replace(/\s*\n\s*/g, ' ');

/**
 * "1、甲方" becomes "1. 甲方", and the block's first unit is reported because its mark now differs from
 * the source. A bullet becomes "- " without a report.
 */
function listItemMarkdown({ text, unitIds }: BlockWithText, onListMarker: OnListMarker): string {
  const numbered = numberedItemOf(text);
  if (!numbered) return `- ${escapeBlockText(withoutBullet(text))}`;
  onListMarker(unitIds[0]);
  return `${numbered.number}. ${escapeBlockText(numbered.rest)}`;
}

/**
 * Kinds other than a table need at least one row, since the reduce has no starting value and would
 * throw on an empty list.
 */
export function blockText(
  { kind }: Pick<StructureLayoutBlock, 'kind'>,
  rows: readonly LayoutRow[],
  index: SensitiveBoundaryIndex,
): string {
  const texts = rows.map(({ text }) => text);
  // A row without bars becomes a row of one cell.
  if (kind === 'table') return gfmTable(texts.map((text) => (barPartsOf(text) ?? [text]).map(tableCellText)));
  return texts.reduce((joined, text) => joinParagraphText(joined, text, index));
}

/** For a text that its structure would harm: exactly what the document says, line by line. */
export function literalBlockMarkdown(items: readonly LayoutItem[], label?: string): string {
  // Sorts a copy by reading order, not by place on the page, and leaves the caller's list as it
  // was.
  const texts = [...items].sort((a, b) => a.order - b.order).map(({ text }) => text);
  return codeBlock(withLabel(label, texts.join('\n'))).trimEnd();
}
