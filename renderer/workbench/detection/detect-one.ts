// One document's run: the request, what streams back meanwhile, and the result.
import type { DesensitizationProgressEvent } from '#bridge/contract/detection.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { clamp } from '#shared/numbers.ts';
import type { BatchItem } from '../documents/batch-item.ts';
import { type ChoiceId, filterToEnabledTypes } from '../documents/entity-choices.ts';
import { keepOpenChecks } from '../documents/unchecked-parts.ts';
import type { DetectionReader } from '../kinds/readers/detection-reader.ts';
import { detectOnly, type ItemRequest } from './requests.ts';
import { startStallWatchdog } from './stall-watchdog.ts';
import { trimEntityText } from './trim-entity-text.ts';

export interface DetectionRun {
  item: BatchItem;
  reader: DetectionReader;
  request: ItemRequest;
  typeIds: readonly ChoiceId[];
  /** Once it has fired, the record is not written any more. */
  signal: AbortSignal;
  givesUpWhenSilent: boolean;
  onPercent(percent: number): void;
  /** Provisional: the result may take some of them back. */
  onFindings(matches: PIIMatch[]): void;
}

function percentOf({ percent, currentPage, totalPages }: DesensitizationProgressEvent): number | undefined {
  if (percent !== undefined) return clamp(Math.round(percent), 0, 100);
  if (currentPage === undefined || !totalPages) return undefined;
  return clamp(Math.floor((currentPage / totalPages) * 100), 0, 100);
}

/** Fills the record and answers the final findings. */
export async function detectOne(run: DetectionRun): Promise<PIIMatch[]> {
  const { item, reader, request, typeIds } = run;
  const watchdog = run.givesUpWhenSilent ? startStallWatchdog() : null;
  const signal = watchdog ? AbortSignal.any([run.signal, watchdog.signal]) : run.signal;
  const wanted = (matches: PIIMatch[]) => filterToEnabledTypes(matches, typeIds).map(trimEntityText);

  function hear(event: { requestId?: string }, take: () => PIIMatch[] | null): void {
    if (event.requestId !== request.requestId || signal.aborted) return;
    watchdog?.markProgressSignal();
    const matches = take();
    if (matches) run.onFindings(wanted(matches));
  }

  const { onProgress, onPageProcessed } = pelno().desensitization;
  const subscriptions = [
    onProgress((_, event) =>
      hear(event, () => {
        if (event.type === 'heartbeat') return null;
        const percent = percentOf(event);
        if (percent !== undefined) run.onPercent(percent);
        item.streamStage = event.stage ?? '';
        return reader.takeProgress(item, event);
      }),
    ),
    onPageProcessed((_, event) => hear(event, () => reader.takePage(item, event))),
  ];
  try {
    const result = await detectOnly(request, signal);
    signal.throwIfAborted();
    item.missingRulePacks = result.missingRulePacks ?? [];
    item.hasOnlyRules = result.hasOnlyRules === true;
    const matches = wanted(reader.takeResult(item, result, request));
    await keepOpenChecks(item);
    return matches;
  } finally {
    for (const unsubscribe of subscriptions) unsubscribe();
    watchdog?.stop();
  }
}
