import { expect, it } from 'vitest';
import { pdfSafeNumber } from '#main/visual/masks/pdf-safe-number.ts';
import type { PIIMatch, PIIMatchMeta } from '../entities/pii-match.ts';
import { joinBoxesByLine } from './joined-boxes.ts';
import type { ReviewedMatch } from './mask-geometry.ts';
import {
  convertedBox,
  groupMasksByPage,
  maskLabelOf,
  normalizeMaskBoxes,
  withOneLabelEach,
} from './pdf-mask-geometry.ts';

const PAGE = { width: 600, height: 800, transform: [1, 0, 0, -1, 0, 800] };
const BOX = { x: 100, y: 100, width: 60, height: 30 };

const match = (meta: PIIMatchMeta & ReviewedMatch['meta']) =>
  ({ masked: '【姓名001】', pageNumber: 1, meta }) as PIIMatch;

it.each<[PIIMatchMeta, number[]]>([
  [{ bboxCoordinateSpace: 'pdf-page-top', ocrImageWidth: 1, verticalOffset: 9 }, [100, 100, 60, 30]],
  [{ bboxCoordinateSpace: 'pdf-bottom', verticalOffset: 2 }, [100, 672, 60, 30]],
  [{ ocrImageWidth: 1200, ocrImageHeight: 1600, verticalOffset: 10 }, [50, 55, 30, 15]],
  [{ __bboxUnits: 'viewport', bboxViewportScale: 2 }, [50, 50, 30, 15]],
  [{ bboxCoordinateSpace: 'page-top', userAdjusted: true }, [100, 100, 60, 30]],
  [{ userAdjusted: true }, [98, 74.5, 60, 30]],
  [{ rangeAdjusted: true, userAdjusted: true }, [98, 82.5, 60, 30]],
])('brings a box with %o to the top of the page', (meta, [x, y, width, height]) => {
  expect(convertedBox(BOX, meta, PAGE)).toEqual({ x, y, width, height });
});

it.each<[PIIMatchMeta, number]>([
  [{ ocrImageWidth: 0, ocrImageHeight: 10 }, 0],
  [{ bboxCoordinateSpace: 'viewport' }, 0],
  [{ bbox: { ...BOX, x: 600 } }, 0],
  [{ bbox: { ...BOX, pageNumber: 3 } }, 0],
  [{ ocrSpanCoverage: { complete: false } }, 0],
  [{ ocrSpanCoverage: { complete: false }, userAdjusted: true }, 1],
])('keeps of a match with %o %i', (meta, count) => {
  const options = { pageCount: 2, pageMetrics: { 1: PAGE } };
  expect(normalizeMaskBoxes([match({ bbox: BOX, ...meta })], options)).toHaveLength(count);
});

it('takes the boxes beside an empty list', () => {
  expect(normalizeMaskBoxes([{ ...match({ bboxes: [] }), bboxes: [BOX] }])).toHaveLength(1);
});

it('gives each page its own boxes, and the whole pseudonym to the one with the most room', () => {
  const bboxes = [
    { ...BOX, pageNumber: 2 },
    { ...BOX, width: 40, pageNumber: 3 },
  ];
  const pages = groupMasksByPage([
    match({ bboxes }),
    null,
    match({ bbox: BOX, reviewState: { status: 'rejected' } }),
  ]);
  expect([...pages]).toMatchObject([
    [2, [{ pageNumber: 2, meta: { bboxes: [{ pseudonymFragment: '【姓名001】' }] } }]],
    [3, [{ pageNumber: 3, meta: { bboxes: [{ pseudonymFragment: '' }] } }]],
  ]);
});

it('lets no number into a PDF that needs an exponent', () => {
  expect([0.0000004, 12.345678].map((value) => pdfSafeNumber(value))).toEqual([0, 12.3457]);
  for (const value of [Number.NaN, -Infinity, 1e21]) expect(() => pdfSafeNumber(value, 'x')).toThrow('] x: ');
});

it('leaves no gap in the mask of a finding that is set in several fonts', () => {
  const at = (x: number, y: number) => ({ x, y, width: 20, height: 12 });
  const joined = joinBoxesByLine([at(48, 1), at(0, 0), at(24, 0), at(0, 20), at(200, 0)]);
  expect(joined).toEqual([{ x: 0, y: 0, width: 68, height: 13 }, at(200, 0), at(0, 20)]);
  const round = [at(0, 0), { ...at(24, 0), shape: 'circle' }];
  expect(joinBoxesByLine(round)).toEqual(round);
});

it('writes pseudonyms only where they can be read, and one where masks lie on one another', () => {
  const sizes = [100, 36, 20].map(
    (width) => maskLabelOf({ width, height: 12 }, { label: '【姓名001】' }, 1)?.text,
  );
  expect(sizes).toEqual(['【姓名001】', '姓名001', undefined]);
  const [seal, name, other] = [
    { ...BOX, label: '【印章001】' },
    { ...BOX, height: 10, label: '【单位001】' },
    { ...BOX, y: 200, label: '【单位002】' },
  ];
  expect(withOneLabelEach([name, other, seal])).toEqual([other, seal]);
});

it('has shorter forms for people, firms and numbers where the whole pseudonym has no room, unless two would be called alike', () => {
  const labelsOf = (...people: [text: string, pseudonym: string][]) => {
    const matches = people.map(([original, masked], index) => ({
      ...match({ bbox: { ...BOX, width: 36, height: 12, y: 20 * index }, pseudonym: true }),
      ...{ original, masked },
    }));
    const masks = groupMasksByPage(matches).get(1) ?? [];
    return masks.map(({ meta: { bbox } }) => {
      const { pseudonymFragment: label = '', shortPseudonym: shortLabel } = bbox;
      return maskLabelOf(bbox, { label, shortLabel }, 1)?.text;
    });
  };
  const [director, seller] = ['【法定代表人王某】', '【出卖人欧阳某2】'];
  expect(labelsOf(['王德明', director], ['王德明', '【王某】'], ['欧阳云', seller])).toEqual([
    '【王某】',
    '【王某】',
    '欧阳某2',
  ]);
  expect(labelsOf(['王德明', director], ['王海', '【法定代理人王某】'])).toEqual([undefined, undefined]);
  const firm = '【被申请人某公司】';
  expect(labelsOf(['青山', firm], ['青山公司', firm], ['010', '【统一代码008】'])).toEqual([
    '【某公司】',
    '【某公司】',
    '统一代码8',
  ]);
});
