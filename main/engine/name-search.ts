import { codedError } from '#shared/errors.ts';
import { NER_UNAVAILABLE_TEXT } from './ner/ner-direct.ts';

/** How one task looks for names. */
export interface NameSearch {
  /** The rules will do when the name model fails. */
  acceptsRulesAlone: boolean;
  /** That has happened: names may have been missed. */
  hasOnlyRules: boolean;
}

/**
 * For the end of a task. Its tables are read beside its text, and go on with what the rules find when the model fails: that
 * is only noted meanwhile.
 */
export function assertNamesSearched({ acceptsRulesAlone, hasOnlyRules }: NameSearch): void {
  if (hasOnlyRules && !acceptsRulesAlone) throw codedError('NER_UNAVAILABLE', NER_UNAVAILABLE_TEXT);
}
