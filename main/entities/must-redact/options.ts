/** What the caller knows about the layout behind a text. */
export interface StructuredTextOptions {
  /** Copied into every match. */
  pageNumber?: number;
  /** Offsets inside the text at which a new page begins. */
  pageStarts?: readonly number[];
  /** The caller's veto on a value that spans [start, end) across its layout; false drops the value. */
  canJoinStructuredValue?: (start: number, end: number) => boolean;
  /** Whether the text was written in traditional characters: numbers have other forms where these are used. */
  isTraditional?: boolean;
}

export interface MustRedactOptions extends StructuredTextOptions {
  /** Of the document, from callers outside the application: a "screenshot" needs less to count as a transfer receipt. */
  hint?: string;
}
