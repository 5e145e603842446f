import { lazily } from '#main/base/lazily.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { chosenDetectionMode } from '../detection-mode.ts';
import { RuleStrategy } from '../rule-mode/strategies/rule-strategy.ts';
import { BaseStrategy, type StrategyContext } from './base-strategy.ts';

/** Reads each text in the mode that the environment names at that moment. With the model all kinds are read alike. */
export class StrategyByMode extends BaseStrategy {
  readonly #withModel: BaseStrategy;
  readonly #rules: () => BaseStrategy;

  constructor(withModel = new BaseStrategy(), createRules: () => BaseStrategy = () => new RuleStrategy()) {
    super();
    this.#withModel = withModel;
    this.#rules = lazily(createRules);
    // Some start the model, which takes a while.
    if (chosenDetectionMode() === 'rules') this.#rules();
  }

  override process(text: string, context?: StrategyContext): PIIMatch[] {
    return this.#chosen().process(text, context);
  }

  override processAsync(text: string, context?: StrategyContext): Promise<PIIMatch[]> {
    return this.#chosen().processAsync(text, context);
  }

  /** Of rule mode. */
  override applyTypeSpecificRules(text: string): PIIMatch[] {
    return this.#rules().applyTypeSpecificRules(text);
  }

  #chosen(): BaseStrategy {
    return chosenDetectionMode() === 'rules' ? this.#rules() : this.#withModel;
  }
}
