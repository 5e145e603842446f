import { StrategyByMode } from './strategy-by-mode.ts';

/** Court documents, pleadings and contracts. */
export class LegalDocumentStrategy extends StrategyByMode {
  override readonly name = 'LegalDocumentStrategy';

  /** Has no list of names of its own. For callers outside the application. */
  getNarrativeEnhancer() {
    return { getDecisionLayer: () => ({ getNameBlacklist: () => new Set<string>() }) };
  }
}
