// The blocks of a structure layout with the texts of the document that is written.
import { barPartsOf } from '#main/markdown/copy/layout/block-texts.ts';
import type { LayoutItem } from '#main/markdown/copy/layout/layout-items.ts';
import { groupLayoutRows, type LayoutRow } from '#main/markdown/copy/layout/layout-rows.ts';
import {
  joinParagraphText,
  type SensitiveBoundaryIndex,
} from '#main/markdown/copy/layout/sensitive-boundary.ts';
import { withLabel } from '#main/markdown/copy/layout/text-tests.ts';
import type { StructureLayoutBlock } from '#main/markdown/copy/records/structure-layout.ts';
import { blockText, literalBlockMarkdown, type OnListMarker, renderBlockMarkdown } from './block-markdown.ts';
import { renderTableBlock } from './table-markdown.ts';

export interface ReadBlock {
  block: StructureLayoutBlock;
  kind: StructureLayoutBlock['kind'];
  text: string;
  rows: readonly LayoutRow[];
  isLiteral: boolean;
  markdown: string;
}

export interface BlockSource {
  itemsByUnitId: ReadonlyMap<string, LayoutItem>;
  index: SensitiveBoundaryIndex;
  literalBlockIds: ReadonlySet<string>;
  onListMarker: OnListMarker;
}

/** Nothing for a block whose texts are gone: a mask may leave nothing of them. */
export function readBlock(block: StructureLayoutBlock, source: BlockSource): ReadBlock | undefined {
  const { itemsByUnitId, index, literalBlockIds, onListMarker } = source;
  const items = block.unitIds.flatMap((id) => itemsByUnitId.get(id) ?? []);
  if (items.length === 0) return undefined;
  const rows = groupLayoutRows(items, index);
  const { kind, table, blockId, isReviewedLine = false } = block;
  const text = table
    ? renderTableBlock({ table }, itemsByUnitId, index)
    : isReviewedLine
      ? items.reduce((line, item) => joinParagraphText(line, item.text, index), '')
      : withLabel(block.label, blockText(block, rows, index));
  const isLiteral = literalBlockIds.has(blockId) || lostItsBars(block, rows);
  const markdown = isLiteral
    ? literalBlockMarkdown(items, block.label)
    : renderBlockMarkdown({ ...block, text }, onListMarker);
  return markdown ? { block, kind, text, rows, isLiteral: isLiteral || isReviewedLine, markdown } : undefined;
}

/** A mask may take a bar with it, and then the cells would stand in the wrong columns. */
function lostItsBars({ virtualColumnCount }: StructureLayoutBlock, rows: readonly LayoutRow[]): boolean {
  if (virtualColumnCount === undefined) return false;
  return rows.some(({ text }) => barPartsOf(text)?.length !== virtualColumnCount);
}
