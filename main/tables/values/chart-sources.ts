/*
 * Finds the charts of a workbook that are simple enough to be redrawn from cell values. The search
 * goes from each sheet through its relationships to the drawings and on to the chart parts, then
 * turns the references written in each series into sheet ids and cell addresses. A chart whose
 * kind, values or categories don't fit is left out whole, while an unresolved series name only
 * costs the title. No cell is read here; the caller looks the values up later.
 */
import { localName } from '#main/base/xml/xml-reader.ts';
import type { XmlElement } from '#main/base/xml/xml-tree.ts';
import { excelAddress, rangeArea } from '#shared/tables/cell-address.ts';
import type { TableSheet } from '#shared/tables/workbook.ts';
import { rangeOrNothing } from '../formulas/formula-references.ts';
import { QUOTED_SHEET, unquote } from '../formulas/formula-text.ts';
import { TABLE_STREAM_LIMITS, tableLimit } from '../table-limits.ts';
import { isStreamed, type TableSource } from '../table-source.ts';
import {
  child,
  children,
  ofKind,
  ownText,
  readPackageXml,
  readPartRelationships,
} from '../xlsx/package-parts.ts';

const KINDS = ['bar', 'line', 'pie'] as const;
const MAX_SERIES = 32;
/**
 * Holds for each reference by itself: values, categories or name.
 */
const MAX_POINTS = 5000;
/** 'My sheet'!$A$2:$A$9 */
const REFERENCE = new RegExp(String.raw`^(${QUOTED_SHEET}|[^'![\]]+)!([$A-Za-z\d]+(?::[$A-Za-z\d]+)?)$`);

/** One row or one column of cells. */
export interface ChartCells {
  sheetId: string;
  refs: string[];
}

export interface ValueChartSpec {
  /** The sheet that shows it. */
  sheetId: string;
  kind: (typeof KINDS)[number];
  series: { values: ChartCells; categories: ChartCells; name?: ChartCells }[];
}

/** The charts that can be drawn anew from cells alone, in sheet order. */
export async function collectValueCharts(source: TableSource): Promise<ValueChartSpec[]> {
  const charts: ValueChartSpec[] = [];
  for (const sheet of source.book.sheets) {
    for (const drawing of ofKind(await readPartRelationships(source, sheet.path), 'drawing')) {
      for (const { target } of ofKind(await readPartRelationships(source, drawing.target), 'chart')) {
        const part = await readPackageXml(source, target).catch((error) => {
          // In memory nothing but the chart itself can be at fault, and the cells don't need it.
          if (isStreamed(source)) throw error;
        });
        const chart = part && chartOf(part.root, sheet.id, source.book.sheets);
        if (chart) charts.push(chart);
      }
    }
  }
  const limit = TABLE_STREAM_LIMITS.charts;
  // Applies to streamed sources only, and after all charts have been collected.
  if (isStreamed(source) && charts.length > limit) tableLimit(`可重建图表超过 ${limit} 个，请分表导出`);
  return charts;
}

function chartOf(
  chartSpace: XmlElement,
  sheetId: string,
  sheets: readonly TableSheet[],
): ValueChartSpec | undefined {
  // Kinds that can't be redrawn are counted too, so a chart that combines bars with an area has
  // two plots and is refused.
  const plots = children(child(chartSpace, 'chart', 'plotArea')).filter(({ name }) => name.endsWith('Chart'));
  // The test for a single plot comes first, so `plots[0]` isn't touched when there is none.
  const kind = KINDS.find((one) => plots.length === 1 && localName(plots[0].name) === `${one}Chart`);
  const elements = children(plots[0], 'ser');
  if (!kind || elements.length === 0 || elements.length > MAX_SERIES) return undefined;
  const series: ValueChartSpec['series'] = [];
  for (const element of elements) {
    const cellsAt = (...path: string[]) => cellsOf(ownText(child(element, ...path, 'f')), sheets);
    const values = cellsAt('val', 'numRef');
    // Categories may be text or numbers, such as years.
    const categories = cellsAt('cat', 'strRef') ?? cellsAt('cat', 'numRef');
    // Missing categories have the length undefined, which equals no number, so they are refused
    // here as well. One bad series drops the chart, since a part of it would mislead.
    if (!values || values.refs.length !== categories?.refs.length) return undefined;
    series.push({ values, categories, name: cellsAt('tx', 'strRef') });
  }
  return { sheetId, kind, series };
}

/**
 * For 'My sheet'!$A$2:$A$9 the quoted name is unquoted and matched with a sheet, and the range
 * gives the eight addresses A2 to A9. Text that doesn't match the pattern leaves an empty address
 * and ends as undefined.
 */
function cellsOf(reference: string, sheets: readonly TableSheet[]): ChartCells | undefined {
  const [, written = '', address = ''] = REFERENCE.exec(reference) ?? [];
  const sheet = sheets.find(({ name }) => name === (written.startsWith("'") ? unquote(written) : written));
  const range = rangeOrNothing(address);
  // The area is tested before the addresses are listed, so a reference to a huge range costs
  // nothing.
  if (!sheet || !range || rangeArea(range) > MAX_POINTS) return undefined;
  const { r1, c1, r2, c2 } = range;
  // A block of several rows and columns has no single order of points. A single cell passes.
  if (r1 !== r2 && c1 !== c2) return undefined;
  const refs = Array.from({ length: rangeArea(range) }, (_, step) =>
    r1 === r2 ? excelAddress(r1, c1 + step) : excelAddress(r1 + step, c1),
  );
  return { sheetId: sheet.id, refs };
}
