import { BaseStrategy } from './base-strategy.ts';

/** Court documents, pleadings and contracts. */
export class LegalDocumentStrategy extends BaseStrategy {
  override readonly name = 'LegalDocumentStrategy';

  /** Asked for by the name recomposition; this kind of document has no list of its own. */
  getNarrativeEnhancer() {
    return { getDecisionLayer: () => ({ getNameBlacklist: () => new Set<string>() }) };
  }
}
