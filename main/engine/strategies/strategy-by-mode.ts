import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { chosenDetectionMode } from '../detection-mode.ts';
import { RuleStrategy } from '../rule-mode/strategies/rule-strategy.ts';
import { BaseStrategy, type StrategyContext } from './base-strategy.ts';

/** Reads each text in the mode that the environment names at that moment. */
export class StrategyByMode extends BaseStrategy {
  readonly #withModel: BaseStrategy;
  readonly #byRules: () => BaseStrategy;

  constructor(withModel = new BaseStrategy(), byRules: () => BaseStrategy = () => new RuleStrategy()) {
    super();
    this.#withModel = withModel;
    this.#byRules = byRules;
  }

  override process(text: string, context?: StrategyContext): PIIMatch[] {
    return this.#chosen().process(text, context);
  }

  override processAsync(text: string, context?: StrategyContext): Promise<PIIMatch[]> {
    return this.#chosen().processAsync(text, context);
  }

  #chosen(): BaseStrategy {
    return chosenDetectionMode() === 'rules' ? this.#byRules() : this.#withModel;
  }
}
