import { describe, expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import {
  isRuleSetForceDetectMatch,
  isWorkspaceCorrectionForceDetectMatch,
} from '#shared/user-rules/forced-finding.ts';
import type { RuleEntryV1, RuleSetV1, WorkspaceCorrection } from '#shared/user-rules/rule-set.ts';
import type { CanonicalRuleDocument } from './canonical-rule-locations.ts';
import {
  applyUserRulePrecedenceToFinalMatches,
  applyUserRulePrecedenceToStreamingMatches,
  resolveWorkspaceCorrectionRules,
} from './user-rule-precedence.ts';

function found(text: string, original: string, type = 'org_name', from = 0): PIIMatch {
  const start = text.indexOf(original, from);
  const position = { start, end: start + original.length };
  return { type, original, masked: '**', position, confidence: 0.8, meta: { source: 'ner_direct' } };
}

function ruleSet(...entries: Partial<RuleEntryV1>[]): RuleSetV1 {
  return {
    id: 'set',
    applicability: { mode: 'materialTypes', materialRouteKeys: ['contract'] },
    entries: entries.map((entry, index) => ({
      id: `rule_${index}`,
      kind: 'forceDetect',
      entityType: 'org_name',
      matchMode: 'exact',
      enabled: true,
      source: 'manual',
      ...entry,
    })),
  } as unknown as RuleSetV1;
}

function correction(
  kind: WorkspaceCorrection['kind'],
  pattern: string,
  change: Partial<WorkspaceCorrection> = {},
): WorkspaceCorrection {
  return {
    id: `${kind}:${pattern}`,
    kind,
    pattern,
    entityType: 'org_name',
    matchMode: 'exact',
    enabled: true,
    ...change,
  };
}

const spans = (matches: PIIMatch[]) =>
  matches.map(({ original, position }) => `${original}@${position?.start}`);

describe('the rule set', () => {
  test('skips, traces and adds, comparing types and texts in folded form', () => {
    const text = 'ACME  Ltd 与青禾、青禾公司、青禾';
    const matches = [
      found(text, 'ACME  Ltd', 'org_name_party'),
      found(text, '青禾'),
      found(text, '青禾公司'),
    ];
    const rules = ruleSet(
      { kind: 'forceSkip', pattern: 'acme ltd' },
      { pattern: '青禾' },
      { pattern: '禾公', entityType: 'name' },
      { pattern: '与', enabled: false },
    );
    const result = applyUserRulePrecedenceToFinalMatches(matches, text, rules, 'contract', null);
    expect(spans(result)).toEqual(['青禾@11', '青禾公司@14', '青禾@19', '禾公@15']);
    expect(result.map(({ meta }) => meta.ruleTrace?.map(({ ruleId }) => ruleId))).toEqual([
      ['rule_1'],
      // Its type may be switched off: what holds a listed text is masked all the same.
      ['rule_1'],
      ['rule_1'],
      ['rule_2'],
    ]);
    expect(result[2]).toMatchObject({
      type: 'org_name',
      start: 19,
      end: 21,
      confidence: 1,
      source: 'ruleset-force-detect',
    });
    expect(result.map(isRuleSetForceDetectMatch)).toEqual([true, true, true, true]);
    expect(matches[1].meta).toEqual({ source: 'ner_direct' });

    expect(applyUserRulePrecedenceToFinalMatches(matches, text, rules, 'judgment', null)).toEqual(matches);
    expect(spans(applyUserRulePrecedenceToStreamingMatches(matches, rules, 'contract', null))).toEqual([
      '青禾@11',
      '青禾公司@14',
    ]);
  });

  test.each<[string, string, string[]]>([
    ['Acme Ltd', 'Acme\n\tLtd ACMELtd acme ltd', ['Acme\n\tLtd', 'ACMELtd', 'acme ltd']],
    ['ann', 'an note by Ann', ['Ann']],
    ['王 小明', '王小明与王　小\n明', ['王小明', '王　小\n明']],
    ['国王一', '国王\n一、标的', []],
    ['阿不都‧买买提', '阿不都·买买提、阿不都 • 买买提', ['阿不都·买买提', '阿不都 • 买买提']],
    ['青藤—橙禾（甲）', '青藤-橙禾(甲)和青藤－橙禾（甲）', ['青藤-橙禾(甲)', '青藤－橙禾（甲）']],
    ['ＡＢ２０２４', '编号ab2024', ['ab2024']],
    ['AB-2031', '编号A B－2031，A Boy-2031', ['A B－2031']],
    ['ABC1', 'AB C1、A BC1、A b c1、plan a bC1', ['AB C1', 'A BC1']],
    ['13800138000', '138 0013 8000', ['138 0013 8000']],
  ])('%s is found however the text writes it', (pattern, text, expected) => {
    const rules = ruleSet({ pattern });
    const result = applyUserRulePrecedenceToFinalMatches([], text, rules, 'contract', []);
    expect(result.map(({ original }) => original)).toEqual(expected);
    const corrected = applyUserRulePrecedenceToFinalMatches([], text, null, 'contract', [
      correction('forceDetect', pattern),
    ]);
    expect(corrected.map(({ original }) => original)).toEqual(expected);
  });

  test('a listed text takes the place of what was found of it, and masking wins over skipping', () => {
    const text = '天蓝公司搬运部、星河';
    const rules = ruleSet(
      { pattern: '公司搬运部' },
      { pattern: '星河' },
      { pattern: '星 河', kind: 'forceSkip', entityType: 'name_cn' },
    );
    const parts = [found(text, '天蓝公司'), found(text, '搬运'), found(text, '星河', 'name_cn')];
    const result = applyUserRulePrecedenceToFinalMatches(parts, text, rules, 'contract', []);
    expect(result.map(({ type, original }) => `${type} ${original}`)).toEqual([
      'name_cn 星河',
      'org_name 天蓝公司搬运部',
      'org_name 星河',
    ]);
  });
});

describe('corrections of one document', () => {
  test('always masking wins over never masking, however the text is written', () => {
    const reports: unknown[] = [];
    const rules = resolveWorkspaceCorrectionRules(
      [
        correction('forceSkip', '青禾'),
        correction('forceSkip', '星河', { enabled: undefined }),
        correction('forceDetect', '星河', { matchMode: 'contains' }),
        correction('forceDetect', '青禾', { entityType: 'org_name_party' }),
      ],
      (report) => reports.push(report),
    );
    expect(rules).toEqual([
      { correctionId: 'forceDetect:青禾', entityType: 'org_name', pattern: '青禾', ruleType: 'whitelist' },
    ]);
    expect(reports).toMatchObject([
      { keptCorrectionId: 'forceDetect:青禾', droppedCorrectionId: 'forceSkip:青禾' },
    ]);
    expect(
      resolveWorkspaceCorrectionRules([correction('forceDetect', 'ACME'), correction('forceSkip', 'Acme')]),
    ).toMatchObject([{ pattern: 'ACME', ruleType: 'whitelist' }]);
    const many = Array.from({ length: 2001 }, (_, index) => correction('forceSkip', `公司${index}`));
    expect(resolveWorkspaceCorrectionRules(many)).toHaveLength(2000);
  });

  test('a text that the rule set or a correction masks is never left', () => {
    const text = '青禾与星河';
    const rules = ruleSet({ pattern: '青禾' }, { kind: 'forceSkip', pattern: '星河' });
    const corrections = [correction('forceSkip', '青禾'), correction('forceDetect', '星河')];
    const result = applyUserRulePrecedenceToFinalMatches(
      [found(text, '青禾'), found(text, '星河')],
      text,
      rules,
      'contract',
      corrections,
    );
    expect(spans(result)).toEqual(['青禾@0', '星河@3']);
    expect(result[1]).toMatchObject({
      confidence: 1,
      meta: { workspaceCorrectionId: 'forceDetect:星河' },
    });
    expect(isWorkspaceCorrectionForceDetectMatch(result[1])).toBe(true);
  });

  test('every mention in the body is masked, texts read in images are left to their own pass', () => {
    const text = '青禾，青禾\n[图片OCR]青禾';
    const inImage = { ...found(text, '青禾', 'org_name', 10), meta: { region: 'image_ocr' } };
    const result = applyUserRulePrecedenceToFinalMatches(
      [found(text, '青禾', 'org_name', 2), inImage],
      text,
      null,
      'general',
      [correction('forceDetect', '青禾')],
    );
    expect(spans(result)).toEqual(['青禾@0', '青禾@13', '青禾@3']);
    expect(result.map(isWorkspaceCorrectionForceDetectMatch)).toEqual([true, false, true]);
  });

  test('on a turned page a found text keeps its own box, and only the missed place gets one along its line', () => {
    const text = '青禾诉称青禾';
    const rects = [{ x: 50, y: 100, width: 10, height: 60 }];
    const charBoxes = [...text].map((char, at) => ({
      char,
      bbox: cornersOf({ x: 50, y: 100 + 10 * at, width: 10, height: 10 }),
    }));
    const bbox = { x: 50, y: 141, width: 10, height: 19 };
    // Its offsets are those of a run over this page alone.
    const second = { ...found(text, '青禾'), position: { start: 90, end: 92 }, pageNumber: 1 };
    const boxesWith = (structure?: object) => {
      const unit = { globalStart: 0, globalEnd: 6, text, pageNumber: 1, anchors: [{ rects }], structure };
      return applyUserRulePrecedenceToFinalMatches(
        [{ ...second, meta: { region: 'image_ocr', bbox } }],
        text,
        null,
        'contract',
        [correction('forceDetect', '青禾')],
        { fileType: 'mixed', text, units: [unit] },
      ).map(({ meta }) => meta.bboxes ?? [meta.bbox]);
    };
    expect(boxesWith({ pdf: { charBoxes } })).toEqual([[bbox], [{ x: 50, y: 100, width: 10, height: 20 }]]);
    expect(boxesWith()).toEqual([[bbox], rects]);
  });

  test('on pages a text gets the page and the part of the line where it stands', () => {
    const rects = [{ x: 100, y: 50, width: 80, height: 12 }];
    const document: CanonicalRuleDocument = {
      fileType: 'pdf',
      text: '买方为青禾公司\n卖方星河\n公司青禾\n霁蓝',
      units: [
        {
          globalStart: 0,
          globalEnd: 7,
          text: '买方为青禾公司',
          pageNumber: 1,
          anchors: [{ pageNumber: 1, rects }],
        },
        {
          globalStart: 8,
          globalEnd: 12,
          text: '卖方星河',
          pageNumber: 1,
          anchors: [{ pageNumber: 1, rects }],
        },
        {
          globalStart: 13,
          globalEnd: 17,
          text: '公司青禾',
          pageNumber: 2,
          anchors: [{ pageNumber: 2, rects }],
          structure: {
            ocr: {
              charBoxes: [10, 20, 30, 40].map((x) => ({
                bbox: [
                  [x, 5],
                  [x + 9, 15],
                ],
              })),
            },
          },
        },
      ],
    };
    const text = '买方为 青禾公司\n卖方星河\n公司青禾\n霁蓝';
    const corrections = ['青禾', '星河 公司', '霁蓝'].map((pattern) => correction('forceDetect', pattern));
    const apply = (matches: PIIMatch[]) =>
      applyUserRulePrecedenceToFinalMatches(matches, text, null, 'contract', corrections, document);

    const [first, second, before, behind, unanchored] = apply([]);
    expect(first).toMatchObject({ original: '青禾', position: { start: 4, end: 6 }, pageNumber: 1 });
    expect(first!.bbox!.x).toBeCloseTo(100 + (3 / 7) * 80);
    expect(first!.bbox!.width).toBeCloseTo((2 / 7) * 80);
    expect(second).toMatchObject({ pageNumber: 2, bbox: { x: 30, y: 5, width: 19, height: 10 } });
    // A page end divides the text.
    expect([before, behind]).toMatchObject([
      { original: '星河\n公司', pageNumber: 1, bbox: { x: 140 } },
      { original: '星河\n公司', pageNumber: 2, bbox: { x: 10, width: 19 } },
    ]);
    expect(unanchored).toEqual({
      type: 'org_name',
      meta: {
        anchorStatus: 'missing',
        anchorReason: 'forced_rule_unanchored',
        operationSource: 'workspace-correction',
        forceDetectUnanchored: true,
        forceDetectPatternKey: '霁蓝',
      },
    });
    expect(apply(apply([]))).toHaveLength(5);

    const onSecondPage = { ...found(text, '青禾'), pageNumber: 2, bbox: { x: 1, y: 2, width: 3, height: 4 } };
    const moved = apply([onSecondPage]);
    expect(moved[0]).toMatchObject({
      position: { start: 16, end: 18 },
      bbox: { x: 1 },
      meta: { pageNumber: 2 },
    });
    expect(moved[1]).toMatchObject({ pageNumber: 1 });
  });
});
