// A table of a Markdown source, drawn as a table. Its cells count in the scanned text, not in the source.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import type {
  MarkdownTable,
  MarkdownTableSegment,
  MarkdownTableText,
} from '#shared/markdown/source-sidecar.ts';
import { clamp } from '#shared/numbers.ts';
import { TextRun } from '../marks/text-run.ts';

const SECTION_TAGS = { head: 'thead', body: 'tbody', foot: 'tfoot' } as const;

export function textsOfTable({ caption, cells }: MarkdownTable): MarkdownTableText[] {
  return caption ? [caption, ...cells] : cells;
}

export function drawReadingTable(table: MarkdownTable, runs: TextRun[]): HTMLElement {
  const block = document.createElement('div');
  block.className = 'markdown-table-reading-block';
  const element = block.appendChild(document.createElement('table'));
  const fill = (cell: HTMLElement, { text, segments, scanStart }: MarkdownTableText) => {
    if (segments.length === 0) cell.textContent = text;
    let cursor = scanStart;
    for (const { value, scanStart: start, scanEnd: end } of segments.toSorted(
      (a, b) => a.scanStart - b.scanStart,
    )) {
      // What the scanned text has between two segments is a line break of the cell.
      if (start > cursor) cell.append(text.slice(cursor - scanStart, start - scanStart));
      cursor = end;
      if (value)
        runs.push(new TextRun(cell.appendChild(new Text(value)), { start, end, story: `${scanStart}` }));
    }
  };
  if (table.caption) fill(element.createCaption(), table.caption);
  const cells = table.cells.toSorted((a, b) => a.rowIndex - b.rowIndex || a.colIndex - b.colIndex);
  let section: HTMLTableSectionElement | undefined;
  for (const rowCells of groupBy(cells, ({ rowIndex }) => rowIndex).values()) {
    const tag = SECTION_TAGS[rowCells[0].section];
    if (section?.localName !== tag) section = element.appendChild(document.createElement(tag));
    const row = section.appendChild(document.createElement('tr'));
    for (const cell of rowCells) {
      const drawn = row.appendChild(document.createElement(cell.header ? 'th' : 'td'));
      if (cell.rowSpan > 1) drawn.rowSpan = cell.rowSpan;
      if (cell.colSpan > 1) drawn.colSpan = cell.colSpan;
      fill(drawn, cell);
    }
  }
  return block;
}

/** A segment that isn't the same character for character, such as "&amp;", is taken whole. */
export function spanInSegment(
  segment: MarkdownTableSegment,
  span: TextSpan,
  from: 'scan' | 'source',
): TextSpan {
  const [own, start, end] =
    from === 'scan'
      ? [segment.scanStart, segment.sourceStart, segment.sourceEnd]
      : [segment.sourceStart, segment.scanStart, segment.scanEnd];
  if (!segment.exact) return { start, end };
  const moved = (offset: number) => clamp(start + offset - own, start, end);
  return { start: moved(span.start), end: moved(span.end) };
}
