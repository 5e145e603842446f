import { expect, test } from 'vitest';
import { classifyOrganization, groupOrgExemptionLedger, orgExemptedEntityIds } from './org-exemption.ts';

test.each([
  ['某某市中级人民法院', 'judicial'],
  ['某某市公安局某某分局', 'judicial'],
  ['某某司法鉴定中心', 'unknown'],
  ['国家税务总局某某市税务局', 'government'],
  ['某某市人力资源和社会保障局', 'government'],
  ['某某村股份经济合作社', 'government'],
  ['国家市场监督管理总局', 'government'],
  ['财政部', 'government'],
  ['宏发养殖专业合作社', 'unknown'],
  ['宏发建材经营部', 'unknown'],
  ['悦容美容中心', 'unknown'],
  ['仁康口腔诊所', 'unknown'],
  ['海景餐厅', 'unknown'],
  ['中铁二十局', 'unknown'],
  ['宏发集团管理委员会', 'unknown'],
  ['某某设计院', 'unknown'],
  ['某某大学附属医院', 'institution'],
  ['爱美整形医院', 'unknown'],
  ['甲市医院', 'institution'],
  ['乙省甲县第二医院', 'institution'],
  ['上海市第六中学', 'institution'],
  ['苏州第27小学', 'institution'],
  ['合肥学院', 'institution'],
  ['甲市仁康医院', 'unknown'],
  ['爱美都市医院', 'unknown'],
  ['仁康院区医院', 'unknown'],
  ['甲市启智小学', 'unknown'],
  ['中华慈善基金会', 'institution'],
  ['王建国慈善基金会', 'unknown'],
  ['安达驾校', 'unknown'],
  ['某某律师事务所', 'business'],
  ['中国工商银行股份有限公司某某市城南支行', 'financial'],
  ['某某市农行城东支行', 'financial'],
  ['某某银行物业管理有限公司', 'business'],
  ['宏发商行', 'business'],
  ['中原地产城西分行', 'business'],
  ['顺达五金加工行', 'business'],
  ['某某科技', 'unknown'],
])('%s is %s', (name, category) => {
  expect(classifyOrganization(name).category).toBe(category);
});

test('parties, restored names and what the user added stay masked', () => {
  const text = '被告：甲市公安局。';
  const profile = { orgExemption: { judicial: true } };
  const entities = [
    { id: 'court', text: '甲市人民法院' },
    { id: 'again', text: '甲市 人民法院' },
    { id: 'party', text: '甲市公安局' },
    { id: 'added', text: '乙市人民法院', meta: { reviewState: { status: 'user-added' as const } } },
    { id: 'bank', text: '甲市商业银行' },
  ].map((entity) => ({ ...entity, type: 'org_name' }));
  const exempted = (categoryOverrides = {}, restored: string[] = []) => [
    ...orgExemptedEntityIds(entities, text, profile, { categoryOverrides, restoredNames: new Set(restored) }),
  ];

  expect(exempted()).toEqual(['court', 'again']);
  expect(exempted({}, ['甲市人民法院'])).toEqual([]);
  expect(exempted({}, ['江苏省甲市人民法院'])).toEqual([]);
  expect(exempted({ judicial: false, financial: true })).toEqual(['bank']);
  const tellingOfParties = [
    { id: 'branch', type: 'org_name', text: '丙市农村商业银行城南支行' },
    { id: 'short', type: 'org_name', text: '丙市农村商业银行' },
    { id: 'of another document', type: 'org_name', text: '丁市商业银行' },
    { id: 'other', type: 'org_name', text: '中国银行' },
  ];
  const declared = '被告：丙市农村商业银行股份有限公司，住所地丙市。';
  const run = {
    categoryOverrides: {},
    restoredNames: new Set<string>(),
    partyNames: new Set(['丁市商业银行']),
  };
  const banks = { orgExemption: { financial: true } };
  expect([...orgExemptedEntityIds(tellingOfParties, declared, banks as never, run)]).toEqual(['other']);
  expect(groupOrgExemptionLedger(entities, text, profile)).toMatchObject([
    { label: '司法机关', items: [{ text: '甲市人民法院', occurrences: 2 }] },
  ]);
});

test.each([
  [
    '中国工商银行股份有限公司上海市张江支行',
    ['工行张江支行', '工行', '上海市工行', '工商银行', '中国工商银行浦东分行'],
    ['中国银行', '建行', '中国人民银行', '上海市浦东新区人民法院', '国家金融监督管理总局', '上海市公安局'],
  ],
  ['招商银行股份有限公司信用卡中心', ['招行', '招商银行上海分行'], ['工行', '上海银行']],
  ['甲县农村信用合作联社', ['甲县信用社', '信用联社'], ['乙县信用社', '甲县农行']],
  ['江苏江南农村商业银行股份有限公司', ['江南农商银行', '农商行'], ['武进农村商业银行', '招商银行']],
  [
    '甲市乙区市场监督管理局',
    ['乙区市场监管局', '市场监管局'],
    ['甲市乙区人民法院', '国家市场监督管理总局', '甲市乙区人民政府', '工行'],
  ],
  ['甲市公安局乙区分局', ['乙区公安分局', '甲市公安局'], ['甲市乙区人民法院', '甲市中级人民法院']],
  ['甲市中医院', [], ['甲市中院', '中行']],
  ['上海中建旅行社有限公司', [], ['建行', '中行', '浦发', '上海市人民政府']],
])('with %s as a party its short names are masked, and nobody else', (party, masked, readable) => {
  const profile = { orgExemption: { judicial: true, government: true, financial: true, institution: true } };
  const entities = [...masked, ...readable].map((text) => ({ id: text, type: 'org_name', text }));
  expect([...orgExemptedEntityIds(entities, `被告：${party}，住所地甲市。`, profile)]).toEqual(readable);
});

test.each([
  '甲方：张三    乙方：中国工商银行甲市支行',
  '原告：张三、中国工商银行甲市支行',
  '被告一：中国工商银行甲市支行\n被告二：张三',
  '甲　方 （采购人）：中国工商银行甲市支行',
  '贷款人：中国工商银行甲市支行',
  '被告中国工商银行甲市支行，住所地甲市。',
])('in %j the bank is a party; the court, a workplace and the bank of an account are none', (named) => {
  const profile = { orgExemption: { judicial: true, government: true, financial: true, institution: true } };
  const text = `${named}\n第三人：李四，女，甲市人民医院职工。开户行：中国建设银行甲市支行\n此致\n甲市人民法院`;
  const entities = ['中国工商银行甲市支行', '甲市人民医院', '中国建设银行甲市支行', '甲市人民法院'].map(
    (name) => ({
      id: name,
      type: 'org_name',
      text: name,
    }),
  );
  expect([...orgExemptedEntityIds(entities, text, profile)]).toEqual(entities.slice(1).map(({ id }) => id));
});
