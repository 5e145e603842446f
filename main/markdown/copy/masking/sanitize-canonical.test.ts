/*
 * Runs the whole sanitizer on small documents built in memory and compares the text of each unit
 * with what should be left. The builders below make units, findings and input that agree on
 * offsets: units are joined by one line break, and a finding's position counts in that joined
 * text. Findings without offsets, with boxes or with drawn regions are made by overriding those
 * fields. The results are checked for completeness too, and in places for the ledger, since a text
 * that stays must be reported. One test calls the locating of units in the source text directly.
 */
import { describe, expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { compactCompareText } from '../text-forms.ts';
import { type SanitizationInput, sanitizeCanonicalForMarkdown } from './sanitize-canonical.ts';
import { locateCanonicalUnits } from './source-ranges.ts';

type UnitFields = Partial<CanonicalSidecarUnit>;

/**
 * The fields from fieldsOf are spread last and so win over the defaults.
 */
function documentOf(
  texts: string[],
  fieldsOf: (at: number) => UnitFields = () => ({}),
): CanonicalDocumentSidecar {
  let next = 0;
  const units = texts.map((text, order): CanonicalSidecarUnit => {
    const [globalStart, globalEnd] = [next, next + text.length];
    // Skips the line break between units: 甲方张 and 三丰 get 0 to 3 and 4 to 6.
    next = globalEnd + 1;
    const place = { globalStart, globalEnd, anchors: [], ...fieldsOf(order) };
    return { unitId: `u${order}`, order, text, kind: 'paragraph', sourceRegion: 'body', ...place };
  });
  const extractionMeta = { builtAt: '', builderVersion: '', adapter: '', sourceContracts: [] };
  return { schemaVersion: '1', fileType: 'pdf', text: texts.join('\n'), units, extractionMeta };
}

/**
 * The end follows from the length in UTF-16 units, so a line break within the original counts and
 * the finding can run over two units. Whatever is in more wins, the position included.
 */
function matchOf(original: string, start: number, masked = '某', more: object = {}): PIIMatch {
  const position = { start, end: start + original.length };
  return { type: 'name_cn', original, masked, position, confidence: 1, meta: {}, ...more };
}

/**
 * The source text equals the document's text unless more replaces it, which the tests on differing
 * texts do.
 */
function inputOf(document: CanonicalDocumentSidecar, matches: PIIMatch[], more = {}): SanitizationInput {
  const { text: originalText } = document;
  return {
    sourceKind: 'text-pdf',
    fileName: '',
    originalText,
    canonicalDocument: document,
    matches,
    ...more,
  };
}

const textsOf = ({ document }: { document: CanonicalDocumentSidecar }) =>
  document.units.map(({ text }) => text);
/**
 * An empty span, for findings whose offsets aren't known.
 */
const NOWHERE = { position: { start: 0, end: 0 } };
/**
 * Conservative masking has no effect without this. It also turns on the search for torn texts and
 * the final scrub.
 */
const EXPANDED = { allowExpandedRedaction: true };

test('random overlapping findings leave nothing of what they cover, and everything else', () => {
  // The fixed seed makes each run the same, so a failing round can be repeated. The first step
  // gives 7 * 48271 = 337897, and below(5) is then 2. The products stay far below 2^53 and are
  // exact.
  let seed = 7;
  const below = (limit: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % limit;
  };
  for (let round = 0; round < 200; round++) {
    // The index picks UTF-16 units, and 𠮷 has two of them, so halves of it turn up alone as well.
    // The full-width signs and the blank test the comparison of forms.
    const texts = Array.from({ length: 1 + below(5) }, () =>
      Array.from({ length: 1 + below(14) }, () => '张三李（Ａ𠮷 '[below(8)]).join(''),
    );
    const document = documentOf(texts, (at) => ({ pageNumber: 1 + Math.floor(at / 2) }));
    const { text, units } = document;
    // Findings may overlap, run across line breaks and be cut short by the end of the text. Blank
    // ones are dropped, as there is nothing in them to mask.
    const matches = Array.from({ length: below(8) }, (_, id) => {
      const start = below(text.length);
      const type = ['name_cn', 'address'][below(2)];
      return matchOf(text.slice(start, start + 1 + below(9)), start, '◇'.repeat(1 + below(3)), { id, type });
    }).filter(({ original }) => original.trim() !== '');
    const isCovered = (at: number) => matches.some(({ position: { start, end } }) => start <= at && at < end);

    const result = sanitizeCanonicalForMarkdown(inputOf(document, matches));
    // Without the u flag the pattern visits single UTF-16 units, so globalStart + at is the same
    // kind of offset as in the positions.
    const left = units.map(({ text: own, globalStart }) =>
      own.replace(/[\s\S]/g, (character, at) => (isCovered(globalStart + at) ? '' : character)),
    );
    // Both the findings' own signs and the solid blocks are taken out. Neither is in the alphabet
    // above, so what remains is original text.
    const withoutMasks = textsOf(result).map((own) => own.replace(/[◇█]/g, ''));
    expect(withoutMasks, JSON.stringify({ texts, matches })).toEqual(left);
    expect(result).toMatchObject({ complete: true, document: { text: textsOf(result).join('\n') } });

    // Without a known place, every place of a text is masked.
    const unplaced = matches.map((match) => ({ ...match, ...NOWHERE }));
    const again = sanitizeCanonicalForMarkdown(inputOf(document, unplaced, EXPANDED), { conservative: true });
    const visible = compactCompareText(again.document.text);
    const originals = matches.map(({ original }) => compactCompareText(original));
    // Forms of one character are left out, because the search of the whole document takes only
    // forms of two or more.
    expect(originals.filter((original) => original.length > 1 && visible.includes(original))).toEqual([]);
  }
});

// Each row gives the units, the findings with their offsets, the units expected and, if needed,
// more input. In the first, 张三律 covers 2 to 5 and 北京张三 covers 0 to 4. They share 张三, so one
// stretch from 0 to 5 is replaced, with both masks in the order of their starts: 甲乙, then the
// untouched 所. In the third, 5678 is the end of the longer number, so the four digits that its
// mask would show become stars.
test.each<[what: string, texts: string[], matches: PIIMatch[], masked: string[], more?: object]>([
  [
    'both masks where findings of two types overlap',
    ['北京张三律所'],
    [matchOf('张三律', 2, '乙'), matchOf('北京张三', 0, '甲', { type: 'address' })],
    ['甲乙所'],
  ],
  [
    'no letter that one of two masks shows and the other hides',
    ['由王建国于三月'],
    [matchOf('王建国', 1, '王**'), matchOf('国于', 3, '国*')],
    ['由王***三月'],
  ],
  [
    'no part of a number that is masked by itself too',
    ['电话13812345678，住处'],
    [matchOf('13812345678', 2, '138****5678'), matchOf('5678', 9, '****')],
    ['电话138********，住处'],
  ],
  ['one mask for a text over two units', ['甲方张', '三丰'], [matchOf('张\n三', 2)], ['甲方某', '丰']],
  ['no mask where two differ', ['张三'], [matchOf('张三', 0, '甲'), matchOf('张三', 0, '乙')], ['████']],
  [
    'stars, as many as characters',
    ['𠮷三'],
    [matchOf('𠮷三', 0), matchOf('𠮷三', 0, '乙')],
    ['**'],
    { fullStar: true },
  ],
  ['no mask that shows its text', ['张三'], [matchOf('张三', 0, '张三丰')], ['████丰'], EXPANDED],
  ['nothing where the user left it', ['张三和张三'], [matchOf('张三', 3)], ['张三和某'], EXPANDED],
])('writes %s', (_, texts, matches, masked, more) => {
  const result = sanitizeCanonicalForMarkdown(inputOf(documentOf(texts), matches, more));
  expect(textsOf(result)).toEqual(masked);
  // A solid block or stars in place of the wanted mask still count as masked.
  expect(result.complete).toBe(true);
});

// The second 张 三 is at 7 to 10 in the source but at 5 to 7 in the unit, which lacks the blanks.
// The ledger must keep the offset of the source, and the first 张三 must stay.
test('offsets lead into a unit that has other blanks and signs than the reviewed text', () => {
  const more = { originalText: '甲（张 三）\u3000张 三', sourceKind: 'docx' };
  const result = sanitizeCanonicalForMarkdown(
    inputOf(documentOf(['甲(张三)张三']), [matchOf('张 三', 7)], more),
  );
  expect(textsOf(result)).toEqual(['甲(张三)某']);
  expect(result.ledger.entries[0].anchors).toMatchObject([{ resolution: 'source-offset', sourceStart: 7 }]);
});

describe('a text without offsets', () => {
  const document = documentOf(['甲方张三', '乙方张三', '丙方张三'], () => ({ pageNumber: 1 }));
  // The mask is the number of the finding, so the output shows which finding took which place.
  const lost = (id: number, more = {}) =>
    matchOf('张三', 0, `${id}`, { id, pageNumber: 1, ...NOWHERE, ...more });

  test('is told apart by its neighbours, or in turn', () => {
    // The context has a line break and a blank that don't sit the same way in the document, so it
    // has to be compared by its compact form.
    const near = lost(1, { meta: { contextBefore: '三\n乙 方' } });
    expect(textsOf(sanitizeCanonicalForMarkdown(inputOf(document, [near])))[1]).toBe('乙方1');
    // Three findings for three equal places: each takes the place of its own rank.
    const inTurn = sanitizeCanonicalForMarkdown(inputOf(document, [lost(1), lost(2), lost(3)]));
    expect(textsOf(inTurn)).toEqual(['甲方1', '乙方2', '丙方3']);
  });

  test('stays and is reported, unless all of its places may be masked', () => {
    // One finding for three places can't be settled, while 李四 stands nowhere. Only the first makes
    // the result incomplete.
    const input = inputOf(document, [lost(1), lost(2, { original: '李四' })], EXPANDED);
    const { complete, ledger } = sanitizeCanonicalForMarkdown(input);
    expect([complete, ...ledger.entries.map(({ status, reason }) => [status, reason])]).toEqual([
      false,
      ['unresolved', 'multiple-canonical-occurrences'],
      ['not-present', 'reviewed-text-not-emitted-by-canonical-source'],
    ]);
    const all = sanitizeCanonicalForMarkdown(input, { conservative: true });
    expect(textsOf(all)).toEqual(['甲方1', '乙方1', '丙方1']);
    // The count is of operations, not of places: three units were masked for one finding.
    expect(all).toMatchObject({ complete: true, ledger: { overRedactedOperationCount: 1 } });
  });
});

describe('a drawn region', () => {
  const line = { x: 0, y: 0, width: 100, height: 10 };
  const anchors = [
    { anchorId: '', status: 'ok' as const, coordinateSpace: '', pageNumber: 1, rects: [line] },
  ];
  const boxAt = (x: number) => ({ char: '字', bbox: cornersOf({ ...line, x, width: 20 }) });
  const half = { x: 60, y: 0, width: 40, height: 10 };
  // Returns the text left, whether the result is complete, and how many operations were counted.
  // 区域 is just a label and isn't in the unit.
  const mask = (unit: UnitFields, bbox = half) => {
    const meta = { manual: true, manualRegionOnly: true, bbox };
    const region = matchOf('区域', 0, '某', { pageNumber: 1, ...NOWHERE, meta });
    const document = documentOf(['身份证张三'], () => ({ pageNumber: 1, anchors, ...unit }));
    const { complete, operations, ...result } = sanitizeCanonicalForMarkdown(inputOf(document, [region]));
    return [textsOf(result)[0], complete, operations.length];
  };

  // Characters are masked singly where their places are known or can be worked out. In the third
  // row the boxes hold a blank that the text lacks, six against five, so counting boxes alone
  // would be off by one after 份. With one box for five characters no such match is possible, and
  // the whole line goes.
  test.each<[what: string, unit: UnitFields, masked: string]>([
    ['the characters of native text', { quality: { source: 'native_text' } }, '身份证某'],
    [
      'recognised characters',
      { structure: { ocr: { charBoxes: [0, 20, 40, 60, 80].map(boxAt) } } },
      '身份证某',
    ],
    [
      'characters that were recognised with other blanks',
      {
        structure: {
          ocr: {
            charBoxes: [...'身份 证张三'].map((char, at) => ({
              ...boxAt([0, 20, 39, 40, 60, 80][at]),
              char,
            })),
          },
        },
      },
      '身份证某',
    ],
    ['the line when nothing more is known', { kind: 'ocr_line' }, '某'],
    ['the line when characters are missing', { structure: { pdf: { charBoxes: [boxAt(60)] } } }, '某'],
  ])('masks %s', (_, unit, masked) => {
    expect(mask(unit)).toEqual([masked, true, 1]);
  });

  test('over the end of a line, and much more beside it, hides that end', () => {
    // Covers the line from 85 on, which is three quarters of the last character (80 to 100) and
    // nothing of 张.
    const beyond = { x: 85, y: -100, width: 400, height: 300 };
    expect(mask({ quality: { source: 'native_text' } }, beyond)[0]).toBe('身份证张某');
    expect(mask({ kind: 'ocr_line' }, beyond)[0]).toBe('某');
  });

  // The box starts at 50 and the line ends at 10. The region is then left out of the operations,
  // and the result is complete all the same.
  test('is no text to account for when it covers none', () => {
    expect(mask({ kind: 'ocr_line' }, { ...half, y: 50 })).toEqual(['身份证张三', true, 0]);
  });
});

/** Native lines of 40 by 10, one every 20. */
const printed = (texts: string[]) =>
  documentOf(texts, (at) => {
    // With four characters to a line, each is 10 wide.
    const rects = [{ x: 0, y: 20 * at, width: 40, height: 10 }];
    const anchors = [{ anchorId: '', status: 'ok' as const, coordinateSpace: '', rects }];
    return { pageNumber: 1, quality: { source: 'native_text' }, anchors };
  });

test('a region over two lines takes what comes to stand between its parts', () => {
  // The box covers 乙 in the first line and 己 in the second. 己 also belongs to the finding that
  // starts at 丁, so ① isn't written again there.
  const meta = { manual: true, manualRegionOnly: true, bbox: { x: 10, y: 0, width: 10, height: 30 } };
  const region = matchOf('区域', 0, '①', { pageNumber: 1, ...NOWHERE, meta });
  const matches = [matchOf('丙', 2, '长长的'), region, matchOf('丁\n戊己', 3, '②')];
  const result = sanitizeCanonicalForMarkdown(inputOf(printed(['甲乙丙丁', '戊己庚辛']), matches));
  expect(textsOf(result)).toEqual(['甲①长长的②', '庚辛']);
});

// The second box lies over 己, which the company's own mask would show. It becomes a star too: 戊**
// instead of 戊己*.
test("no mask shows a letter below another text's box", () => {
  const bboxes = [
    { x: 0, y: 0, width: 20, height: 10 },
    { x: 10, y: 20, width: 10, height: 10 },
  ];
  const drawn = matchOf('甲乙', 0, '①', { pageNumber: 1, meta: { manual: true, bboxes } });
  const company = matchOf('戊己庚', 5, '戊己*', { type: 'org_name' });
  const result = sanitizeCanonicalForMarkdown(inputOf(printed(['甲乙丙丁', '戊己庚辛']), [drawn, company]));
  expect(textsOf(result)).toEqual(['①丙丁', '戊**辛']);
});

test('names that the user added on a page are masked at their boxes, not where a longer one holds them', () => {
  // The boxes point at the last 乙 of the first line and at the one in the second. The 乙 within 甲乙
  // must use up neither of them.
  const addedAt = (x: number, y: number) =>
    matchOf('乙', 0, '②', {
      pageNumber: 1,
      ...NOWHERE,
      meta: { manual: true, bbox: { x, y, width: 10, height: 10 } },
    });
  const matches = [matchOf('甲乙', 0, '①'), addedAt(30, 0), addedAt(10, 20)];
  const result = sanitizeCanonicalForMarkdown(inputOf(printed(['甲乙丙乙', '丁乙戊己']), matches));
  expect(textsOf(result)).toEqual(['①丙②', '丁②戊己']);
});

test('a cell that the document repeats and a picture shows again leads no later text astray', () => {
  // Twice in the units, as a paragraph and as a cell, and once in the text.
  const { units } = documentOf(['欧阳建国', '欧阳建国', '韦承志在场']);
  const text = '欧阳建国\n[脚注 1] 韦承志在场\n[图片OCR] 1 欧阳建国';
  // The first line and its break take 5 characters and the footnote sign with its blank 7, so the
  // text starts at 12.
  expect(locateCanonicalUnits(units, text).get('u2')).toMatchObject({ start: 12, end: 17 });
});

test('each cell of a table keeps a mask of its own', () => {
  const document = documentOf(['卡号6217', '186000元', '余186'], (colIndex) => ({
    structure: { pdf: { vectorTableCell: { tableId: 0, rowIndex: 0, colIndex } } },
  }));
  // Runs from 2 to 10, over the end of the first cell and the 186 that begins the second. The mask
  // goes to the first cell, the second gets three stars, and the equal 186 in the third stays.
  const account = matchOf('6217\n186', 2, '6217****');
  const masked = (...matches: PIIMatch[]) =>
    textsOf(sanitizeCanonicalForMarkdown(inputOf(document, matches)));
  expect(masked(account)).toEqual(['卡号6217****', '***000元', '余186']);
  // Covers the whole second cell, so its own mask replaces the stars.
  const sum = matchOf('186000元', 7, '若干元', { type: 'contract_amount' });
  expect(masked(account, sum)).toEqual(['卡号6217****', '若干元', '余186']);
});

test('a box on the picture of a Word file hides the lines below it, also in its other form', () => {
  const path = 'word/media/image1.png';
  const [form, other] = ['word/media/image2.png', 'word/media/image3.png'];
  // The second picture repeats both lines of the first. The third shares just one of them, and so
  // it must keep its text.
  const lines = [[], [path, 20], [path, 40], [form, 20], [form, 40], [other, 20], [other, 40]];
  const texts = ['合同', '身份证张三', '住址', '身份证张三', '住址', '身份证张三', '电话'];
  const document = documentOf(texts, (at) => ({
    kind: 'ocr_line',
    anchors: [{ anchorId: '', status: 'ok', coordinateSpace: 'docx_text' }],
    ...(at > 0 && {
      structure: {
        docx: { sourceImagePath: lines[at][0], bbox: { x: 0, y: lines[at][1], width: 90, height: 10 } },
      },
    }),
  }));
  // Reaches from 15 to 35 and so covers the line at 20 but not the one at 40.
  const meta = { manual: true, imagePath: path, imageBbox: { x: 0, y: 15, width: 99, height: 20 } };
  // The offset 99 is past the end of the text, which leaves the picture's box as the only guide.
  const drawn = matchOf('手动遮盖区域1', 99, '***', { type: 'other', meta });
  const result = sanitizeCanonicalForMarkdown(inputOf(document, [drawn], { sourceKind: 'docx' }));
  expect(textsOf(result)).toEqual(['合同', '***', '住址', '*****', '住址', '身份证张三', '电话']);
});

// The offset 0 points at the first 50元, but the box lies on the second line. The box has to win.
test('an amount that was read from a region is masked under its box only', () => {
  const regionAmountSourceBbox = { x: 0, y: 20, width: 40, height: 10 };
  const meta = { regionAmountBatchId: 'a', regionAmountSourceBbox };
  const amount = matchOf('50元', 0, '某', { pageNumber: 1, meta });
  const result = sanitizeCanonicalForMarkdown(inputOf(printed(['50元', '50元']), [amount]));
  expect(textsOf(result)).toEqual(['50元', '某']);
});

// The name is also put into the fields beside the text: normalized text, labels, character boxes,
// assembly members and region evidence. The second unit has it only there.
test('nothing else in the document spells what was masked', () => {
  const charBoxes = [...'张三丰'].map((char) => ({ char, bbox: [] }));
  const assemblyMembers = [{ text: '张三丰', x: 0, y: 0, width: 1, height: 1 }];
  const document = documentOf(['张三丰', '甲方'], (at) => ({
    normalizedText: '张三丰',
    context: { nearbyLabels: ['张三丰'] },
    ...(at === 0 && { structure: { ocr: { charBoxes }, pdf: { assemblyMembers } } }),
  }));
  const evidence = {
    text: '张三丰',
    bbox: { x: 0, y: 0, width: 1, height: 1 },
    pageNumber: 1,
    pageWidth: 1,
    pageHeight: 1,
  };
  const input = inputOf({ ...document, pdfRegionEvidence: [evidence] }, [matchOf('张三丰', 0)]);
  // Kept to show that the caller's document isn't changed by the masking.
  const before = structuredClone(input);
  const result = sanitizeCanonicalForMarkdown(input);
  // The class matches any one of the three characters, so even a single one left over fails.
  expect(JSON.stringify(result.document)).not.toMatch(/[张三丰]/);
  expect(input).toEqual(before);
});

test('a document that lacks reviewed text gives way to that text', () => {
  const document = documentOf(['甲方张三']);
  const originalText = '甲方张三，乙方李四';
  // 李四 is at 7 in the source text, and the document's single unit ends before it. For a PDF the
  // result is made from the source text. For Word the document stays as it is and the result is
  // incomplete.
  const matches = [matchOf('李四', 7, '某', { pageNumber: 2 })];
  const [pdf, word] = (['text-pdf', 'docx'] as const).map((sourceKind) =>
    sanitizeCanonicalForMarkdown(inputOf(document, matches, { originalText, sourceKind })),
  );
  expect(pdf).toMatchObject({ complete: true, document: { text: '甲方张三，乙方某', fileType: 'pdf' } });
  expect(word).toMatchObject({ complete: false, document: { text: '甲方张三' } });
});
