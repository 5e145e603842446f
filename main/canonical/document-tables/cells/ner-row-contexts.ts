// The name model reads a bare cell poorly. A row is therefore written as a sentence of labels and values, and each
// value remembers where it stands in it.

import type { Field } from '#main/entities/fields/field-vocabulary.ts';
import { toSimplified } from '#shared/entities/traditional-script.ts';
import type { GridCell, TableGrid } from '../table-grid.ts';
import { type LabelReader, TYPE_OF_FIELD, toLabelKey } from '../table-labels.ts';
import { type TableCell, tableCellKey } from '../word/docx-tables.ts';
import { type CellField, cellFields } from './cell-fields.ts';
import { isDottedPersonName, isShortPersonName } from './cell-values.ts';
import { isDefinitionMarker, isUnusableAlias, splitAliasList } from './glossary-terms.ts';

/** The model's window is little longer. */
const LONGEST_CONTEXT = 420;
const NO_LABEL = '内容';
const SHORT_NAME_LABEL = '机构简称';
const FULL_NAME_LABEL = '机构全称';

interface RowSpan {
  tableId: number;
  rowIndex: number;
  colIndex: number;
  cellText: string;
  label?: string;
  rowHeaderText?: string;
  colHeaderText?: string;
  /** Where the cell text stands in the context. */
  contextStart: number;
  contextEnd: number;
}

export interface RowContext {
  contextId: string;
  tableId: number;
  rowIndex: number;
  /** 表格第1项，第2行：姓名：张三；电话：13800138000； */
  text: string;
  spans: RowSpan[];
}

const isNameless = (field: Field): boolean => field === '无' || field === '产品名称';

/** The contexts that are worth the model's time. */
export function readRowContexts(
  grids: readonly TableGrid[],
  labels: LabelReader,
  confirmedSemanticCellKeys: ReadonlySet<string>,
): RowContext[] {
  const contexts: RowContext[] = [];
  for (const grid of grids) {
    for (const context of buildTableContexts(grid, labels)) {
      const open = context.spans.filter((span) => !confirmedSemanticCellKeys.has(tableCellKey(span)));
      if (open.some((span) => isWorthReading(span, labels)) || isListOfNames(open)) contexts.push(context);
    }
  }
  return contexts;
}

/** Row by row, so that the contexts of a long table which nobody wants never pile up. */
function* buildTableContexts(grid: TableGrid, labels: LabelReader): Generator<RowContext> {
  const columnLabels = new Map<number, string>();
  const fields = cellFields(grid);
  // 楼层 is a label where a value stands behind it, and not one more name behind 联系人.
  const shown = new Set(
    [...fields.values()].flatMap(({ field, label }) => (isNameless(field) ? label.cell : [])),
  );
  for (const rowIndex of grid.rowIndexes) {
    const row = grid.rows.get(rowIndex)!;
    const cells = row.filter(({ cell }) => !cell.isMergedContinuation);
    const labelCells = cells.filter(({ cell }) => shown.has(cell) || labels.isLabel(cell.text));
    const isHeader = labelCells.length >= 2 && labelCells.length === cells.length;
    if (!isHeader && !definesNothing(row)) {
      yield* joinSpans(grid.tableId, rowIndex, labelledSpans(cells, labelCells, columnLabels, fields));
    }
    for (const { cell, text } of labelCells) columnLabels.set(cell.colIndex, text);
  }
}

/** Whether a glossary row defines only words such as 本公司. */
function definesNothing(row: readonly GridCell[]): boolean {
  const marker = row.findIndex(({ compact }) => isDefinitionMarker(compact));
  if (marker <= 0) return false;
  const aliases = splitAliasList(row[marker - 1].text);
  return aliases.length > 0 && aliases.every(isUnusableAlias);
}

/** The spans of a row; their places in the context are still open. */
function labelledSpans(
  cells: readonly GridCell[],
  labelCells: readonly GridCell[],
  columnLabels: ReadonlyMap<number, string>,
  fields: ReadonlyMap<TableCell, CellField>,
): RowSpan[] {
  const marker = cells.findIndex(({ compact }) => isDefinitionMarker(compact));
  return cells.flatMap((value, position) => {
    if (position === marker || labelCells.includes(value)) return [];
    const { tableId, rowIndex, colIndex } = value.cell;
    const rowHeaderText = labelCells.findLast(({ cell }) => cell.colIndex < colIndex)?.text;
    const colHeaderText = columnLabels.get(colIndex);
    const definitionLabel = marker > 0 && (position < marker ? SHORT_NAME_LABEL : FULL_NAME_LABEL);
    const own = fields.get(value.cell);
    const ownLabel = own && isNameless(own.field) ? own.label.text : undefined;
    const label = definitionLabel || ownLabel || rowHeaderText || colHeaderText;
    const cellText = value.text.replace(/\s+/g, ' ');
    const span: RowSpan = { tableId, rowIndex, colIndex, cellText, contextStart: 0, contextEnd: 0 };
    if (label) span.label = label;
    if (rowHeaderText) span.rowHeaderText = rowHeaderText;
    if (colHeaderText) span.colHeaderText = colHeaderText;
    return span;
  });
}

function joinSpans(tableId: number, rowIndex: number, spans: readonly RowSpan[]): RowContext[] {
  const contexts: RowContext[] = [];
  const prefix = `表格第${tableId + 1}项，第${rowIndex + 1}行：`;
  let pieces: string[] = [];
  let length = 0;
  let context: RowContext | undefined;
  for (const span of spans) {
    const { label = NO_LABEL, cellText } = span;
    const added = label.length + cellText.length + 2;
    if (!context || length + added > LONGEST_CONTEXT) {
      if (context) context.text = pieces.join('');
      const contextId = `table-${tableId}-row-${rowIndex}-part-${contexts.length}`;
      context = { contextId, tableId, rowIndex, text: '', spans: [] };
      contexts.push(context);
      pieces = [prefix];
      length = prefix.length;
    }
    span.contextStart = length + label.length + 1;
    span.contextEnd = span.contextStart + cellText.length;
    context.spans.push(span);
    pieces.push(label, '：', cellText, '；');
    length += added;
  }
  if (context) context.text = pieces.join('');
  return contexts;
}

// ---- what is worth reading ----

const MEASURE_WORD = /^(?:[套台项个件批组家人户名次月年日元股]|万元|亿元|万股)$/;
const ORG_ENDING = /(?:公司|集团|证券|银行|交易所|委员会|事务所|研究院|基金|中心|协会)$/;
const PLACE_WORD = /[省市区县路街道号栋室]|单元/;
const PLACE_WORD_OF_ADDRESS = /[省市区县镇乡村路街道号栋幢室]|单元/;

/** Whether the model could find a name, an organisation or an address in a value. */
function isWorthReading({ cellText, label }: RowSpan, labels: LabelReader): boolean {
  const value = toSimplified(toLabelKey(cellText));
  if (!value) return false;
  switch (label && TYPE_OF_FIELD[labels.fieldOf(label) ?? '无']) {
    case 'name_cn':
      return isShortPersonName(value) || isDottedPersonName(value);
    case 'org_name':
      return value.length >= 2 && /[\u4e00-\u9fa5A-Za-z]/.test(value) && !MEASURE_WORD.test(value);
    case 'address':
      return value.length >= 5 && PLACE_WORD_OF_ADDRESS.test(value);
    default:
      return ORG_ENDING.test(value) || (value.length >= 6 && PLACE_WORD.test(value));
  }
}

function isListOfNames(spans: readonly RowSpan[]): boolean {
  return spans.length >= 2 && spans.length <= 6 && spans.every(({ cellText }) => isShortPersonName(cellText));
}

// ---- addresses broken over two rows ----

const BREAKS_BEHIND = /[省市区县路街道号乡镇村门]$/;
const STARTS_ANEW = /^(?:北京市|上海市|天津市|重庆市|[^省]{2,8}省|[^市]{2,8}市)/;
const GOES_ON = /^\(|[路街道号幢栋层室]|大厦|广场|中心/;
const LONGEST_ADDRESS = 100;
const ADDRESS_LEAD = '地址：';

export interface AddressContext {
  contextId: string;
  text: string;
  parts: { cell: TableCell; text: string; contextStart: number; contextEnd: number }[];
}

/** Neighbours in a column under an address label of which the lower one may continue the upper one. */
export function readAddressContexts(grids: readonly TableGrid[], labels: LabelReader): AddressContext[] {
  return grids.flatMap(({ columns }) =>
    [...columns.values()].flatMap((column) => {
      const own = column.filter(({ cell }) => !cell.isMergedContinuation);
      const label = own.findIndex(({ cell }) => labels.fieldOf(cell.text) === '联系地址');
      const below = label < 0 ? [] : own.slice(label + 1).filter(({ text }) => toLabelKey(text) !== '');
      return below.slice(1).flatMap((lower, index) => {
        const upper = below[index];
        return continuesAddress(upper, lower) ? [joinAddress(upper, lower)] : [];
      });
    }),
  );
}

function continuesAddress(upper: GridCell, lower: GridCell): boolean {
  return (
    upper.cell.rowIndex + 1 === lower.cell.rowIndex &&
    BREAKS_BEHIND.test(toSimplified(upper.text)) &&
    !STARTS_ANEW.test(lower.text) &&
    GOES_ON.test(toSimplified(lower.text)) &&
    upper.text.length + lower.text.length <= LONGEST_ADDRESS
  );
}

function joinAddress(upper: GridCell, lower: GridCell): AddressContext {
  const middle = ADDRESS_LEAD.length + upper.text.length;
  return {
    contextId: `table-${upper.cell.tableId}-address-continuation-${upper.cell.rowIndex}`,
    text: ADDRESS_LEAD + upper.text + lower.text,
    parts: [
      { cell: upper.cell, text: upper.text, contextStart: ADDRESS_LEAD.length, contextEnd: middle },
      { cell: lower.cell, text: lower.text, contextStart: middle, contextEnd: middle + lower.text.length },
    ],
  };
}
