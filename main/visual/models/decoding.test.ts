/*
 * Feeds hand-made model answers to the face and mark decoders and checks the boxes and lists that
 * come out, so no model has to run. For faces, a single cell is filled in and followed back to
 * image pixels. For marks, marksOf builds one query and a dotted page, and decodeMarks sorts it by
 * probability, place, size and ink. The last test passes its result on to SignatureSealDetector.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { Rect } from '#shared/geometry/boxes.ts';
import { decodeFaces, letterboxOf } from './face-detector.ts';
import { decodeMarks } from './mark-decoding.ts';
import { SignatureSealDetector } from './signature-seal-detector.ts';

// Without this, the review band that one test switches on would stay on for the tests after it.
afterEach(() => vi.unstubAllEnvs());

test('a face goes back from the letterbox to its image', () => {
  // At side 640 and stride 32 there are 20 columns, so cell 210 is column 10, row 10, and its four
  // box values start at 840. The other strides are absent and get skipped.
  const facesAt = (objectScore: number) => {
    const [cls_32, obj_32, bbox_32] = [400, 400, 1600].map((length) => new Float32Array(length));
    cls_32[210] = 0.9;
    obj_32[210] = objectScore;
    bbox_32.set([0, 0, Math.LN2, Math.LN2], 840);
    return decodeFaces(
      { cls_32, obj_32, bbox_32 },
      letterboxOf({ width: 1280, height: 640 }, 640),
      0.6,
      0.05,
    );
  };
  // The scale is 0.5 and padY 160: the centre is 320 / 0.5 = 640 across and (320 - 160) / 0.5 =
  // 320 down. The side is 2 * 32 / 0.5 = 128, and padding adds 6.4 all round.
  expect(facesAt(0.41)).toMatchObject([{ x: 570, y: 250, width: 141, height: 141 }]);
  // The root of 0.9 * 0.39 is 0.592, just under 0.6, where 0.41 gives 0.607.
  expect(facesAt(0.39)).toEqual([]);
});

const SIZE = { width: 400, height: 400 };
const MIDDLE = { x: 100, y: 100, width: 60, height: 60 };
/**
 * It ends at 400, the page's right edge, and its 30 pixels are within the 48 that count as narrow.
 */
const EDGE = { x: 370, y: 100, width: 30, height: 60 };
const [RED, BLACK] = [
  [220, 30, 30],
  [0, 0, 0],
];

/** Every fifth pixel of the page has the ink. */
function marksOf(cls: number, probability: number, box: Rect, ink: number[]) {
  // Logarithms of shares that add up to 1 come back from the softmax as the same shares; -50 adds
  // next to nothing.
  const scores = [0, 1, 2].map((each) => (each === cls ? Math.log(probability) : -50));
  const data = new Uint8Array(400 * 400 * 3).fill(255);
  for (let at = 0; at < data.length; at += 15) data.set(ink, at);
  const queries = [{ scores: [...scores, Math.log(1 - probability)], box }];
  return decodeMarks({ ...SIZE, queries }, async () => ({ ...SIZE, data }), { paddingRatio: 0 });
}

test.each<[string, number, Rect, number[], number[]]>([
  ['is sure', 0.72, MIDDLE, BLACK, [1, 0]],
  ['is offered when it has colour', 0.65, MIDDLE, RED, [0, 1]],
  ['is dropped without colour', 0.65, MIDDLE, BLACK, [0, 0]],
  ['is dropped in the middle', 0.55, MIDDLE, RED, [0, 0]],
  ['is offered as a slice at the edge', 0.55, EDGE, RED, [0, 1]],
  ['is dropped when tiny', 0.65, { ...MIDDLE, width: 11 }, RED, [0, 0]],
  ['is dropped when huge', 0.9, { ...MIDDLE, width: 250, height: 250 }, RED, [0, 0]],
])('a seal %s at %d', async (_name, probability, box, ink, counts) => {
  const { seals, sealsReview } = await marksOf(2, probability, box, ink);
  expect([seals.length, sealsReview!.length]).toEqual(counts);
});

test('weak signatures are offered only on request', async () => {
  expect((await marksOf(0, 0.6, MIDDLE, BLACK)).signaturesReview).toEqual([]);
  vi.stubEnv('MORVEK_SIGNATURE_REVIEW_BAND', '1');
  expect((await marksOf(0, 0.6, MIDDLE, BLACK)).signaturesReview).toMatchObject([{ darkRatio: 0.2 }]);
});

test('a name seal to review leaves in points, with its measures', async () => {
  // At 144 the pixels are halved into points: x goes from 100 to 50 and the width from 60 to 30.
  const { sealsReview } = await marksOf(1, 0.654, MIDDLE, RED);
  const meta = {
    sealSubclass: 'name_seal',
    suggestReview: true,
    colorRatio: 0.2,
    bbox: { x: 50, width: 30 },
  };
  expect(
    new SignatureSealDetector().sealBoxesToMatches(sealsReview!, 1, 144, { review: true }),
  ).toMatchObject([{ confidence: 0.65, meta }]);
});
