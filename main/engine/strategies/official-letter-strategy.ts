/*
 * Hands the base class an optional strategy that reads with the model, and a function that makes
 * new letter rules.
 */
import { OfficialLetterRules } from '../rule-mode/strategies/official-letter-rules.ts';
import type { BaseStrategy } from './base-strategy.ts';
import { StrategyByMode } from './strategy-by-mode.ts';

export class OfficialLetterStrategy extends StrategyByMode {
  override readonly name = 'OfficialLetterStrategy';

  constructor(withModel?: BaseStrategy) {
    super(withModel, () => new OfficialLetterRules());
  }
}
