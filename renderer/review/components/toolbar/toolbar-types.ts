export type SearchScope = 'all' | 'in' | 'out';
export type DrawMode = 'rect' | 'circle' | 'batch' | '';
export type VisualCheckKey = 'seal' | 'signature' | 'fingerprint' | 'qr_code' | 'face';

/** What an export takes out of the document. */
export interface ExportElementsState {
  headerFooter: boolean;
  watermark: boolean;
  /** Missing counts as "remove". */
  annotation?: 'remove' | 'keep';
}

/** An entry disables its element; the text is the reason. */
export type ExportElementsDisabled = Partial<Record<keyof ExportElementsState, string>>;

export interface ToolbarStatusResult {
  kind: 'loading' | 'success' | 'warning' | 'error';
  text: string;
  /** The text of an undo button. */
  actionLabel?: string;
}
