// Puts the pages together, and notes where each of them and each of their blocks lies in the Markdown.

import type { PageMetrics } from '#main/markdown/copy/layout/page-metrics.ts';
import {
  joinParagraphText,
  type SensitiveBoundaryIndex,
} from '#main/markdown/copy/layout/sensitive-boundary.ts';
import type { MarkdownPageSpan, RenderedBlock } from '#main/markdown/copy/records/render-candidate.ts';
import {
  continuesAcrossPages,
  PAGE_CONTINUATION_NOTE,
  SAME_HEADER_NOTE,
  tableContinuationNote,
} from './page-continuation.ts';
import type { ReadBlock } from './read-blocks.ts';

const GAP = '\n\n';

export interface ReadPage {
  pageNumber: number;
  metrics: PageMetrics;
  blocks: readonly ReadBlock[];
}

export class PageWriter {
  /**
   * The offsets in the spans and blocks count UTF-16 units of this string, so whatever is put
   * before text already written would shift them all.
   */
  markdown = '';
  readonly pageSpans: MarkdownPageSpan[] = [];
  readonly blocks: RenderedBlock[] = [];
  readonly #index: SensitiveBoundaryIndex;
  readonly #keepsPages: boolean;
  /** The last page that held anything. */
  #last: ReadPage | undefined;
  /** Of the block written last, if it is a table. */
  #sourceTableId: string | undefined;

  constructor(index: SensitiveBoundaryIndex, keepsPages: boolean) {
    this.#index = index;
    this.#keepsPages = keepsPages;
  }

  /**
   * Pages must come in ascending order. An empty page is skipped without being remembered, so the
   * page after it finds no predecessor and gets neither a join nor a note.
   */
  add(page: ReadPage): void {
    const { pageNumber, blocks } = page;
    if (blocks.length === 0) return;
    const previous = this.#last?.pageNumber === pageNumber - 1 ? this.#last : undefined;
    // The blocks must be mapped in order, because each call leaves behind the table id that the
    // next one compares with.
    const texts = blocks.map((block) => this.#withTableNote(block, previous));
    const pageMarkdown = texts.join(GAP);
    const isContinued = previous !== undefined && continuesPage(previous, page);

    // Without page keeping, the paragraph is closed up over the page break. With it, the pages
    // stay apart and a note tells of the continuation.
    if (isContinued && !this.#keepsPages) {
      this.markdown = joinParagraphText(this.markdown, pageMarkdown, this.#index);
    } else {
      if (this.markdown) this.markdown += GAP;
      if (isContinued) this.markdown += PAGE_CONTINUATION_NOTE + GAP;
      this.markdown += pageMarkdown;
    }
    const end = this.markdown.length;
    const noteLength = isContinued && this.#keepsPages ? PAGE_CONTINUATION_NOTE.length + GAP.length : 0;
    // Measured back from the end, because the join decides for itself what stands between the two
    // texts. This relies on the page's Markdown standing unchanged at the end. The page's span
    // also takes in the continuation note, while its first block starts after it.
    let start = end - pageMarkdown.length;
    this.pageSpans.push({
      pageNumber,
      start: start - noteLength,
      end,
      ...(isContinued && { continuation: 'paragraph' }),
    });
    // Texts of 2 and 3 characters from offset 10 give the blocks 10 to 12 and 14 to 17, with the
    // gap of 2 belonging to neither. A note put before a table counts as part of that block.
    for (const [position, { block, isLiteral }] of blocks.entries()) {
      const blockEnd = start + texts[position].length;
      this.blocks.push({ ...block, start, end: blockEnd, ...(isLiteral && { simplified: true }) });
      start = blockEnd + GAP.length;
    }
    this.#last = page;
  }

  #withTableNote({ block, kind, text, markdown }: ReadBlock, previous: ReadPage | undefined): string {
    // Read before it is overwritten below. A block that isn't a table clears the id, so only
    // directly successive tables count as one.
    const lastTableId = this.#sourceTableId;
    const isTable = kind === 'table';
    this.#sourceTableId = isTable ? block.sourceTableId : undefined;
    if (!this.#keepsPages || !isTable || !previous) return markdown;
    // Two tables without an id would compare as equal, hence the test for undefined.
    if (block.sourceTableId !== undefined && block.sourceTableId === lastTableId) {
      return tableContinuationNote(block) + GAP + markdown;
    }
    // Without a shared id, an identical header line as in the last table of the previous page
    // earns the weaker note. The second test keeps two tables without a readable header from
    // matching.
    return headerOf(text) === lastHeaderOf(previous) && headerOf(text) !== undefined
      ? SAME_HEADER_NOTE + GAP + markdown
      : markdown;
  }
}

const lastHeaderOf = ({ blocks }: ReadPage) => {
  const table = blocks.findLast(({ kind }) => kind === 'table');
  return table && headerOf(table.text);
};

/** The first line of a pipe table with at least two columns. */
function headerOf(table: string): string | undefined {
  const [line] = table.split('\n', 1);
  // "| a | b |" splits into four parts and "| a |" into three, so more than three means two
  // columns.
  return line.startsWith('|') && line.split('|').length > 3 ? line : undefined;
}

/**
 * A literal first block never continues anything. A literal last block is withheld from the
 * geometric test, which then fails, but a page break recorded in the source still counts.
 */
function continuesPage(previous: ReadPage, page: ReadPage): boolean {
  const [first] = page.blocks;
  if (first.isLiteral) return false;
  const last = previous.blocks.at(-1);
  return (
    isCutByPage(first) ||
    continuesAcrossPages(last?.isLiteral ? undefined : last, first, previous.metrics, page.metrics)
  );
}

/** A paragraph of a Word file that a page break of the source divides. */
function isCutByPage({ rows }: ReadBlock): boolean {
  // Relies on a block having at least one row with one item, which readBlock ensures by returning
  // nothing for a block without items. An absent index becomes NaN and compares as false, and
  // fragment 0 is where the paragraph begins.
  const { sourceRegion, structure } = rows[0].items[0].unit;
  return sourceRegion !== 'table' && Number(structure?.docx?.sourceFragmentIndex) > 0;
}
