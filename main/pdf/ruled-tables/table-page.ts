// Whether the text of a page looks enough like a table for its drawing operators to be worth reading.
import { centreYOf, isValidRect, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { median } from '#shared/numbers.ts';

export const TABLE_HEADER_KEYWORD_PATTERN =
  /序号|合同金额|合同名称|联系电话|统一社会信用代码|注册资本|股东名称|股东姓名|认缴出资额|持股比例|出资方式|付款金额|报价清单|项目经验|资产总额|营业收入|资产净额|主要财务数据|资产负债表|利润表|现金流量表/;

const MIN_BLOCKS = 8;
const MIN_PLACED_BLOCKS = 6;
const MIN_COLUMNS = 3;

interface Row {
  blocks: Rect[];
  centre: number;
  height: number;
}

export function looksLikeVectorTablePage(text: string, blockCount: number, blocks: readonly Rect[]): boolean {
  if (blockCount < MIN_BLOCKS) return false;
  if (TABLE_HEADER_KEYWORD_PATTERN.test(text)) return true;
  const placed = blocks.filter(isValidRect);
  if (placed.length < MIN_PLACED_BLOCKS) return false;
  const rows = groupRows(placed).filter(hasColumns);
  return rows.some((row, index) => index > 0 && areAligned(rows[index - 1], row));
}

function groupRows(blocks: Rect[]): Row[] {
  const sorted = blocks.toSorted((a, b) => {
    const distance = centreYOf(a) - centreYOf(b);
    return Math.abs(distance) <= 2 ? a.x - b.x : distance;
  });
  const rows: Row[] = [];
  for (const block of sorted) {
    const centre = centreYOf(block);
    const row = rows.find(
      (other) => Math.abs(other.centre - centre) <= Math.max(3, 0.65 * Math.min(other.height, block.height)),
    );
    if (row) {
      row.blocks.push(block);
      row.centre = median(row.blocks.map(centreYOf));
      row.height = median(row.blocks.map(({ height }) => height));
    } else rows.push({ blocks: [block], centre, height: block.height });
  }
  return rows;
}

function hasColumns({ blocks, height }: Row): boolean {
  const sorted = blocks.toSorted((a, b) => a.x - b.x);
  const gaps = sorted
    .slice(1)
    .filter((block, index) => block.x - rightOf(sorted[index]) > Math.max(3, 0.25 * height));
  return gaps.length >= MIN_COLUMNS - 1 && Math.max(...sorted.map(rightOf)) - sorted[0].x >= 6 * height;
}

function areAligned(upper: Row, lower: Row): boolean {
  const height = median([upper.height, lower.height]);
  if (lower.centre - upper.centre > Math.max(36, 8 * height)) return false;
  const tolerance = Math.max(10, 2.5 * height);
  const aligned = upper.blocks.filter(({ x }) =>
    lower.blocks.some((other) => Math.abs(other.x - x) <= tolerance),
  );
  return aligned.length >= MIN_COLUMNS;
}
