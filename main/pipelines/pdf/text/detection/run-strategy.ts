import type { DetectionStrategy, StrategyContext } from '#main/engine/strategies/base-strategy.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { TextPdfRun } from '../text-pdf-run.ts';

export async function runStrategy(
  { fileName, options }: TextPdfRun,
  strategy: DetectionStrategy,
  text: string,
  given: StrategyContext,
): Promise<PIIMatch[]> {
  const { hint, cancelSignal } = options;
  const context = { fileName, fullText: text, routeHint: hint, cancelSignal, ...given };
  return strategy.processAsync ? strategy.processAsync(text, context) : strategy.process(text, context);
}
