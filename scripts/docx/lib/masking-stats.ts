/** The counts that a successful run answers. */
export interface DocxMaskStats {
  total_replacements: number;
  cross_run_replacements: number;
  normalized_replacements: number;
  paragraphs_processed: number;
  tables_processed: number;
  headers_footers_processed: number;
  entities_count: number;
  not_found: string[];
  fuzzy_matches: number;
  hyperlinks_removed: number;
  note_replacements: number;
  images_processed?: number;
  image_redactions?: number;
  /** Pictures that went out as they are without anybody having read them. */
  images_unexamined?: number;
}

/** One replacement as it was made: what was written, and the text of the document that it replaced. */
export interface ReplacementOccurrence {
  token: string;
  original: string;
}

export function newStats(entityCount: number): DocxMaskStats {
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
