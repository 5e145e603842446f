/*
 * Tests that a text which a page holds twice in one place reaches the masked copy once. Each test
 * builds a one-page document from lines with a role and a rectangle, passes it through
 * withoutSecondReadings, and hands the result to assertPdfTextAnchors, whose output is the copy
 * that is compared.
 */
import { expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { assertPdfTextAnchors } from '../export-prechecks.ts';
import { withoutSecondReadings } from './pdf-second-readings.ts';

const LINE = '甲方张三签订本合同。';
const place = { x: 60, y: 100, width: 200, height: 12 };

function pdfOf(...lines: [text: string, sourceRole: string, rect?: typeof place][]) {
  const text = lines.map(([line]) => line).join('\n');
  let end = -1;
  const units = lines.map(([line, sourceRole, rect = place], order) => {
    const globalStart = end + 1;
    end = globalStart + line.length;
    const anchors = [
      { anchorId: '', status: 'ok', coordinateSpace: 'pdf_text', pageNumber: 1, rects: [rect] },
    ];
    const structure = { pdf: { sourceRole } };
    return {
      unitId: `u${order}`,
      order,
      text: line,
      globalStart,
      globalEnd: end,
      pageNumber: 1,
      structure,
      anchors,
    };
  });
  const document = {
    text,
    units,
    extractionMeta: {},
    fileType: 'pdf',
  } as unknown as CanonicalDocumentSidecar;
  return { text, document };
}

/**
 * LINE has ten characters on a width of 200, so 20 for each: the name at offset 2 takes x 100 to
 * 140.
 */
const NAME_BOX = { x: 100, y: 100, width: 40, height: 12, pageNumber: 1 };

function nameAt(start: number): PIIMatch {
  const position = { start, end: start + 2 };
  const meta = { bbox: NAME_BOX };
  return { type: 'name_cn', original: '张三', masked: '张*', position, pageNumber: 1, confidence: 1, meta };
}

// The first and last case repeat text and place exactly. The misread picture differs in its first
// character, yet 7 of its 8 character pairs are in the line, which is more than half.
it.each([
  ['bold letters that are drawn twice', LINE, 'body'],
  ['a picture over the line that was read too', '申方张三签订本合同', 'uncertain_ocr'],
  ['a link that repeats its address', LINE, 'annotation'],
])('a copy does not show the masked text again for %s', (_case, again, sourceRole) => {
  const elsewhere = { ...place, y: 300 };
  const { text, document } = pdfOf(
    [LINE, 'body'],
    [again, sourceRole],
    ['张三到场。', sourceRole, elsewhere],
  );
  // Review leaves one finding for a place, and it may be the one in the text that goes.
  for (const from of [0, LINE.length]) {
    // The search from 0 finds the name at 2, in the line that stays. From 10 it finds the one at
    // 13, in the line that is blanked, so the mask has to come from NAME_BOX.
    const found = nameAt(text.indexOf('张三', from));
    const once = withoutSecondReadings({ text, document, matches: [found] });
    expect(once.text).toHaveLength(text.length);
    const masked = assertPdfTextAnchors(once.text, once.document, once.matches);
    expect(masked.replace(/\s+/g, '\n')).toBe('甲方张*签订本合同。\n张三到场。');
  }
});

it('of a reading that resembles no other nothing is written that lies under a mask', () => {
  // None of the reading's pairs occur in the line, so it isn't dropped as a repeat. Its characters
  // at offsets 2 and 3 lie under NAME_BOX and have to be masked there as well.
  const { text, document } = pdfOf([LINE, 'body'], ['由万弓二笠汀木台问囗', 'uncertain_ocr']);
  const once = withoutSecondReadings({ text, document, matches: [nameAt(2)] });
  const masked = assertPdfTextAnchors(once.text, once.document, once.matches);
  expect(masked).toBe('甲方张*签订本合同。由万**笠汀木台问囗');
});
