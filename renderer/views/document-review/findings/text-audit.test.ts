import { expect, test } from 'vitest';
import { missedFinding, pictureSpotOf } from './missed-findings.ts';
import {
  buildEntityTextAuditCoverageIndex,
  collectPictureMatches,
  findEntityTextAuditCoveringEntity,
} from './text-audit.ts';

test('a text is found in a picture however it is written there, and covered only where it is written alike', () => {
  const lines = [{ text: 'Acme与ACME、Acme', bbox: [], confidence: 1 }];
  const picture = { path: 'word/media/1.png', width: 9, height: 9, lines, fullText: lines[0].text };
  const matches = collectPictureMatches({ text: '', markdown: null, pictures: [picture] }, 'acme');
  expect(matches.map(({ text, occurrence }) => [text, occurrence])).toEqual([
    ['Acme', 0],
    ['ACME', 0],
    ['Acme', 1],
  ]);
  const first = missedFinding('1', pictureSpotOf(matches[0]), 'org_name');
  const covering = matches.map(
    (match) =>
      findEntityTextAuditCoveringEntity(match, 'org_name', 'acme', buildEntityTextAuditCoverageIndex([first]))
        ?.kind,
  );
  expect(covering).toEqual(['same', undefined, undefined]);
});
