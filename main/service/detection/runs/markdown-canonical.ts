import type {
  MarkdownRegion,
  MarkdownSourceSidecar,
  MarkdownTable,
  MarkdownTableCell,
} from '#shared/markdown/source-sidecar.ts';
import {
  CANONICAL_SIDECAR_VERSION,
  type CanonicalDocumentSidecar,
  type CanonicalSidecarUnit,
  type MarkdownUnitStructure,
} from '#shared/pdf/canonical-sidecar.ts';

/** The canonical document of a Markdown file: one unit for each region, anchored in the source. */
export function markdownCanonicalDocument(
  fileName: string,
  text: string,
  sidecar: MarkdownSourceSidecar,
): CanonicalDocumentSidecar {
  const cells = cellsByScanSpan(sidecar.tables);
  return {
    schemaVersion: CANONICAL_SIDECAR_VERSION,
    fileName,
    fileType: 'markdown',
    text,
    units: sidecar.regions.map((region, order) => unitOf(region, order, text, cells)),
    extractionMeta: {
      builtAt: new Date().toISOString(),
      builderVersion: 'markdown-source-1',
      adapter: 'markdown-source',
      sourceContracts: ['markdown-source@1', 'mdast@gfm+frontmatter'],
    },
    warnings: sidecar.frontmatter.valid ? [] : ['markdown_frontmatter_invalid'],
  };
}

interface CellOfTable {
  table: MarkdownTable;
  cell: MarkdownTableCell;
}

const spanKey = ({ scanStart, scanEnd }: { scanStart: number; scanEnd: number }) => `${scanStart}:${scanEnd}`;

function cellsByScanSpan(tables: readonly MarkdownTable[]): Map<string, CellOfTable> {
  return new Map(
    tables.flatMap((table) =>
      table.cells.flatMap((cell) =>
        cell.segments.map((segment): [string, CellOfTable] => [spanKey(segment), { table, cell }]),
      ),
    ),
  );
}

function unitOf(
  region: MarkdownRegion,
  order: number,
  text: string,
  cells: Map<string, CellOfTable>,
): CanonicalSidecarUnit {
  const { id, kind, nodeType, scanStart, scanEnd, sourceStart, sourceEnd, sourceMap } = region;
  return {
    unitId: id,
    order,
    text: text.slice(scanStart, scanEnd),
    kind: nodeType,
    sourceRegion: kind === 'image_alt' ? 'image' : kind === 'text' ? 'body' : kind,
    globalStart: scanStart,
    globalEnd: scanEnd,
    structure: {
      markdown: {
        sourceStart,
        sourceEnd,
        sourceMap,
        ...(kind === 'table' && placeInTable(cells.get(spanKey(region)))),
      },
    },
    quality: { source: 'native_text', confidence: 1 },
    anchors: [
      {
        anchorId: `${id}-source`,
        status: sourceMap.every(({ exact }) => exact) ? 'ok' : 'approximate',
        coordinateSpace: 'markdown_source',
        start: sourceStart,
        end: sourceEnd,
      },
    ],
  };
}

function placeInTable(found: CellOfTable | undefined): Partial<MarkdownUnitStructure> {
  if (!found) return {};
  const { table, cell } = found;
  const { id: cellId, rowIndex, colIndex, rowSpan, colSpan, header, section } = cell;
  const place = { cellId, rowIndex, colIndex, rowSpan, colSpan, header, section };
  return { tableId: table.tableId, tableFormat: table.format, ...place };
}
