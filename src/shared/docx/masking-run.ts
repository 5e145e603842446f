// What the application and the program that masks Word documents tell each other.

import type { PIIMatchMeta } from '../entities/pii-match.ts';
import type { Rect } from '../geometry/boxes.ts';

/** One reviewed finding. */
export interface DocxMaskEntity {
  text?: string;
  original?: string;
  pseudonym?: string;
  masked?: string;
  type?: string;
  region?: string;
  meta?: PIIMatchMeta;
}

/** The regions that the reviewed text doesn't tell apart. A finding with the region "main" belongs to all three. */
export const MAIN_TEXT_REGIONS: readonly string[] = ['body', 'table', 'textbox'];

/** A place of the reviewed text, told by its line. Line and offsets are those of the folded text. */
export interface LinePlace {
  line: string;
  /** Which of the lines with this text, from 0, and how many there are. */
  nth: number;
  lineCount: number;
  start: number;
  end: number;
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
  /** The other pictures that are large enough to say something. The run looks in them for confirmed texts at most. */
  images_shown?: ShownPicture[];
  images_cropped?: CroppedPicture[];
  hidden_data_removed?: HiddenDataKind[];
  /** Embedded files that could not be searched and lost their content for it. */
  files_emptied?: number;
  /** Places that were to stay readable and could not be found. */
  kept_places_missed?: number;
  /** The hosts to which links still lead. No page shows them. */
  sites_linked?: string[];
}

export interface ShownPicture {
  /** The archive entry. */
  path: string;
  /** The run has read it and found no text worth a review. */
  isTextless?: boolean;
}

/** What is left of a picture that has lost what was cropped off it, in its stored pixels. */
export interface CroppedPicture extends Rect {
  /** The archive entry. */
  path: string;
}

/** What no page shows, and so nobody reviews. */
export type HiddenDataKind =
  | 'properties'
  | 'descriptions'
  | 'custom-data'
  | 'contact-links'
  | 'local-paths'
  | 'revisions'
  /** What a program fetches or starts by itself when it opens the file. */
  | 'live-content'
  /** Pictures that a page showed and that lay elsewhere: only their frames are left. */
  | 'linked-pictures'
  /** What was cropped off pictures, in which it was still stored. */
  | 'cropped-pictures'
  /** Choices of forms, index entries, the names of styles and bookmarks. */
  | 'unshown-texts'
  | 'fonts';

/** What a Word file holds that detection doesn't read, by number. */
export interface UnexaminedContent {
  /** Workbooks behind charts, objects and attachments. Confirmed findings are masked in them; nothing else is. */
  embeddedFiles: number;
  /** The labels of charts are read, the values that they draw are not. */
  chartsWithNumbers: number;
}

export type DocxPlace = 'body' | 'header_footer' | 'footnote' | 'endnote' | 'comment' | 'drawing' | 'hidden';

/** A confirmed finding that can still be read in the written file. */
export interface UnmaskedFinding {
  type: string;
  text: string;
  /** "page": of a PDF, or the picture that was reviewed. */
  place: DocxPlace | 'picture' | 'page';
  count: number;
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

/** A masked Word file as Markdown. */
export interface ConvertedWordFile {
  markdown: string;
  durationMs: number;
  /** The most memory that the program took. */
  peakRssBytes: number;
}
