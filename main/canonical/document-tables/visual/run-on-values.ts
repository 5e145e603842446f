// Where a page has no ruled table, what looks like one cell may hold a value and the beginning of the next line:
// www.example.com and Total, 01234567 and 2020, the year of a date. The text has found the value by itself.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';

/** Each takes the value out of what was read in the cell. */
const RUN_ON: readonly RegExp[] = [
  /^(?<value>.+\.(?:com|net|org|cn))[A-Z][A-Za-z]*$/,
  /[A-Za-z](?<value>www\..+)$/,
  /^(?<value>\d{7,12})(?:19|20)\d\d$/,
];

export function withoutRunOnValues(
  inTables: readonly PIIMatch[],
  inText: readonly PIIMatch[],
): readonly PIIMatch[] {
  const known = new Set(inText.map(({ original }) => withoutSpace(original)));
  return inTables.filter(({ original }) => {
    const read = withoutSpace(original);
    return !RUN_ON.some((pattern) => known.has(pattern.exec(read)?.groups?.value ?? ''));
  });
}
