/*
 * Runs one detection strategy on a text, by its asynchronous method where it has one.
 */
import type { DetectionStrategy, StrategyContext } from '#main/engine/strategies/base-strategy.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { TextPdfRun } from '../text-pdf-run.ts';

export async function runStrategy(
  { options: { cancelSignal } }: TextPdfRun,
  strategy: DetectionStrategy,
  text: string,
  given: StrategyContext,
): Promise<PIIMatch[]> {
  // `given` is spread last, so a `cancelSignal` key of its own, even an undefined one, replaces
  // the run's.
  const context = { cancelSignal, ...given };
  return strategy.processAsync ? strategy.processAsync(text, context) : strategy.process(text, context);
}
