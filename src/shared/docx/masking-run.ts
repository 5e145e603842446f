// What the application and the program that masks Word documents tell each other.

/** One reviewed finding. */
export interface DocxMaskEntity {
  text?: string;
  original?: string;
  pseudonym?: string;
  masked?: string;
  type?: string;
  region?: string;
  meta?: Record<string, unknown>;
}

export type CommentHandlingMode = 'keep' | 'remove' | 'anonymize';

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

export interface OcrFallbackReport {
  unavailable: boolean;
  /** Pictures that needed OCR and got none. */
  failedImages: number;
  reason: string | null;
}
