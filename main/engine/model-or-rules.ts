// Without the name model many names are missed, so a task ends when it fails. Whoever reviews the document is better
// served with what the rules find, as long as he is told.

import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codeOf } from '#shared/errors.ts';
import type { NameSearch } from './name-search.ts';
import { readByRulesAlone } from './rule-mode/rule-mode.ts';
import { BaseStrategy, type StrategyContext } from './strategies/base-strategy.ts';

const MODEL_FAILURES: readonly unknown[] = ['NER_UNAVAILABLE', 'NER_WINDOW_FAILED'];

export class ModelOrRules extends BaseStrategy {
  readonly #search: NameSearch;
  /** Where memory is short, each further start of the model would end the same way. */
  #hasGivenUp = false;

  constructor(search: NameSearch) {
    super();
    this.#search = search;
  }

  override async processAsync(text: string, context: StrategyContext = {}): Promise<PIIMatch[]> {
    const search = this.#search;
    if (!this.#hasGivenUp) {
      try {
        return await super.processAsync(text, context);
      } catch (error) {
        if (!search.acceptsRulesAlone || !MODEL_FAILURES.includes(codeOf(error))) throw error;
        this.#hasGivenUp = true;
        search.hasOnlyRules = true;
      }
    }
    return readByRulesAlone(text, context);
  }
}
