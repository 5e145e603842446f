// Charts whose data are written out in them: they refer to no cell and carry nothing of the source's chart.
import { readsAsNumber } from '../xlsx/number-format.ts';
import { xmlEscape } from '../xlsx/xml-escape.ts';
import type { ChartCells, ValueChartSpec } from './chart-sources.ts';

export const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006';
const NAMESPACES = `xmlns:a="${DRAWING}/main" xmlns:c="${DRAWING}/chart" xmlns:r="${RELATIONSHIPS}"`;
/**
 * What has to stand before the series in each kind of plot. The keys match the `kind` of a chart,
 * which also names the plot's element.
 */
const PLOT_HEADS = {
  bar: '<c:barDir val="col"/><c:grouping val="clustered"/>',
  line: '<c:grouping val="standard"/>',
  pie: '<c:varyColors val="1"/>',
};
const CHART_ROWS = 16;
const CHART_COLUMNS = 8;
const GAP_ROWS = 2;

/** A cell as the export writes it. */
export interface ChartValue {
  text: string;
  /** The stored value of a cell that stays a number. */
  number?: string;
}

/**
 * Composes a complete chart part. Each value is looked up through `valuesOf`, so masked cells show
 * the same text here as in the sheet.
 */
export function chartPart(
  { kind, series }: ValueChartSpec,
  number: number,
  valuesOf: (cells: ChartCells) => ChartValue[],
): string {
  const seriesXml = series.map(({ values, categories, name }, index) => {
    // A name may span several cells, but the first alone becomes the title. Without a name the
    // series is numbered from 1.
    const title = name ? valuesOf(name)[0].text : `系列${index + 1}`;
    // The stored number wins over the displayed text. A masked cell has no stored number, yet its
    // text is still plotted if it reads as one; anything else becomes undefined and leaves a gap.
    const numbers = valuesOf(values).map(
      ({ number, text }) => number ?? (readsAsNumber(text) ? text : undefined),
    );
    return (
      `<c:ser><c:idx val="${index}"/><c:order val="${index}"/><c:tx><c:v>${xmlEscape(title)}</c:v></c:tx>` +
      `<c:cat><c:strLit>${points(valuesOf(categories).map(({ text }) => text))}</c:strLit></c:cat>` +
      `<c:val><c:numLit><c:formatCode>General</c:formatCode>${points(numbers)}</c:numLit></c:val></c:ser>`
    );
  });
  // A pie has no axes. The other kinds name the ids 1 and 2 in the plot and define them after it,
  // and both places must agree.
  const hasAxes = kind !== 'pie';
  return (
    `<c:chartSpace ${NAMESPACES}><c:chart><c:title><c:tx><c:rich><a:bodyPr/><a:lstStyle/>` +
    `<a:p><a:r><a:t>图表${number}</a:t></a:r></a:p></c:rich></c:tx><c:layout/><c:overlay val="0"/></c:title>` +
    `<c:plotArea><c:layout/><c:${kind}Chart>${PLOT_HEADS[kind]}${seriesXml.join('')}` +
    `${hasAxes ? '<c:axId val="1"/><c:axId val="2"/>' : ''}</c:${kind}Chart>` +
    `${hasAxes ? axis('catAx', 1, 'b', 2) + axis('valAx', 2, 'l', 1) : ''}</c:plotArea>` +
    '<c:plotVisOnly val="0"/></c:chart></c:chartSpace>'
  );
}

/** The charts stand one below the other, under the sheet's data. */
export function drawingPart(chartNumbers: readonly number[], sheetRows: number): string {
  const corner = (name: string, col: number, row: number) =>
    `<xdr:${name}><xdr:col>${col}</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>${row}</xdr:row><xdr:rowOff>0</xdr:rowOff></xdr:${name}>`;
  const anchors = chartNumbers.map((number, index) => {
    // Rows count from 0 here. With 10 rows of data the first chart covers rows 12 to 28 and the
    // second starts at 30, so two free rows stand before each.
    const row = sheetRows + GAP_ROWS + (CHART_ROWS + GAP_ROWS) * index;
    // The id `chart` plus number must equal the relationship id that `valueWorkbookChunks` gives
    // the drawing, or the frame finds no chart.
    return (
      `<xdr:twoCellAnchor>${corner('from', 0, row)}${corner('to', CHART_COLUMNS, row + CHART_ROWS)}` +
      `<xdr:graphicFrame macro=""><xdr:nvGraphicFramePr><xdr:cNvPr id="${number}" name="图表${number}"/><xdr:cNvGraphicFramePr/>` +
      '</xdr:nvGraphicFramePr><xdr:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></xdr:xfrm>' +
      `<a:graphic><a:graphicData uri="${DRAWING}/chart"><c:chart r:id="chart${number}"/></a:graphicData></a:graphic>` +
      '</xdr:graphicFrame><xdr:clientData/></xdr:twoCellAnchor>'
    );
  });
  return `<xdr:wsDr xmlns:xdr="${DRAWING}/spreadsheetDrawing" ${NAMESPACES}>${anchors.join('')}</xdr:wsDr>`;
}

/**
 * The count includes the gaps and each point keeps its own index. For '3', undefined, '5' it
 * writes a count of 3 and the points 0 and 2, so '5' stays with the third category.
 */
function points(texts: readonly (string | undefined)[]): string {
  const present = texts.map((text, index) =>
    text === undefined ? '' : `<c:pt idx="${index}"><c:v>${xmlEscape(text)}</c:v></c:pt>`,
  );
  return `<c:ptCount val="${texts.length}"/>${present.join('')}`;
}

/**
 * `crosses` is the id of the other axis; the two must point at each other. The order of the child
 * elements is fixed by the chart schema.
 */
function axis(name: string, id: number, position: string, crosses: number): string {
  return (
    `<c:${name}><c:axId val="${id}"/><c:scaling><c:orientation val="minMax"/></c:scaling><c:delete val="0"/>` +
    `<c:axPos val="${position}"/><c:crossAx val="${crosses}"/></c:${name}>`
  );
}
