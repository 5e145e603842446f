/** The entries of one type, as a list shows them. */
export interface TypeGroup<Entry extends { key: string }> {
  type: string;
  label: string;
  entries: readonly Entry[];
  /** Also of those that are listed elsewhere. */
  count: number;
}
