import { describe, expect, test } from 'vitest';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import { checkMatchIntegrity, type MatchDocumentKind } from './match-integrity.ts';

interface Sketch extends Partial<PIIMatch> {
  at?: number;
}

/** A finding at an offset; the source can be left out by giving `meta`. */
function found(type: string, original: string, { at = 0, ...rest }: Sketch = {}): PIIMatch {
  const position = { start: at, end: at + original.length };
  return { type, original, masked: '', position, confidence: 0.9, meta: { source: 'ner_direct' }, ...rest };
}

function check(matches: PIIMatch[], documentKind: MatchDocumentKind = 'other', originalText?: string) {
  return checkMatchIntegrity(matches, { documentKind, originalText });
}
const texts = (matches: PIIMatch[]) => check(matches).matches.map(({ original }) => original);

const box = (x: number, change: Partial<PageBox> = {}) => ({ x, y: 0, width: 10, height: 10, ...change });

describe('provenance', () => {
  test('who found and who changed a match is said in one way', () => {
    const [automatic, manual] = check([
      found('name_cn', '张明', {
        meta: { detectionSource: ' role_line ' as 'role_line' },
        context: '原告张明',
      }),
      found('name_cn', '李华', { at: 9, source: 'legacy', meta: { source: 'manual' } }),
    ]).matches;
    expect(automatic!.meta).toEqual({
      source: 'role_line',
      detectionSource: 'role_line',
      sourceChain: [
        { phase: 'detect', source: 'role_line', action: 'detected', positionSnapshot: { start: 0, end: 2 } },
      ],
      evidence: { previewText: '张明', contextPreview: '原告张明' },
    });
    expect(manual!.meta).toMatchObject({
      detectionSource: 'legacy',
      operationSource: 'manual',
      manual: true,
    });
  });

  test('boxes stand at both levels and inside their table cell', () => {
    const cell: PIIMatchMeta = { visualTable: true, tableCellBBox: box(5) };
    const [plain, clipped, outside] = check([
      found('name_cn', '张明', { bbox: box(0) }),
      found('name_cn', '李华', { at: 5, meta: { ...cell, bbox: box(0), bboxes: [box(0), box(40)] } }),
      found('name_cn', '王强', { at: 9, bbox: box(40), meta: cell }),
    ]).matches;
    expect(plain!.meta.bbox).toEqual(box(0));
    expect(clipped).toMatchObject({ bbox: box(5, { width: 5 }), bboxes: [box(5, { width: 5 })] });
    expect(clipped!.meta.bboxes).toHaveLength(1);
    expect([outside!.bbox, outside!.meta.bbox]).toEqual([undefined, undefined]);
  });
});

test('an organisation needs a name that reads like one, the model or the user behind it', () => {
  const forced: PIIMatchMeta = { source: 'ruleset-force-detect', ruleTrace: [{ action: 'forceDetect' }] };
  const organisations: [string, PIIMatchMeta][] = [
    ['青禾科技有限公司', { source: 'role_line_org' }],
    ['本公司', { source: 'role_line_org' }],
    ['本公司一', forced],
    ['青禾', { source: 'ner_direct' }],
    ['Ltd.', { source: 'ner_direct' }],
    ['星河', { source: 'table_engine_docx', ner: { supported: true, type: 'org_name', score: 0.5 } }],
    [
      '湾区',
      {
        source: 'table_engine_docx',
        glossaryEvidence: { definedFullOrg: '湾区公司', confirmedByDefinition: true },
      },
    ],
  ];
  const matches = organisations.map(([text, meta], index) =>
    found('org_name', text, { at: index * 20, meta }),
  );
  expect(texts(matches)).toEqual(['青禾科技有限公司', '本公司一', '青禾', '星河']);
});

describe('of findings at the same place', () => {
  const number = '110101199003070011';
  test.each<[string, PIIMatch[], string[]]>([
    ['the stronger type stays', [found('phone', number), found('id_card', number)], ['id_card']],
    [
      'the number of a payment stays, whatever the table takes it for',
      [found('contract_amount', number, { confidence: 1 }), found('case_number', number)],
      ['case_number'],
    ],
    [
      'the longer account stays',
      [
        found('bank_card', '62220000', { confidence: 1 }),
        found('bank_card', '622200001111', { confidence: 0.5 }),
      ],
      ['bank_card'],
    ],
    [
      'the hand beats the detector, and a rule the hand',
      [
        found('id_card', '12', { at: 1 }),
        found('other', '1234', { meta: { manual: true } }),
        found('other', '123', { meta: { source: 'ruleset-force-detect' } }),
      ],
      ['other', 'other'],
    ],
    [
      'a name in a longer text that the user wants masked stays',
      [
        found('name_cn', '王建国', { at: 2 }),
        found('other', '原告王建国', { meta: { source: 'workspace_correction_force_detect' } }),
      ],
      ['other', 'name_cn'],
    ],
    [
      'unrelated texts of one type stay both',
      [found('name_cn', '张明'), found('name_cn', '李华', { at: 1 })],
      ['name_cn', 'name_cn'],
    ],
    [
      'pages keep them apart',
      [found('phone', number, { pageNumber: 1 }), found('id_card', number, { pageNumber: 2 })],
      ['phone', 'id_card'],
    ],
    [
      'boxes keep them apart',
      [
        found('phone', number, { pageNumber: 1, bbox: box(0) }),
        found('id_card', number, { pageNumber: 1, bbox: box(10) }),
      ],
      ['phone', 'id_card'],
    ],
  ])('%s', (_, matches, types) => {
    expect(check(matches).matches.map(({ type }) => type)).toEqual(types);
  });

  test('a name that the task was told to mask as something else is both', () => {
    const told = found('other', '恒川', { meta: { forceDetected: true } });
    for (const matches of [
      [found('name_cn', '恒川'), told],
      [told, found('name_cn', '恒川')],
    ])
      expect(check(matches).matches).toMatchObject([{ type: 'name_cn', meta: { alsoType: 'other' } }]);
  });

  test('a small difference in confidence says less than the length', () => {
    const short = found('name_cn', '张明', { confidence: 0.92 });
    expect(texts([short, found('name_cn', '张明华')])).toEqual(['张明华']);
    expect(texts([short, found('name_cn', '张明华', { confidence: 0.8 })])).toEqual(['张明华', '张明']);
  });

  test('two cells that were read as one name come back', () => {
    const meta: PIIMatchMeta = { source: 'table_engine_docx', region: 'table' };
    const long = found('org_name', '青禾科技有限公司星河贸易有限公司');
    const cells = [
      found('org_name', '青禾科技有限公司', { meta }),
      found('org_name', '星河贸易有限公司', { at: 8, meta }),
    ];
    const { matches, integrityReport } = check([long, ...cells]);
    expect(matches.map(({ original }) => original)).toEqual(['青禾科技有限公司', '星河贸易有限公司']);
    expect(integrityReport.overlapSuppressed).toBe(0);
  });
});

test('the report counts everything and shows samples', () => {
  const nameless = Array.from({ length: 30 }, (_, index) => found('phone', '1', { at: index * 2, meta: {} }));
  const { integrityReport } = check([...nameless, found('phone', '1', { at: 0, meta: {} })]);
  expect(integrityReport).toMatchObject({
    totalMatches: 30,
    issueCounts: { 'missing-source': 30, 'overlap-suppressed': 1 },
    clean: false,
  });
  expect(integrityReport.sampleIssues).toHaveLength(25);
  expect(integrityReport.sampleIssues.at(-1)).toMatchObject({ index: -1, position: { start: 0, end: 1 } });
});

test('offsets are checked in Word files, places on pages', () => {
  const issues = (match: PIIMatch, kind: MatchDocumentKind, text?: string) =>
    check([match], kind, text).integrityReport.sampleIssues.map(({ code }) => code);
  expect(issues(found('name_cn', '张明'), 'docx', '张明')).toEqual([]);
  expect(issues(found('name_cn', '张 明'), 'docx', '张\n明')).toEqual([]);
  expect(issues(found('name_cn', '张明'), 'docx', '李华')).toEqual(['position-drift']);
  expect(issues({ type: 'name_cn', meta: { source: 'ner_direct' } } as PIIMatch, 'docx')).toEqual([
    'invalid-offset',
  ]);
  expect(issues(found('name_cn', '张明'), 'pdf')).toEqual(['missing-page', 'missing-bbox']);
  const flat = found('name_cn', '张明', { pageNumber: 1, bbox: box(0, { width: 0 }) });
  expect(issues(flat, 'image')).toEqual(['missing-bbox', 'invalid-bbox']);
});
