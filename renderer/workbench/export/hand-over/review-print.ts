// An assistant that has answered keeps its copy for another round, unless the user has corrected the document since.

import { storedBoxesOf } from '#renderer/review/pages/geometry/entity-boxes.ts';
import { doInSlices } from '#renderer/shell/yield-to-page.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { getItemEntities } from '#renderer/workbench/kinds/item-facts.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import { fingerprintWork } from '#shared/stable-fingerprint.ts';

/** Of all that is masked, whatever takes its place. A mark without a text is known by where it lies. */
export function reviewPrintOf(item: BatchItem): Promise<string> {
  const masked = getItemEntities(item).map((entity) =>
    hasOnlyLabel(entity)
      ? storedBoxesOf(entity)
          .map((box) => [entity.pageNumber, box.x, box.y, box.width, box.height].join())
          .join(';')
      : entity.text,
  );
  return doInSlices(fingerprintWork(masked.sort()));
}

export const isCorrected = async (item: BatchItem, { reviewPrint }: AiCollabJobView): Promise<boolean> =>
  reviewPrint !== (await reviewPrintOf(item));
