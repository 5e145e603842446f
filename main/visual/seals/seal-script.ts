// What the seal script says, and one run of it.
import { runProcess } from '#main/base/child-process.ts';
import { clearTaskTimeout, setTaskTimeout } from '#main/base/task-power-state.ts';
import { environment } from '#platform/environment.ts';
import { TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import { CodedError } from '#shared/errors.ts';
import { type Fields, fieldsOf } from '#shared/unknown-values.ts';
import type { ScoredBox } from '../box-overlap.ts';
import type { SealColor } from './seal-ink.ts';

export const SEAL_PROGRESS_PREFIX = 'SEAL_BATCH_PROGRESS ';

/** The review page and text recognition need the other cores. */
const SCRIPT_ENV = { OMP_NUM_THREADS: '1', OPENBLAS_NUM_THREADS: '1', MKL_NUM_THREADS: '1' };

/** In whole pixels of the image. */
export interface ScriptSeal extends ScoredBox {
  color: SealColor;
  shape: 'circle' | 'ellipse' | 'rect';
  method: 'hough' | 'color_seg';
}

export interface SealScript {
  path: string;
  /** How long it may go on without finishing a page. */
  stallMs: number;
}

export interface SealManifestEntry {
  pageNumber: number;
  imagePath: string;
  width: number;
  height: number;
}

function recordIn(json: string): Fields {
  try {
    return fieldsOf(JSON.parse(json));
  } catch {
    return {};
  }
}

function echo(line: string): void {
  if (environment.DEBUG_MASK === '1') process.stderr.write(`${line}\n`);
}

/** Nothing when the script failed or took too long. */
export async function runOnImage(script: SealScript, imagePath: string): Promise<ScriptSeal[] | undefined> {
  const { stdout } = await runProcess(process.execPath, [script.path, imagePath], {
    env: SCRIPT_ENV,
    limitMs: script.stallMs,
    stderr: { onLine: echo },
  });
  const { success, seals } = recordIn(stdout.toString());
  return success === true && Array.isArray(seals) ? seals : undefined;
}

function progressIn(line: string): Record<'pageNumber' | 'processed' | 'total', number> | undefined {
  if (!line.startsWith(SEAL_PROGRESS_PREFIX)) return undefined;
  const record = recordIn(line.slice(SEAL_PROGRESS_PREFIX.length));
  const numbers = [record.pageNumber, record.processed, record.total];
  if (!numbers.every(Number.isInteger)) return undefined;
  const [pageNumber, processed, total] = numbers as number[];
  return pageNumber > 0 && processed <= total ? { pageNumber, processed, total } : undefined;
}

/** The seals of every page that the script has searched: of none when it failed. */
export async function runOnManifest(
  script: SealScript,
  manifest: { path: string; size: number },
  onPage: (pageNumber: number, processed: number) => void,
  cancelSignal?: AbortSignal,
): Promise<Map<number, ScriptSeal[]>> {
  const stall = new AbortController();
  const armGuard = () => setTaskTimeout(() => stall.abort(), script.stallMs);
  let guard = armGuard();
  let counted = 0;
  const onLine = (line: string) => {
    const progress = progressIn(line.trim());
    if (!progress) return echo(line);
    if (progress.total !== manifest.size || progress.processed <= counted) return;
    counted = progress.processed;
    clearTaskTimeout(guard);
    guard = armGuard();
    try {
      onPage(progress.pageNumber, counted);
    } catch {
      // A listener's trouble is no reason to lose the seals.
    }
  };
  const { ending, stdout } = await runProcess(
    process.execPath,
    [script.path, '--batch-manifest', manifest.path],
    {
      env: SCRIPT_ENV,
      signal: cancelSignal ? AbortSignal.any([cancelSignal, stall.signal]) : stall.signal,
      stderr: { onLine },
    },
  );
  clearTaskTimeout(guard);
  throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
  if (ending === 'cancelled') {
    throw new CodedError('SEAL_BATCH_STALLED', '印章检查长时间没有进展，请重试；现有审查结果已保留');
  }
  const { success, pages } = recordIn(stdout.toString());
  if (success !== true || !Array.isArray(pages)) return new Map();
  return new Map(pages.map(({ pageNumber, seals }) => [pageNumber, seals]));
}
