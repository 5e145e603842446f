/*
 * Runs a finding in the body, one on a comment line and one in a picture through withCopiedUnits,
 * and compares which originals are left for two choices of removed regions.
 */
import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';
import { withCopiedUnits } from './copied-units.ts';

test('what was added in a picture goes with the pictures, and not because it has no place in the text', () => {
  const originalText = '见图。\n[批注] 李敏霞';
  const at = (start: number, original: string, region?: string): PIIMatch => {
    const position = { start, end: start + original.length };
    return { type: 'other', original, masked: '*', position, confidence: 1, meta: { region } };
  };
  // The text has 12 characters, so the third finding starts at 13, behind its end. No blanked line
  // can drop it, only its region.
  const matches = [at(0, '见图'), at(9, '李敏霞'), at(originalText.length + 1, '青藤橙禾', 'image_ocr')];
  const copied = (removedRegions: string[]) =>
    withCopiedUnits({ originalText, matches, removedRegions } as unknown as MarkdownExportRequest).matches;
  expect(copied(['comment']).map(({ original }) => original)).toEqual(['见图', '青藤橙禾']);
  expect(copied(['comment', 'image_ocr']).map(({ original }) => original)).toEqual(['见图']);
});
