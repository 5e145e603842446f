// For callers outside the application, which reads these documents as any other text.
import { StrategyByMode } from './strategy-by-mode.ts';

/** Court documents, pleadings and contracts. */
export class LegalDocumentStrategy extends StrategyByMode {
  override readonly name = 'LegalDocumentStrategy';

  /** Has no list of names of its own. */
  getNarrativeEnhancer() {
    return { getDecisionLayer: () => ({ getNameBlacklist: () => new Set<string>() }) };
  }
}
