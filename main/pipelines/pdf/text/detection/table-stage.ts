// What the tables of the pages say about their cells: further findings, and numbers that are none.
import { appendCrashLog, crashLogCode } from '#main/base/crash-log.ts';
import type { LayoutToken } from '#main/canonical/document-tables/layout/layout-tokens.ts';
import { mergeVisualTableMatches } from '#main/canonical/document-tables/visual/visual-merge.ts';
import type { VisualTableSearch } from '#main/canonical/document-tables/visual/visual-table-entities.ts';
import type { VisualTableCell } from '#main/canonical/document-tables/visual/visual-table-records.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { SourceCharBox } from '#shared/geometry/boxes.ts';
import type { PdfSourcePage, PdfTextBlock } from '#shared/pdf/source-page.ts';
import { glyphBoxes, LEVEL_TEXT } from '#shared/pdf/span-location.ts';
import type { PdfText } from '../pdf-text.ts';
import { passOnCancellation, type TextPdfRun, throwIfCancelled } from '../text-pdf-run.ts';
import { type CellText, textsInCells } from './part-at-cells.ts';

/** To be called in the order of the pages. Answers which stretches of the page's text stand in which cell. */
export async function searchTables(
  run: TextPdfRun,
  tables: VisualTableSearch,
  page: PdfSourcePage,
  offset: number,
): Promise<CellText[]> {
  try {
    const tokens = layoutTokensOf(page, offset);
    return textsInCells(tokens, offset, await tables.add(page.pageNumber, tokens));
  } catch (error) {
    leaveTables(run, error);
    return [];
  }
}

/** A table that defeats the search leaves the findings of the text. */
function leaveTables(run: TextPdfRun, error: unknown): void {
  passOnCancellation(run, error);
  appendCrashLog(`tables not searched format=pdf code=${crashLogCode(error)}`);
  run.engine.nameSearch.hasOnlyRules = true;
}

export async function runTableStage(
  run: TextPdfRun,
  pdf: PdfText,
  tables: VisualTableSearch,
  matches: PIIMatch[],
): Promise<{ matches: PIIMatch[]; cells: VisualTableCell[] }> {
  const totalPages = pdf.pages.length;
  const message = '文字初步识别已完成，正在补全表格中的简称、全称及其他信息';
  run.report({ totalPages, currentPage: totalPages, percent: 45, stage: 'table', message });
  try {
    const found = await tables.finish(pdf.text, () => throwIfCancelled(run));
    return { matches: mergeVisualTableMatches(matches, found).matches, cells: found.cells };
  } catch (error) {
    leaveTables(run, error);
    return { matches, cells: [] };
  }
}

/** Only Latin letters and digits differ in width, so other text is spared the work. */
function drawnCharBoxes(block: PdfTextBlock): SourceCharBox[] | undefined {
  const isLevel = Math.abs(block.sourceDirection?.[1] ?? 0) < LEVEL_TEXT;
  const boxes = isLevel && /[A-Za-z\d]/.test(block.text) ? glyphBoxes(block) : [];
  const characters = [...block.text];
  // Blanks that were drawn may have been cleaned from the text.
  let at = 0;
  const kept = boxes.filter(({ char }) => (char.trim() !== '' || characters[at]?.trim() === '') && ++at);
  return kept.length === characters.length ? kept : undefined;
}

function layoutTokensOf({ pageNumber, textBlocks }: PdfSourcePage, offset: number): LayoutToken[] {
  return textBlocks.flatMap((block, index): LayoutToken[] => {
    const { text, x, y, width, height, textStart, textEnd, vectorTableCell, assembledMembers } = block;
    if (text.trim() === '' || !(width > 0 && height > 0)) return [];
    return [
      {
        id: `pdf-${pageNumber}-${index}`,
        source: 'pdf-native',
        pageNumber,
        text,
        bbox: { x, y, width, height },
        confidence: 1,
        // Without them the box of a finding in a cell is guessed from widths, and may miss its last digit.
        charBoxes: block.sourceCharBoxes ?? drawnCharBoxes(block),
        ...(textStart !== undefined && {
          globalTextStart: offset + textStart,
          globalTextEnd: offset + (textEnd ?? textStart + text.length),
        }),
        ...(vectorTableCell && { vectorTableCell }),
        ...(block.startsCell && { startsCell: true }),
        ...(assembledMembers?.length ? { assemblyMembers: assembledMembers } : {}),
      },
    ];
  });
}
