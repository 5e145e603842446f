/** An id made on the page: the prefix, the time in milliseconds and up to `length` random characters. */
export function pageId(prefix: string, length: number, now = Date.now()): string {
  const random = Math.random()
    .toString(36)
    .slice(2, 2 + length);
  return `${prefix}_${now}_${random}`;
}
