import { describe, expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { applyLawyerLetterPatterns } from './lawyer-letter-patterns.ts';

function findingsIn(text: string): string[] {
  return applyLawyerLetterPatterns(text).map(({ original, meta }) => `${original} ${meta.pattern}`);
}

describe('applyLawyerLetterPatterns', () => {
  test.each<[string, string[]]>([
    ['编号：（2023）青禾律函字第 12 号。', ['（2023）青禾律函字第 12 号 file_number_full']],
    ['青禾公通字〔2023〕12号', ['青禾公通字〔2023〕12号 file_number_official_gongtong']],
    ['检察院青禾检刑诉〔2023〕 5 号', ['青禾检刑诉〔2023〕 5 号 file_number_official_public']],
    [
      '某某银行深字〔2023〕 12 号',
      ['某某银行 official_org_name', '深字〔2023〕 12 号 file_number_official_generic'],
    ],
    ['星河律师事务所', ['星河律师事务所 law_firm_name']],
    ['青禾市星河区人民法院：', ['青禾市星河区人民法院 court_name_with_colon']],
    ['向青禾市第一中级人民法院提起', ['向青禾市第一中级人民法院 official_org_name']],
    ['委托本所张三律师。', ['张三 lawyer_name_firm']],
    ['受理张三与李四纠纷', ['张三 party_name_case', '李四 party_name_case']],
    ['现原告李四已委托', ['李四 party_name_delegate']],
    ['报案人： 王 五，', ['王 五 official_reporter']],
    ['犯罪嫌疑人李四的', ['李四 official_role']],
    ['被害人应当', []],
    ['兹证明张明 系我单位', ['张明 official_workcert']],
    ['审批人王五', []],
  ])('%s gives %j', (text, findings) => {
    expect(findingsIn(text)).toEqual(findings);
  });

  test('a name in the letterhead has a higher mask', () => {
    const firms = applyLawyerLetterPatterns(`星河律师事务所${'。'.repeat(100)}青禾律师事务所`);
    expect(firms.map(({ meta }) => meta.verticalOffset)).toEqual([-3, 0]);
  });

  test('organisations count at the edges of a document, banks also beside its title', () => {
    const filler = '甲。'.repeat(250);
    const found = (text: string) => findingsIn(text).filter((finding) => finding.includes('official_org'));
    expect(found(`立案决定书青禾市公安局。${filler}星河贸易有限公司。通知青禾银行。${filler}`)).toEqual([
      '青禾市公安局 official_org_name',
      '通知青禾银行 official_org_name',
    ]);
    expect(found(`${filler}青禾银行。${filler}`)).toEqual([]);
    expect(found('青禾银行。青禾银行 星河\n支行\n。本公司。应向青禾公司。原系青禾集团有限公司')).toEqual([
      '青禾银行 星河\n支行 official_org_name',
      '青禾集团有限公司 official_org_name',
    ]);
  });

  test('known matches compete by confidence, and a file number is no address', () => {
    const known = (type: string, text: string, original: string, confidence: number) => {
      const start = text.indexOf(original);
      return { type, original, confidence, position: { start, end: start + original.length } } as PIIMatch;
    };
    const text = '委托本所张三律师。';
    const outcome = (confidence: number) =>
      applyLawyerLetterPatterns(text, [known('name', text, '张三律', confidence)]).map(({ type }) => type);
    expect([outcome(0.9), outcome(0.86), outcome(0.8)]).toEqual([['name'], ['name'], ['name_cn']]);

    const number = '青禾路执字〔2023〕5号，青禾路5号';
    const addresses = [
      known('address', number, '青禾路执字〔2023〕5号', 1),
      known('address', number, '青禾路5号', 1),
    ];
    expect(applyLawyerLetterPatterns(number, addresses).map(({ type }) => type)).toEqual([
      'case_number',
      'address',
    ]);
  });

  test('long runs of what it looks for do not hang it', () => {
    for (const run of [
      '青',
      '报案人 ',
      '张 ',
      '公安局检',
      '律函字第1 ',
      '青禾公司',
      '受理张与',
      '（2023）',
    ]) {
      applyLawyerLetterPatterns(run.repeat(Math.ceil(20_000 / run.length)));
    }
    applyLawyerLetterPatterns(`姓名${' '.repeat(20_000)}`);
  });
});
