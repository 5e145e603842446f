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

/** Why something can't be done now, in the words of its tooltip. Nothing, or an empty text: it can. */
export type BlockedBy<Key extends string> = Readonly<Partial<Record<Key, string>>>;

export interface SearchTool {
  isOpen: boolean;
  query: string;
  placeholder?: string;
  isSearching?: boolean;
  /** What wasn't searched, for example. */
  notice?: string;
  scope: SearchScope;
  /** The hits of each scope. */
  counts: Readonly<Record<SearchScope, number>>;
  /** Of the current hit within the scope, counted from 1; 0 when it isn't in it. */
  position: number;
  open(): void;
  close(): void;
  clear(): void;
  setQuery(query: string): void;
  step(by: 1 | -1): void;
  setScope(scope: SearchScope): void;
}

/** What a review offers in its toolbar. What is missing isn't shown. */
export interface ReviewTools {
  zoom: {
    percent: number;
    blockedBy: BlockedBy<'in' | 'out' | 'reset'>;
    by(steps: 1 | -1): void;
    reset(): void;
  };
  search: SearchTool;
  pages?: {
    current: number;
    /** 0 hides the counter. */
    total: number;
    deletedCount: number;
    blockedBy: BlockedBy<'rotate' | 'remove' | 'restore'>;
    goTo(page: number): void;
    refuse(message: string): void;
    rotate(): void;
    remove(): void;
    /** Shows those that were deleted. */
    restore(): void;
  };
  /** Looks for seals, faces and the like in the whole document. */
  checks?: { blockedBy: BlockedBy<VisualCheckKey>; run(key: VisualCheckKey): void };
  elements?: {
    state: ExportElementsState;
    blockedBy: BlockedBy<keyof ExportElementsState>;
    /** Missing where all of them are blocked. */
    set?(state: ExportElementsState): void;
  };
  /** Masks what recognition has missed. */
  adding?: {
    blockedBy?: string;
    typeText(): void;
    addHit?(): void;
    addAllHits?(): void;
    drawMode?: DrawMode;
    drawRect?(): void;
    drawCircle?(): void;
    /** Reads the amounts in a region. */
    drawBatch?(): void;
    undoBatch?: { blockedBy: string; run(): void };
    cancelDrawing?(): void;
  };
}

export interface ToolbarStatusResult {
  kind: 'loading' | 'success' | 'warning' | 'error';
  text: string;
  /** Gives the message a button. */
  undo?(): unknown;
  undoLabel?: string;
}
