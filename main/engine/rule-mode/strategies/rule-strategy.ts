import { amountWork } from '#main/engine/amounts/contract-amounts.ts';
import { namesInTextWork } from '#main/engine/names/reading.ts';
import {
  BaseStrategy,
  inTurns,
  type StrategyContext,
  withoutIdentifiers,
} from '#main/engine/strategies/base-strategy.ts';
import { structuredPiiWork } from '#main/entities/formatting-scan.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { doAtOnce, type LongWork } from '#shared/long-work.ts';
import { GUESSED_NAMES } from '../guesses/guessed-names.ts';

/** Personal data, amounts and names, all by rules. */
export class RuleStrategy extends BaseStrategy {
  override readonly name: string = 'RuleStrategy';

  override process(text: string, context: StrategyContext = {}): PIIMatch[] {
    return doAtOnce(this.#read(text, context));
  }

  override processAsync(text: string, context: StrategyContext = {}): Promise<PIIMatch[]> {
    return inTurns(this.#read(text, context), context);
  }

  *#read(text: string, context: StrategyContext): LongWork<PIIMatch[]> {
    const found = this.deduplicateMatches(yield* this.findByRules(text, context));
    yield;
    return yield* namesInTextWork(text, found, context, GUESSED_NAMES);
  }

  protected *findByRules(text: string, context: StrategyContext): LongWork<PIIMatch[]> {
    const structured = yield* structuredPiiWork(text, context);
    const amounts = yield* amountWork(withoutIdentifiers(text, structured));
    return [...structured, ...amounts, ...this.applyTypeSpecificRules(text)];
  }
}
