// What the bar says about the search for seals, signatures, QR codes and faces.
import type { VisualCheckMatrix, VisualPageStatus, VisualType } from '#bridge/contract/visual-check.ts';
import { entityTypeLabel } from '#shared/entities/entity-type.ts';

export const VISUAL_CHECK_TYPE_OPTIONS = (['seal', 'signature', 'qr', 'face'] as const).map(
  (type: VisualType) => ({ type, label: entityTypeLabel(type) }),
);

export interface SupplementRun {
  types: readonly VisualType[];
  /** As it was when the run began. */
  matrix: VisualCheckMatrix | null;
}

interface TypeProgress {
  type: VisualType;
  label: string;
  percent: number;
  cancelled: boolean;
}

export interface VisualBarView {
  kind: 'idle' | 'running' | 'cancelled' | 'partial' | 'done' | 'error';
  message: string;
  /** Of what the message tells: "手写签名检查" */
  subject?: string;
  typeProgress?: TypeProgress[];
  overallPercent?: number;
}

export const IDLE_BAR: VisualBarView = { kind: 'idle', message: '' };

export const visualTypeLabel = (type: VisualType): string =>
  VISUAL_CHECK_TYPE_OPTIONS.find((option) => option.type === type)?.label ?? type;

const isCancelled = (entry?: VisualPageStatus) =>
  !!entry && entry.status !== 'ok' && ['type-cancelled', 'task-cancelled'].includes(entry.reasonCode);

/** Ascending. */
export function pagesWith(
  matrix: VisualCheckMatrix | null,
  type: VisualType,
  fits: (entry: VisualPageStatus) => boolean,
): number[] {
  return Object.entries(matrix?.types[type]?.pages ?? {}).flatMap(([page, entry]) =>
    fits(entry) ? Number(page) : [],
  );
}

export const visualCheckPagesToRetry = (matrix: VisualCheckMatrix | null, type: VisualType): number[] =>
  pagesWith(matrix, type, ({ status }) => status !== 'ok');

const visualCheckTypesNeedingSupplement = (matrix: VisualCheckMatrix | null): VisualType[] =>
  VISUAL_CHECK_TYPE_OPTIONS.map(({ type }) => type).filter(
    (type) => visualCheckPagesToRetry(matrix, type).length > 0,
  );

/** Every page to retry has an entry from the first check, so only one that has changed shows progress. */
function progressOf(
  type: VisualType,
  before: VisualCheckMatrix | null,
  now: VisualCheckMatrix | null,
): TypeProgress {
  const pages = visualCheckPagesToRetry(before, type);
  const fresh = pages
    .map((page) => now?.types[type]?.pages[page])
    .filter(
      (entry, index) =>
        entry && JSON.stringify(entry) !== JSON.stringify(before?.types[type]?.pages[pages[index]]),
    );
  const percent = Math.round((fresh.length / Math.max(1, pages.length)) * 100);
  return { type, label: visualTypeLabel(type), percent, cancelled: fresh.some(isCancelled) };
}

export function visualCheckBarView(
  matrix: VisualCheckMatrix | null,
  run: SupplementRun | null = null,
): VisualBarView {
  if (run) {
    const typeProgress = run.types.map((type) => progressOf(type, run.matrix, matrix));
    const overallPercent = Math.round(
      typeProgress.reduce((sum, { percent }) => sum + percent, 0) / run.types.length,
    );
    return {
      kind: 'running',
      message: `正在检查 ${run.types.length} 类敏感图像…`,
      typeProgress,
      overallPercent,
    };
  }
  const open = visualCheckTypesNeedingSupplement(matrix);
  if (open.length === 0) return IDLE_BAR;
  const cancelled = open.filter((type) => pagesWith(matrix, type, isCancelled).length > 0);
  if (cancelled.length > 0)
    return {
      kind: 'cancelled',
      message: `已取消 ${cancelled.length} 类视觉识别，已完成结果保留。可稍后通过“补充检查”继续。`,
    };

  // A page is complete when every type has been checked on it.
  const pagesOfAnyType = (fits: (entry: VisualPageStatus) => boolean) =>
    new Set(VISUAL_CHECK_TYPE_OPTIONS.flatMap(({ type }) => pagesWith(matrix, type, fits)));
  const all = pagesOfAnyType(() => true);
  const complete = all.size - pagesOfAnyType(({ status }) => status !== 'ok').size;
  const failed = pagesOfAnyType(({ status }) => status === 'failed').size;
  return {
    kind: 'partial',
    subject: `${open.map(visualTypeLabel).join('、')}检查`,
    message: `${complete}/${Math.max(...all)} 页完成，${failed} 页读取失败`,
  };
}
