// What the tables of the pages say about their cells: further findings, and numbers that are none.
import { appendCrashLog, crashLogCode } from '#main/base/crash-log.ts';
import {
  constrainMatchesToTableCells,
  isMatchInsideTableCell,
} from '#main/canonical/document-tables/cells/cell-bounds.ts';
import type { LayoutToken } from '#main/canonical/document-tables/layout/layout-tokens.ts';
import { mergeVisualTableMatches } from '#main/canonical/document-tables/visual/visual-merge.ts';
import {
  detectVisualTableEntities,
  type VisualTableDetectionOptions,
  type VisualTableResult,
} from '#main/canonical/document-tables/visual/visual-table-entities.ts';
import type { VisualTableCell } from '#main/canonical/document-tables/visual/visual-table-records.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { SourceCharBox } from '#shared/geometry/boxes.ts';
import { matchBoxes } from '#shared/geometry/mask-geometry.ts';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import { glyphBoxes, LEVEL_TEXT } from '#shared/pdf/span-location.ts';
import { groupByPage, locateTextPdfMatches, type PdfText, pageNumberOf } from '../pdf-text.ts';
import { passOnCancellation, type TextPdfRun, throwIfCancelled } from '../text-pdf-run.ts';

export async function runTableStage(
  run: TextPdfRun,
  pdf: PdfText,
  matches: PIIMatch[],
  corruptPages: ReadonlySet<number>,
): Promise<{ matches: PIIMatch[]; cells: VisualTableCell[] }> {
  const totalPages = pdf.pages.length;
  const report = (percent: number, message: string) =>
    run.report({ totalPages, currentPage: totalPages, percent, stage: 'table', message });
  report(45, '文字初步识别已完成，正在补全表格中的简称、全称及其他信息');
  try {
    const tables = await detectVisualTableEntities(
      layoutTokensOf(pdf),
      pdf.text,
      'pdf_native',
      run.engine.nameSearch,
      {
        onProgress: (done, total, itemsDone = 0, items) => {
          throwIfCancelled(run);
          const ofTable = items ? `，当前表格 ${itemsDone}/${items} 项` : '';
          report(
            45 + Math.floor((done / Math.max(1, total)) * 5),
            `正在补全表格：${done}/${total}${ofTable}`,
          );
        },
        onTableProcessed: run.options.onPageProcessed && tableSender(run, pdf, matches, corruptPages),
      },
    );
    return { matches: mergeVisualTableMatches(matches, tables).matches, cells: tables.cells };
  } catch (error) {
    // A table that defeats the search leaves the findings of the text.
    passOnCancellation(run, error);
    appendCrashLog(`tables not searched format=pdf code=${crashLogCode(error)}`);
    run.engine.nameSearch.hasOnlyRules = true;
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

function layoutTokensOf({ pages, index }: PdfText): LayoutToken[] {
  const tokens: LayoutToken[] = [];
  pages.forEach(({ pageNumber, textBlocks }, pageIndex) => {
    const offset = index.pageOffsets[pageIndex];
    for (const block of textBlocks) {
      const { text, x, y, width, height, textStart, textEnd, vectorTableCell, assembledMembers } = block;
      if (text.trim() === '' || !(width > 0 && height > 0)) continue;
      tokens.push({
        id: `pdf-${pageNumber}-${tokens.length}`,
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
        ...(assembledMembers?.length ? { assemblyMembers: assembledMembers } : {}),
      });
    }
  });
  return tokens;
}

function tableSender(
  run: TextPdfRun,
  pdf: PdfText,
  textMatches: readonly PIIMatch[],
  corruptPages: ReadonlySet<number>,
): VisualTableDetectionOptions['onTableProcessed'] {
  const startedAt = Date.now();
  let located: Map<number, PIIMatch[]> | undefined;
  return async (table, done, total) => {
    throwIfCancelled(run);
    const pages = [...new Set(table.cells.map((cell) => cell.pageNumber))];
    if (pages.length === 0) return;
    located ??= groupByPage(locateTextPdfMatches(textMatches, pdf));
    const merged = mergeVisualTableMatches(
      pages.flatMap((page) => located?.get(page) ?? []),
      table,
    );
    const onPages = locateTextPdfMatches(run.engine.applyWorkspaceForceSkip(merged.matches), pdf).filter(
      (match) => pages.includes(pageNumberOf(match)) && !corruptPages.has(pageNumberOf(match)),
    );
    await run.options.onPageProcessed?.({
      pageNumber: Math.min(...pages),
      totalPages: pdf.pages.length,
      ocrText: '',
      matches: constrainMatchesToTableCells(onPages, table.cells).matches.filter((match) =>
        belongsTo(table, match),
      ),
      processingTime: Date.now() - startedAt,
      phase: 'table',
      streamStatusText: `正在补全表格：${done}/${total}`,
    });
  };
}

function belongsTo({ cells }: VisualTableResult, match: PIIMatch): boolean {
  const { visualTable, tableId } = match.meta;
  if (visualTable === true && cells.some((cell) => cell.tableId === tableId)) return true;
  const boxes = matchBoxes(match);
  return cells.some(
    (cell) =>
      cell.pageNumber === pageNumberOf(match) && boxes.some((box) => isMatchInsideTableCell(box, cell)),
  );
}
