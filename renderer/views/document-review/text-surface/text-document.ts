// A plain text or a Markdown source with its marks: draws any stretch of it, and knows where offsets stand.
import { isPictureEntity } from '#renderer/review/model/entities/entity-identity.ts';
import { spanContains } from '#renderer/review/model/entities/text/text-ranges.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import type {
  MarkdownSourceSidecar,
  MarkdownTable,
  MarkdownTableSegment,
} from '#shared/markdown/source-sidecar.ts';
import {
  conflictSidesOf,
  highlightMarker,
  marksOfGroups,
  type PlaceOf,
  placeIn,
  previewGroups,
  wordPreviewGroups,
} from '../marks/entity-marks.ts';
import { type Emphasis, MarkLayer } from '../marks/mark-layer.ts';
import { SpanIndex } from '../marks/span-index.ts';
import { TextRun } from '../marks/text-run.ts';
import type { RenderState, SurfaceProps, SurfaceSelection } from '../surface-contract.ts';
import { markdownLinks, markdownPreviewGroups, scanSpanOf, sourceSpanOf } from './markdown-preview.ts';
import { drawReadingTable, spanInSegment, textsOfTable } from './reading-table.ts';

export interface DrawnBlock {
  element: HTMLElement;
  sourceRuns: TextRun[];
  cellRuns: TextRun[];
}

type SegmentIndex = SpanIndex<TextSpan & { segment: MarkdownTableSegment }>;

export class TextDocument {
  readonly text: string;
  readonly #sidecar?: MarkdownSourceSidecar;
  readonly #tables: SpanIndex<TextSpan & { table: MarkdownTable }>;
  readonly #segmentsBySource: SegmentIndex;
  readonly #segmentsByScan: SegmentIndex;
  /** The cells' texts at their places in the scanned text, of which the page has no copy. */
  readonly #cellText: string;
  readonly #source = new MarkLayer();
  readonly #cells = new MarkLayer();

  readonly #placeInSource: PlaceOf = (entity) =>
    isPictureEntity(entity) ? undefined : placeIn(this.text, entity.startOffset, entity.endOffset);
  readonly #placeInCells: PlaceOf = (entity) => {
    const span = scanSpanOf(entity);
    return span && !this.#segmentsByScan.overlapping(span).next().done
      ? placeIn(this.#cellText, span.start, Math.min(span.end, this.#cellText.length))
      : undefined;
  };
  readonly #sourceMarks = highlightMarker(this.#placeInSource);
  readonly #cellMarks = highlightMarker(this.#placeInCells);

  constructor(text: string, sidecar?: MarkdownSourceSidecar) {
    this.text = text;
    this.#sidecar = sidecar;
    const tables = (sidecar?.tables ?? []).filter((table) =>
      placeIn(text, table.sourceStart, table.sourceEnd),
    );
    this.#tables = new SpanIndex(tables.map((table) => ({ ...sourceSpanOf(table), table })));
    const segments = tables.flatMap(textsOfTable).flatMap((cell) => cell.segments);
    this.#segmentsBySource = new SpanIndex(
      segments.map((segment) => ({ ...sourceSpanOf(segment), segment })),
    );
    this.#segmentsByScan = new SpanIndex(
      segments.map((segment) => ({ start: segment.scanStart, end: segment.scanEnd, segment })),
    );
    this.#cellText = this.#segmentsByScan.items.reduce(
      (all, { start, segment }) => all.padEnd(start) + segment.value,
      '',
    );
  }

  /** What must stand in one block. */
  uncutRanges(entities: readonly ReviewEntity[]): TextSpan[] {
    const links = this.#sidecar ? markdownLinks(this.#sidecar) : [];
    return [
      ...this.#tables.items,
      ...links,
      ...entities.flatMap((entity) => this.#placeInSource(entity) ?? []),
    ];
  }

  drawBlock(span: TextSpan): DrawnBlock {
    const block: DrawnBlock = { element: document.createElement('div'), sourceRuns: [], cellRuns: [] };
    let cursor = span.start;
    const drawTextTo = (end: number) => {
      if (end <= cursor) return;
      const node = block.element.appendChild(new Text(this.text.slice(cursor, end)));
      block.sourceRuns.push(new TextRun(node, { start: cursor, end, story: 'source' }));
    };
    for (const { start, end, table } of this.#tables.overlapping(span)) {
      if (start < cursor) continue;
      drawTextTo(start);
      block.element.append(drawReadingTable(table, block.cellRuns));
      cursor = end;
    }
    drawTextTo(span.end);
    return block;
  }

  setBlocks(blocks: readonly DrawnBlock[]): void {
    this.#source.setRuns(blocks.flatMap(({ sourceRuns }) => sourceRuns));
    this.#cells.setRuns(blocks.flatMap(({ cellRuns }) => cellRuns));
  }

  paint({ entities, conflicts, preview }: SurfaceProps): void {
    if (!preview) {
      this.#source.setMarks(this.#sourceMarks(entities, conflicts));
      this.#cells.setMarks(this.#cellMarks(entities, conflicts));
      return;
    }
    const groups = this.#sidecar
      ? markdownPreviewGroups(this.text, this.#sidecar, entities, preview)
      : wordPreviewGroups(this.text, entities, preview, this.#placeInSource);
    this.#source.setMarks(marksOfGroups(groups, entities, preview));
    const cellGroups = previewGroups(this.#cellText, entities, preview, this.#placeInCells);
    this.#cells.setMarks(marksOfGroups(cellGroups, entities, preview));
  }

  setEmphasis(emphasis: Emphasis): void {
    this.#source.setEmphasis(emphasis);
    this.#cells.setEmphasis(emphasis);
  }

  /** Holds for the whole text, whichever part of it is drawn. */
  renderStates({ entities, conflicts }: SurfaceProps): Map<string, RenderState> {
    const sides = conflictSidesOf(conflicts);
    const isShown = (entity: ReviewEntity) => {
      const place = this.#placeInSource(entity);
      if (!place) return false;
      const [table] = this.#tables.overlapping(place);
      return !table || !spanContains(table, place) || this.#placeInCells(entity) !== undefined;
    };
    return new Map(
      entities.map((entity) => {
        const state = sides.has(entity.id) ? 'conflict-only' : 'resolved';
        return [entity.id, isShown(entity) ? state : 'failed'];
      }),
    );
  }

  *rangesOf(span: TextSpan): Generator<StaticRange> {
    yield* this.#source.rangesOf(span);
    for (const { segment } of this.#segmentsBySource.overlapping(span)) {
      yield* this.#cells.rangesOf(spanInSegment(segment, span, 'source'));
    }
  }

  /** Of the first piece of the stretch. */
  rectOf(span: TextSpan): DOMRect | null {
    const [table] = this.#tables.overlapping({ start: span.start, end: span.start + 1 });
    const [first] = table
      ? this.#segmentsBySource.overlapping({ ...span, end: Math.min(span.end, table.end) })
      : [];
    return first
      ? this.#cells.rectOf(spanInSegment(first.segment, span, 'source'))
      : this.#source.rectOf(span);
  }

  selectionOf(range: Range): SurfaceSelection | null {
    const inCells = this.#cells.spansOfRange(range);
    const spans = [...this.#source.spansOfRange(range), ...inCells];
    if (spans.length !== 1) return null;
    const [{ start, end }] = spans;
    if (inCells.length === 0) return { start, end, text: this.text.slice(start, end) };
    const tableScan = { start, end };
    const pieces = [...this.#segmentsByScan.overlapping(tableScan)].map(({ segment }) =>
      spanInSegment(segment, tableScan, 'scan'),
    );
    const text = this.#cellText.slice(start, end);
    return { start: pieces[0].start, end: pieces[pieces.length - 1].end, text, tableScan };
  }
}
