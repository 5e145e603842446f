// Copies what was drawn on one page to the same place of many.
import { reactive, shallowRef } from 'vue';
import { isSameAspectPage, rectCoverageRatio } from '#renderer/review/pages/geometry/rects.ts';
import type { MetricsByPage, ShapedBox } from '#renderer/review/pages/surface-contract.ts';
import { nextManualRegionLabel } from '#renderer/review/screen/manual-region-label.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { scaleRect } from '#shared/geometry/box-math.ts';
import { clamp } from '#shared/numbers.ts';
import { type Coverage, coverageOf } from '../text/occurrences.ts';
import type { ToolContext } from '../tool-context.ts';
import { regionEntity } from './drawn-region.ts';
import type { RegionForm } from './region-form.ts';

const COVERED_FROM = 0.9;

export interface SamePositionPlan {
  /** The boxes of each page that gets a copy. */
  copies: ShapedBox[][];
  coveredPages: number[];
  incompatiblePages: number[];
  failedPages: number[];
  deletedPages: number[];
}

export interface SamePositionResult extends Omit<SamePositionPlan, 'copies'> {
  batchId: string;
  addedCount: number;
}

interface Pages {
  metrics: MetricsByPage;
  rotations: Readonly<Record<number, number>>;
  deleted: readonly number[];
  coverage: Coverage;
}

/** The pages of the drawn boxes must have been measured. */
function planSamePosition(
  drawn: readonly ShapedBox[],
  pageNumbers: readonly number[],
  { metrics, rotations, deleted, coverage }: Pages,
): SamePositionPlan {
  const plan: SamePositionPlan = {
    copies: [],
    coveredPages: [],
    incompatiblePages: [],
    failedPages: [],
    deletedPages: [],
  };
  const shapeOf = (pageNumber: number) => ({ ...metrics[pageNumber], rotation: rotations[pageNumber] });
  for (const pageNumber of pageNumbers) {
    const page = metrics[pageNumber];
    if (deleted.includes(pageNumber)) plan.deletedPages.push(pageNumber);
    else if (!page) plan.failedPages.push(pageNumber);
    else if (!drawn.every((box) => isSameAspectPage(shapeOf(box.pageNumber), shapeOf(pageNumber))))
      plan.incompatiblePages.push(pageNumber);
    else {
      const boxes = drawn.map((box) => {
        const from = metrics[box.pageNumber];
        return {
          ...scaleRect(box, page.width / from.width, page.height / from.height),
          pageNumber,
          shape: box.shape,
        };
      });
      const masks = (coverage.get(pageNumber) ?? [])
        .flatMap((cover) => cover.boxes)
        .filter((box) => box.pageNumber === pageNumber);
      // A round mask leaves the corners of its box bare, so it only stands for another round one.
      const isCovered = (box: ShapedBox) =>
        rectCoverageRatio(
          box,
          masks.filter(({ shape }) => shape === 'rect' || box.shape === 'circle'),
        ) >= COVERED_FROM;
      if (boxes.every(isCovered)) plan.coveredPages.push(pageNumber);
      else plan.copies.push(boxes);
    }
  }
  return plan;
}

interface Needs {
  region: RegionForm;
  pageCount(): number;
  rotations(): Pages['rotations'];
  onApplied(): void;
}

export function useSamePosition(
  { findings, surface, deletedPageNumbers, blockedBy, notify }: ToolContext,
  { region, pageCount, rotations, onApplied }: Needs,
) {
  const toast = useToastStore();
  const range = reactive({ start: 1, end: 1 });
  const result = shallowRef<SamePositionResult | null>(null);

  function resetRange(): void {
    Object.assign(range, { start: 1, end: pageCount() });
  }

  function pagesInRange(): number[] {
    const [first, last] = [range.start, range.end]
      .map((page) => clamp(Math.round(page) || 1, 1, pageCount()))
      .sort((a, b) => a - b);
    return Array.from({ length: last - first + 1 }, (_, index) => first + index);
  }

  async function runSamePositionBatch(): Promise<void> {
    const form = region.form.value;
    const drawn = region.boxes.value;
    if (!form || form.loading || drawn.length === 0 || blockedBy.value) return;
    form.loading = true;
    const metrics = (await surface.value?.measurePages().catch(() => undefined)) ?? {};
    form.loading = false;
    if (region.form.value !== form) return;
    if (drawn.some(({ pageNumber }) => !metrics[pageNumber]))
      return void toast.error('无法读取当前页参数，未添加任何标注');

    const { copies, ...pages } = planSamePosition(drawn, pagesInRange(), {
      metrics,
      rotations: rotations(),
      deleted: deletedPageNumbers.value,
      coverage: coverageOf(findings.masked.value, metrics),
    });
    const batchId = `same-position-${crypto.randomUUID()}`;
    const batch = { samePositionBatchId: batchId, samePositionSourcePageNumber: drawn[0].pageNumber };
    const wanted = { text: form.correctedText.trim() || '手动标注', type: form.targetType };
    const label = form.directRegion ? nextManualRegionLabel(findings.entities.value) : undefined;
    const added = findings.add(
      copies.map((boxes) => {
        const entity = regionEntity(wanted, boxes, { label });
        return { ...entity, meta: { ...entity.meta, ...batch } };
      }),
    );
    onApplied();
    result.value = { ...pages, batchId, addedCount: added.length };
  }

  /** They leave without a trace: nothing would bring them back, and no mistake of detection is to be learned. */
  function undo(): void {
    const batchId = result.value?.batchId;
    if (!batchId) return;
    const before = findings.entities.value;
    const rest = before.filter(({ meta, deleted }) => deleted || meta.samePositionBatchId !== batchId);
    findings.edit(rest);
    result.value = null;
    notify(`已撤销本批 ${before.length - rest.length} 个同位置标注`);
  }

  return { range, result, resetRange, runSamePositionBatch, undo };
}
