/** What stands around a token, by which its place is known again in a document that was edited. */
export interface PlaceContext {
  before: string;
  after: string;
}

const REACH = 40;
const LENGTH = 6;
/** Layout and Markdown signs come and go. */
const NOT_WRITTEN = /[^\p{L}\p{N}]+/gu;

export function contextOf(text: string, start: number, end: number): PlaceContext {
  const before = text.slice(Math.max(0, start - REACH), start);
  const after = text.slice(end, end + REACH);
  return {
    before: before
      .slice(before.lastIndexOf('\n') + 1)
      .replace(NOT_WRITTEN, '')
      .slice(-LENGTH),
    after: after.split('\n', 1)[0].replace(NOT_WRITTEN, '').slice(0, LENGTH),
  };
}
