// How the text of a Markdown file that detection scans lies in its source. Workspaces store it, so the fields and
// their order are part of the file format. All offsets count UTF-16 code units, ends excluded.

/** A piece of the scanned text and the stretch of source that it comes from. */
export interface MarkdownSourceSegment {
  scanStart: number;
  scanEnd: number;
  sourceStart: number;
  sourceEnd: number;
  /** The characters are the same one for one, so that every part of the piece can be placed. */
  exact: boolean;
  /** What a short piece reads as that stands for its source as a whole: "&amp;", "<br>". */
  text?: string;
  /** Emphasis, strong and strikethrough spans around it, outermost first. */
  containerIds?: string[];
}

export type MarkdownRegionKind =
  'text' | 'table' | 'footnote' | 'link_label' | 'link_destination' | 'image_alt' | 'code' | 'frontmatter';

/** What one node of the syntax tree gives to the scanned text. */
export interface MarkdownRegion {
  id: string;
  kind: MarkdownRegionKind;
  nodeType: string;
  scanStart: number;
  scanEnd: number;
  sourceStart: number;
  sourceEnd: number;
  sourceMap: MarkdownSourceSegment[];
  containerSourceStart?: number;
  containerSourceEnd?: number;
  fallbackText?: string;
  referenceIdentifier?: string;
}

export interface MarkdownSyntaxContainer {
  id: string;
  nodeType: 'emphasis' | 'strong' | 'delete';
  sourceStart: number;
  sourceEnd: number;
  scanStart: number;
  scanEnd: number;
}

/** Embedded content that can't be checked and that the export removes. */
export interface MarkdownBlocker {
  id: string;
  kind: 'html' | 'image';
  nodeType: 'html' | 'image' | 'imageReference';
  sourceStart: number;
  sourceEnd: number;
  line: number;
  altText?: string;
  altScanStart?: number;
  altScanEnd?: number;
}

/** A name that only ties a note or a value to where it is used. Nobody is shown it, and the export writes a number. */
export interface MarkdownLabel {
  sourceStart: number;
  sourceEnd: number;
  /** The number. */
  text: string;
}

export interface MarkdownTableSegment {
  value: string;
  sourceStart: number;
  sourceEnd: number;
  scanStart: number;
  scanEnd: number;
  exact: boolean;
}

/** A stretch of table text; the scan offsets are -1 when none of it is scanned. */
export interface MarkdownTableText {
  text: string;
  sourceStart: number;
  sourceEnd: number;
  scanStart: number;
  scanEnd: number;
  segments: MarkdownTableSegment[];
}

export interface MarkdownTableCell extends MarkdownTableText {
  id: string;
  tableId: number;
  rowIndex: number;
  colIndex: number;
  rowSpan: number;
  colSpan: number;
  header: boolean;
  section: 'head' | 'body' | 'foot';
}

export interface MarkdownTable {
  id: string;
  tableId: number;
  /** 'drawn': with dashes, a grid or tabs, or in a code block. */
  format: 'gfm' | 'html' | 'drawn';
  sourceStart: number;
  sourceEnd: number;
  rowCount: number;
  colCount: number;
  cells: MarkdownTableCell[];
  caption?: MarkdownTableText;
}

export interface MarkdownSourceSidecar {
  schemaId: 'markdown-source';
  schemaVersion: 1;
  offsetEncoding: 'utf16-code-unit';
  encoding: 'utf8';
  hasBom: boolean;
  newline: 'mixed' | 'crlf' | 'lf' | 'none';
  trailingNewline: boolean;
  originalExtension: string;
  sourceSha256: string;
  sourceLength: number;
  scanTextSha256: string;
  regions: MarkdownRegion[];
  sourceMap: MarkdownSourceSegment[];
  syntaxContainers: MarkdownSyntaxContainer[];
  tables: MarkdownTable[];
  blockers: MarkdownBlocker[];
  frontmatter: { present: boolean; valid: boolean; errors: string[] };
  labels?: MarkdownLabel[];
  /** Missing where an earlier version left places out that no viewer shows. */
  readsAll?: true;
}
