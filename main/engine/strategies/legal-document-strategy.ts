// For callers outside the application, which reads these documents as any other text.
import { BaseStrategy } from './base-strategy.ts';

/** Court documents, pleadings and contracts. */
export class LegalDocumentStrategy extends BaseStrategy {
  override readonly name = 'LegalDocumentStrategy';

  /** Has no list of names of its own. */
  getNarrativeEnhancer() {
    return { getDecisionLayer: () => ({ getNameBlacklist: () => new Set<string>() }) };
  }
}
