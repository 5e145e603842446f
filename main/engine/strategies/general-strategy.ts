/*
 * Hands the base class an optional strategy that reads with the model, and a function that makes
 * new general rules.
 */
import { GeneralRules } from '../rule-mode/strategies/general-rules.ts';
import type { BaseStrategy } from './base-strategy.ts';
import { StrategyByMode } from './strategy-by-mode.ts';

/** Texts of no known kind. */
export class GeneralStrategy extends StrategyByMode {
  override readonly name = 'GeneralStrategy';

  constructor(withModel?: BaseStrategy) {
    super(withModel, () => new GeneralRules());
  }
}
