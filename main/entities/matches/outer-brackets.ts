import { entityTypeRecord } from '#shared/entities/entity-type.ts';
import { withoutUnpairedBrackets } from '#shared/entities/identity-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isWantedByUser } from '#shared/user-rules/forced-finding.ts';

/** A detector that takes the end of （以下简称阿芝服装店） along would have the bracket masked with the name. */
export function withoutOuterBrackets(match: PIIMatch): PIIMatch {
  const { type, original, position, meta } = match;
  // What has boxes is masked by these, and a cell has offsets of its own.
  const isPlacedByText = !meta.bbox && !match.bbox && meta.cellTextStart === undefined;
  if (!isPlacedByText || entityTypeRecord(type).kind !== 'words' || isWantedByUser(match)) return match;
  const name = withoutUnpairedBrackets(original);
  if (name === original || name === '') return match;
  const start = position.start + original.indexOf(name);
  return {
    ...match,
    original: name,
    position: { start, end: start + name.length },
  };
}
