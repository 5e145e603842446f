// The latest run of visual checks of every document, kept so that the page can ask how it went and stop a part of it.
import type { VisualCheckMatrix, VisualPageStatus, VisualType } from '#bridge/contract/visual-check.ts';
import { recordVisualPageStatus, VISUAL_CHECK_TYPES } from './visual-check-matrix.ts';

interface VisualCheckTask {
  active: boolean;
  matrix: VisualCheckMatrix;
  controllers: Map<VisualType, AbortController>;
  detachParent(): void;
}

export type SkipReason = 'type-cancelled' | 'seal-paused' | 'check-disabled';

/** Goes stale when the same document is checked again: it then writes nothing, and says that all is recorded. */
export interface VisualCheckHandle {
  docId: string;
  signalFor(type: VisualType): AbortSignal | undefined;
  ok(type: VisualType, pageNumber: number, hits: number): void;
  failed(type: VisualType, pageNumber: number, reasonCode?: string): void;
  skipped(type: VisualType, pageNumber: number, reasonCode: SkipReason): void;
  hasRecorded(type: VisualType, pageNumber: number): boolean;
  /** Whether the check has seen the page and found nothing. */
  isClean(type: VisualType, pageNumber: number): boolean;
  finish(): void;
}

export class VisualCheckRegistry {
  readonly #tasks = new Map<string, VisualCheckTask>();

  startVisualCheckTask({
    docId,
    parentSignal,
    pageNumbers,
  }: {
    docId: string;
    parentSignal?: AbortSignal;
    /** All when absent. The record of the others stays. */
    pageNumbers?: readonly number[];
  }): VisualCheckHandle {
    const earlier = this.#tasks.get(docId);
    earlier?.detachParent();
    const controllers = new Map(VISUAL_CHECK_TYPES.map((type) => [type, new AbortController()]));
    const abortAll = () => {
      for (const controller of controllers.values()) controller.abort(parentSignal?.reason);
    };
    if (parentSignal?.aborted) abortAll();
    else parentSignal?.addEventListener('abort', abortAll, { once: true });
    const task: VisualCheckTask = {
      active: true,
      matrix: pageNumbers && earlier ? withoutPages(earlier.matrix, pageNumbers) : { docId, types: {} },
      controllers,
      detachParent: () => parentSignal?.removeEventListener('abort', abortAll),
    };
    this.#tasks.set(docId, task);
    return handleOf(task, () => this.#tasks.get(docId) === task);
  }

  /** A copy. */
  getVisualCheckMatrix(docId: string): VisualCheckMatrix | undefined {
    return structuredClone(this.liveVisualCheckMatrix(docId));
  }

  /** The one into which the checks write. */
  liveVisualCheckMatrix(docId: string): VisualCheckMatrix | undefined {
    return this.#tasks.get(docId)?.matrix;
  }

  isVisualCheckActive(docId: string): boolean {
    return this.#tasks.get(docId)?.active ?? false;
  }

  visualCheckTypeSignal(docId: string, type: VisualType): AbortSignal | undefined {
    return this.#tasks.get(docId)?.controllers.get(type)?.signal;
  }

  resetVisualCheckType(docId: string, type: VisualType): void {
    this.#tasks.get(docId)?.controllers.set(type, new AbortController());
  }

  cancelVisualCheckTypes(
    docId: string,
    types: readonly VisualType[],
  ): { success: boolean; aborted: VisualType[]; notFound?: true } {
    const controllers = this.#tasks.get(docId)?.controllers;
    if (!controllers) return { success: false, aborted: [], notFound: true };
    for (const type of types) controllers.get(type)?.abort('visual-check-type-cancelled');
    const aborted = types.filter((type) => controllers.has(type));
    return { success: aborted.length > 0 || types.length === 0, aborted };
  }
}

function withoutPages(
  { docId, types }: VisualCheckMatrix,
  pageNumbers: readonly number[],
): VisualCheckMatrix {
  const kept: VisualCheckMatrix = { docId, types: {} };
  for (const type of VISUAL_CHECK_TYPES) {
    for (const [page, status] of Object.entries(types[type]?.pages ?? {}))
      if (!pageNumbers.includes(Number(page))) recordVisualPageStatus(kept, type, Number(page), status);
  }
  return kept;
}

function handleOf(task: VisualCheckTask, isCurrent: () => boolean): VisualCheckHandle {
  const { matrix } = task;
  const record = (type: VisualType, pageNumber: number, status: VisualPageStatus) => {
    if (isCurrent()) recordVisualPageStatus(matrix, type, pageNumber, status);
  };
  return {
    docId: matrix.docId,
    signalFor: (type) => (isCurrent() ? task.controllers.get(type)?.signal : undefined),
    ok: (type, page, hits) => record(type, page, { status: 'ok', hits: Math.max(0, Math.floor(hits) || 0) }),
    failed: (type, page, reasonCode = 'detect-error') =>
      record(type, page, { status: 'failed', reasonCode, hits: 0 }),
    skipped: (type, page, reasonCode) => record(type, page, { status: 'skipped', reasonCode, hits: 0 }),
    hasRecorded: (type, page) => !isCurrent() || matrix.types[type]?.pages[page] !== undefined,
    isClean(type, page) {
      const seen = isCurrent() ? matrix.types[type]?.pages[page] : undefined;
      return seen?.status === 'ok' && seen.hits === 0;
    },
    finish() {
      task.active = false;
      task.detachParent();
    },
  };
}
