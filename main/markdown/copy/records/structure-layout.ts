// What a page is made of, as its Markdown is expected to show it.
export type StructureBlockKind = 'title' | 'heading' | 'field' | 'list' | 'paragraph' | 'table';

export interface StructureLayoutCell {
  rowIndex: number;
  colIndex: number;
  rowSpan: number;
  colSpan: number;
  unitIds: string[];
  /** As of a block. */
  label?: string;
}

export interface StructureLayoutTable {
  rowCount: number;
  colCount: number;
  cells: StructureLayoutCell[];
}

export interface StructureLayoutBlock {
  /** "page-3-block-0" */
  blockId: string;
  pageNumber: number;
  kind: StructureBlockKind;
  unitIds: string[];
  /** A table drawn with bars in plain text. */
  virtualColumnCount?: number;
  headingLevel?: number;
  table?: StructureLayoutTable;
  /** A plain line as it was reviewed, on a page whose layout would tell its texts in another order. */
  isReviewedLine?: boolean;

  // Word files, which count their clauses and whose tables run over their pages
  /** "第三条", "•": stands before the text, but not in it. */
  label?: string;
  sourceTableId?: string;
  repeatedHeader?: boolean;
  splitTableRow?: boolean;
}
