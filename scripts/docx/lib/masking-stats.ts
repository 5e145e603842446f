/*
 * Makes the blank tally of a masking run: the entity count is given, all other counts start at
 * zero.
 */
import type { DocxMaskStats } from '#shared/docx/masking-run.ts';

export function newStats(entityCount: number): DocxMaskStats {
  // Each call makes a new object and a new list, so runs share no counts.
  return {
    total_replacements: 0,
    cross_run_replacements: 0,
    normalized_replacements: 0,
    paragraphs_processed: 0,
    tables_processed: 0,
    headers_footers_processed: 0,
    entities_count: entityCount,
    not_found: [],
    fuzzy_matches: 0,
    hyperlinks_removed: 0,
    note_replacements: 0,
  };
}
