// What the text around a rebuilt table, the table before it and its own headers say about its cells.

import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { words } from '#main/entities/word-matching.ts';
import { countBefore } from '#shared/count-before.ts';
import { bottomOf, byTopThenLeft } from '#shared/geometry/box-math.ts';
import { groupBy } from '#shared/group-by.ts';
import { withoutSpace } from '#shared/without-space.ts';
import type { LayoutToken } from '../layout/layout-tokens.ts';
import { nearestLeft, type TableGrid, tableGrids } from '../table-grid.ts';
import type { TableCell } from '../word/docx-tables.ts';
import { headingsAbove, type TablePart } from './continued-tables.ts';
import type { VisualTableCell, VisualTableRegion } from './visual-table-records.ts';

const UNIT_CAPTION = /(?:单位|币种) *[:：]/; // 单位：元
const CAPTION =
  /表|明细|分布|财务数据|财务指标|财务状况|经营成果|资产|负债|利润|现金流量|收入|成本|金额|余额|信用风险|公允价值|减值/;
/** Captions that tell what kind of figures follow. */
const TELLING_CAPTION =
  /财务报表|财务附注|资产负债表|利润表|现金流量表|所有者权益变动表|合并报表|财务报表附注|财务指标|财务数据|金额|余额/;

const NEARBY_DISTANCE = 150;
const NEARBY_TEXTS = 3;

const normalizedTextOf = ({ text }: { text: string }): string => normalizeForMatch(text).trim();

/** What a page leaves to the next one. */
export interface PageBefore {
  pageNumber: number;
  caption?: LayoutToken;
  /** Its tables from top to bottom. */
  tables: readonly TablePart[];
}

/** The cells of a page, each with what stands before its table and the header that it has from an earlier page. */
export function annotateVisualTableContext(
  pageNumber: number,
  regions: readonly VisualTableRegion[],
  tokens: readonly LayoutToken[],
  before?: PageBefore,
): { cells: VisualTableCell[]; left: PageBefore } {
  const above = before?.pageNumber === pageNumber - 1 ? before : undefined;
  const tables = regions
    .toSorted((a, b) => a.bbox.y - b.bbox.y)
    .map((region): TablePart => ({ region, headings: headingsAbove(region, above?.tables ?? []) }));
  // 收费金额（单位：万元） in a cell speaks for its own table alone.
  const inCells = new Set(regions.flatMap(({ cells }) => cells.flatMap(({ tokenIds }) => tokenIds)));
  const page = tokens.filter(({ id }) => !inCells.has(id)).sort(byTopThenLeft);
  const captions = page.filter(isTellingCaption);
  const headingsOf = new Map(tables.map(({ region, headings }) => [region, headings]));
  const cells = regions.flatMap((region) => {
    const { bbox } = region;
    const headings = headingsOf.get(region)!;
    const caption = captions.findLast((token) => token.bbox.y < bbox.y) ?? above?.caption;
    const labels = labelsOf(headings);
    const context = [
      caption ? normalizedTextOf(caption) : '',
      textsAbove(page, bbox.y).join(' '),
      [...labels.values()].join('/'),
    ]
      .filter(Boolean)
      .join(' ');
    return region.cells.map((cell): VisualTableCell => {
      const label = labels.get(cell.colIndex);
      return {
        ...cell,
        ...(context && { tableContextBefore: context }),
        ...(label && { inheritedColumnLabel: label }),
        ...(headings.length > 0 && { headingsAbove: headings }),
      };
    });
  });
  return { cells, left: { pageNumber, caption: captions.at(-1), tables } };
}

/** The texts above each column. */
function labelsOf(headings: readonly VisualTableCell[]): ReadonlyMap<number, string> {
  const columns = groupBy(headings, ({ colIndex }) => colIndex);
  return new Map([...columns].map(([colIndex, cells]) => [colIndex, cells.map(normalizedTextOf).join('/')]));
}

function isTellingCaption(token: LayoutToken): boolean {
  const text = normalizedTextOf(token);
  return UNIT_CAPTION.test(text) || (CAPTION.test(text) && TELLING_CAPTION.test(text));
}

/** The last texts before a table, from those of its page in reading order. */
function textsAbove(page: readonly LayoutToken[], top: number): string[] {
  const texts: string[] = [];
  let index = countBefore(page, top, ({ bbox }) => bbox.y);
  while (index-- > 0 && texts.length < NEARBY_TEXTS) {
    const distance = top - bottomOf(page[index].bbox);
    const text = normalizedTextOf(page[index]);
    if (text && distance >= 0 && distance <= NEARBY_DISTANCE) texts.unshift(text);
  }
  return texts;
}

/** A table together with what is asked of it for every one of its cells. */
export interface LabelledTable {
  grid: TableGrid;
  /** The texts of all cells, without white space. */
  text: string;
  /** The text above each column in the headings on an earlier page, and in the first two rows. */
  headers: readonly { rowIndex: number; texts: ReadonlyMap<number, string> }[];
}

export function labelledTables(cells: readonly TableCell[]): LabelledTable[] {
  return tableGrids(cells).map((grid) => ({
    grid,
    text: grid.cells.map(({ compact }) => compact).join(''),
    headers: [...grid.rowIndexes.filter((index) => index < 0), 0, 1].map((rowIndex) => {
      const texts = new Map<number, string>();
      for (const { cell, compact } of grid.rows.get(rowIndex) ?? []) {
        for (let column = cell.colIndex; column < cell.colIndex + cell.colSpan; column++)
          texts.set(column, compact);
      }
      return { rowIndex, texts };
    }),
  }));
}

/** The labels above a cell, from the outermost on, joined with "/". */
export function headerPathOf({ headers }: LabelledTable, cell: TableCell): string {
  const above = headers.filter(({ rowIndex }) => rowIndex < cell.rowIndex);
  return above.flatMap(({ texts }) => texts.get(cell.colIndex) || []).join('/');
}

export function nearestRowLabel({ grid }: LabelledTable, cell: TableCell): string | undefined {
  return nearestLeft(grid, cell, () => true)?.compact;
}

const ENTERPRISE_TYPE_LABELS: ReadonlySet<string> = new Set(words('企业类型 公司类型 组织形式 企业性质'));
// 有限责任公司(自然人投资或控股)
const ENTERPRISE_TYPE =
  /^(?:有限合伙企业|合伙企业|有限责任公司|股份有限公司|个人独资企业|国有企业)(?:\(.*\))?$/;

/** Whether the cell says what kind of company it is about, in words that could also end a company's name. */
export function isEnterpriseTypeCell(table: LabelledTable, cell: TableCell): boolean {
  return (
    ENTERPRISE_TYPE_LABELS.has(nearestRowLabel(table, cell) ?? '') &&
    ENTERPRISE_TYPE.test(withoutSpace(normalizeForMatch(cell.text)))
  );
}

export type RegistrationColumnKind = 'patent' | 'land_cert' | 'other';

const PATENT_HEADER = /专利号|专利申请号|申请号/;
const PATENT_TABLE = /专利|发明|实用新型/;
const LAND_HEADER =
  /土地证|土地权属|使用权证|宗地编号|地块编号|不动产单元|不动产权证|房产证|房屋所有权证|房屋产权证|房地产权证|规划许可|施工许可|用地批准|建设用地批准/;
const RIGHTS_TABLE = /商标|著作权|软件名称|登记号/;

export function holdsInOrder(text: string, first: RegExp, later: RegExp): boolean {
  const found = first.exec(text);
  return found !== null && later.test(text.slice(found.index + found[0].length));
}

function isRightsHeader(header: string): boolean {
  return (
    holdsInOrder(header, /商标/, /注册|号/) ||
    holdsInOrder(header, /注册/, /商标|号/) ||
    header.includes('登记号')
  );
}

/** What the numbers of the cell's column register, if they do: such numbers look like accounts and amounts. */
export function registrationColumnKind(
  table: LabelledTable,
  cell: TableCell,
): RegistrationColumnKind | undefined {
  const header = headerPathOf(table, cell);
  if (PATENT_HEADER.test(header) && PATENT_TABLE.test(table.text)) return 'patent';
  if (LAND_HEADER.test(header)) return 'land_cert';
  return isRightsHeader(header) && RIGHTS_TABLE.test(table.text) ? 'other' : undefined;
}
