// One pass over the pictures of the pages, in which every check looks at each.
import type { VisualType } from '#bridge/contract/visual-check.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import type { SkipReason, VisualCheckHandle } from '#main/visual/checks/visual-check-registry.ts';
import { decodeForAll } from '#main/visual/pixels.ts';
import { passOnCancellation, type TextPdfRun, throwIfCancelled } from '../text-pdf-run.ts';

export interface VisualCheck {
  label: string;
  type: VisualType;
  /** Answers its hits on the page, or nothing when it keeps its own record. */
  run(image: PdfPageImage): Promise<number | undefined>;
  /** What it throws ends the pass. */
  onError?(error: unknown): void;
}

type CheckRun = Pick<TextPdfRun, 'options' | 'report'>;

/** A page that a check has not seen is recorded as such; only the seal check, which goes on later, may stay open. */
export async function runPageChecks(
  run: CheckRun,
  task: VisualCheckHandle,
  checks: readonly VisualCheck[],
  images: AsyncIterable<PdfPageImage>,
  pageNumbers: readonly number[],
): Promise<void> {
  const disabled = new Set<VisualCheck>();
  const skipReasonOf = (check: VisualCheck): SkipReason | undefined => {
    if (disabled.has(check)) return 'check-disabled';
    return task.signalFor(check.type)?.aborted ? 'type-cancelled' : undefined;
  };
  const unseen = new Set(pageNumbers);
  const totalPages = pageNumbers.length;
  try {
    for await (const image of images) {
      const { pageNumber } = image;
      decodeForAll(image.buffer);
      // Pages of nothing but text are left out: the number of this one says nothing about how far the pass is.
      const currentPage = pageNumbers.indexOf(pageNumber) + 1;
      const percent = 72 + Math.floor((currentPage / totalPages) * 16);
      // Once for a page: the reader follows the number, and a name that changes several times a second hides it.
      const labels = checks.filter((check) => !skipReasonOf(check)).map(({ label }) => label);
      const message = `正在检查${labels.join('、')}：第 ${currentPage} / ${totalPages} 页`;
      if (labels.length > 0) run.report({ totalPages, currentPage, percent, stage: 'finalize', message });
      for (const check of checks) {
        throwIfCancelled(run);
        const reason = skipReasonOf(check);
        if (reason) {
          task.skipped(check.type, pageNumber, reason);
          continue;
        }
        try {
          const hits = await check.run(image);
          // What was found counts, but there may be more.
          if (image.isOversize) task.failed(check.type, pageNumber);
          else if (hits !== undefined) task.ok(check.type, pageNumber, hits);
        } catch (error) {
          passOnCancellation(run, error);
          task.failed(check.type, pageNumber);
          disabled.add(check);
          check.onError?.(error);
        }
      }
      unseen.delete(pageNumber);
      if (checks.every(skipReasonOf)) break;
    }
  } finally {
    for (const check of checks) {
      const reason = skipReasonOf(check);
      for (const pageNumber of unseen) {
        if (task.hasRecorded(check.type, pageNumber)) continue;
        if (reason) task.skipped(check.type, pageNumber, reason);
        else if (check.type !== 'seal') task.failed(check.type, pageNumber);
      }
    }
  }
}
