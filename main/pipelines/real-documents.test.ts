import { afterAll, expect, test, vi } from 'vitest';
import { disposeNerService } from '#main/engine/ner/ner-service.ts';
import { checkMatchIntegrity } from '#main/entities/matches/match-integrity.ts';
import { type ExpectedFinding, loadDocuments, readMarked } from '#tests/documents/corpus.ts';
import { EngineFactory } from './engine-factory.ts';

// What a lawyer hands in, read by the whole engine with the real name model. A name that one place shows has to be
// covered at every place: one that stays readable gives the person away.

afterAll(() => {
  vi.unstubAllEnvs();
  disposeNerService();
});

async function detect(text: string) {
  const engine = await new EngineFactory(null).forTask();
  const { matches } = await engine.processTextInput(text, '材料.txt');
  return checkMatchIntegrity(matches, { documentKind: 'other' }).matches;
}

/** Marks, money signs and forms of address beside a name may go with it. */
const HARMLESS = /人民币|先生|女士|[¥￥\s，。；、（）()：:“”]/g;

function coverOf(text: string, spans: readonly { start: number; end: number }[]): Uint8Array {
  const cover = new Uint8Array(text.length);
  for (const { start, end } of spans) cover.fill(1, start, end);
  return cover;
}

function stillReadable(text: string, expected: ExpectedFinding[], cover: Uint8Array): string[] {
  return expected
    .filter(({ start, end }) => [...text.slice(start, end)].some((c, at) => c.trim() && !cover[start + at]))
    .map((finding) => `${finding.text} in ${text.slice(finding.start - 8, finding.end + 8)}`);
}

/** What the model takes for a name and nothing tells apart yet. A list that grows is a change for the worse. */
const KNOWN_FALSE_ALARMS = new Set(['顺德', '建国', '萌宝恒温器']);

test.each(loadDocuments())('nothing of $name stays readable, and little else is hidden', async (document) => {
  const { text, expected, tolerated } = document;
  const matches = await detect(text);
  expect(
    stillReadable(
      text,
      expected,
      coverOf(
        text,
        matches.map(({ position }) => position),
      ),
    ),
  ).toEqual([]);

  const harmless = [...text.matchAll(HARMLESS)].map(({ index, 0: mark }) => ({
    start: index,
    end: index + mark.length,
  }));
  const mayBeHidden = coverOf(text, [...expected, ...tolerated, ...harmless]);
  const tooMuch = matches.filter(({ position: { start, end } }) =>
    mayBeHidden.subarray(start, end).includes(0),
  );
  expect(tooMuch.map(({ original }) => original).filter((found) => !KNOWN_FALSE_ALARMS.has(found))).toEqual(
    [],
  );
});

test.each([
  '技术总监{{name_cn:Gregor Halloran}}于当日离境',
  '再由被告转给{{org_name:晟邦}}。',
  '船长{{name_cn:科瓦列夫斯基}}签收',
  '具状人：{{name_cn:沙马 阿依木}}',
  '又与{{org_name:荣昌证券}}、{{org_name:华砺钢铁}}签订协议',
  '事发时{{name_cn:威尔逊}}在场，{{name_cn:婷婷}}随后赶到',
  '借款人：{{org_name:ZKT精工公司}}。',
  '一审判令{{org_name:蒙自医院}}支付工程款，二审认定{{org_name:蒙自医院}}应当付息。',
  '被告指使{{name_cn:邵向岚}}私刻公司印章。证人{{name_cn:邵向岚}}到庭。',
  '被告人{{name_cn:邵云鹏}}，男，无业。',
  '石料由被告自行运走',
  '官网为{{website_url:https://www.lanfeng.com/about}}，APP另行下载',
  '立遗嘱人：{{name_cn:邵云鹏}}（代书）',
  '股东{{name_cn:安德森}}，瑞典籍，请贵司核实',
  '被告人{{name_cn:吐尔逊·热合曼}}犯盗窃罪',
  '凭证原件交{{org_name:四川岚衡会计师事务所}}',
  '住所：{{address:成都市武侯区天府大道北段88号3栋}}（“标的企业”或“甲方”）',
  'Please contact {{email:anna@lanfeng.com}} for details',
  'Email: {{name_cn:Anna Berg}} {{email:anna@lanfeng.com}}',
  '原告{{org_name:和硕县岚峰矿业有限责任公司}}诉称',
  '地址：{{address:14 Kingsway Road, Leeds LS1 4AB, UK}}',
  '共开挖土方12,460立方米，供水给二十万人。',
  '{{filing_no:黔ICP备2022004417号-3}}，{{filing_no:京公网安备 11010502030143号}}',
  '备案为{{filing_no:穗租备字2021第004417号}}',
  '第{{patent_no:202120583316.4}}号实用新型专利和发明专利（{{patent_no:201910447125.3}}）',
  '持有许可证{{cert_no:JY13302120417752}}及{{cert_no:SC10633021205518}}',
  '股东代码{{securities_account:A552019377}}、{{securities_account:0172635408}}',
  '他说先给{{contract_amount:二十万}}',
  '先转账{{contract_amount:35万}}，又刷了{{contract_amount:四十多万}}，还差{{contract_amount:五千}}。',
  '净重2,318克，执行GB/T 13930-2010。',
  '请于七日内汇至{{bank_card:6228483028851746072}}',
  '申请号{{patent_no:202030112233.X}}',
  '{{name_cn:芳姐}}在吗，{{name_cn:老邝}}那边钱到没',
  '跟单员{{name_cn:小裘}}曾向厂里反映。',
  '那你问问{{name_cn:倩倩}}，她老公在家',
  '上诉人暨原审被告人{{name_cn:路大海}}，男。',
  '尾款另行安排。顺祝商安！',
  '至今欠付{{contract_amount:2300余万元}}，已垫付{{contract_amount:4万多元}}，另有{{contract_amount:800余元}}。',
  '缴纳保证金{{contract_amount:贰万元}}，获利{{contract_amount:三十余万元}}，挥霍{{contract_amount:十万元}}。',
  '租赁备案号{{filing_no:沪房租备字（2022）第050317号}}',
  '该所出具了{{case_number:容信审字〔2024〕0216号}}报告，报告文号为{{case_number:中衡评报字（2024）第112号}}。',
  '支付{{contract_amount:5000}}美元及{{contract_amount:20万}}欧元，另付{{contract_amount:港币8000}}。',
  '原告{{name_cn:江山}}。同日{{name_cn:江山}}返回江山市，早高峰期间堵车，交易未成功。材料员：{{name_cn:成功}}。',
  '原审第三人：{{name_cn:章程}}，男。棉纱由{{name_cn:章程}}签收，与公司章程不符。',
  '约定{{name_cn:钱多多}}在{{address:高新区天府三街199号太平洋保险金融大厦负一层B107}}开设加盟店',
  'Write to {{email:jane@corp.com}}. For urgent matters call Ms. {{name_cn:Gutiérrez}}. Regards, {{name_cn:Jane}}',
  '{{org_name:Brightwater Logistics LLC}} and its staff. Notices to {{org_name:Brightwater}}: {{name_cn:Thomas Müller}}',
  '合同编号：20230318007。签于20240315，电表读数12345678，电话是{{landline:85123456}}、{{landline:85123457}}。',
  '借款{{contract_amount:陆拾万元整}}（小写：{{contract_amount:600000}}），第一笔{{contract_amount:40万}}，第二期3万平方米。',
  '被告：{{name_cn:金明}}，男。后{{name_cn:金明}}死亡，{{name_cn:金明}}籍贯四川。',
  'Agreement between {{org_name:Mapletree Robotics Pte. Ltd.}} and {{name_cn:Michael Tan}} (Passport No. {{passport:E1234567N}}). {{name_cn:Michael}} shall report.',
  '{{name_cn:钱女士}}的护照号码：{{passport:E1234567N}}，微信（{{wechat_id:qian_dd668}}）',
  '{{org_name:阳光}}与{{org_name:奔腾}}签订合作协议，{{org_name:阳光}}负责供货，{{org_name:奔腾}}负责销售。截至年底，{{org_name:奔腾}}欠{{org_name:阳光}}货款{{contract_amount:三十万元}}。{{org_name:阳光}}遂诉至法院。',
  '被告{{org_name:3M中国有限公司}}与{{org_name:OPPO广东移动通信有限公司}}均未到庭。',
  '由乙方所在地人民法院管辖。证人{{name_cn:王某10}}、{{name_cn:李某12}}到庭。双方尚有争议，尚差证据。',
  '后来又找了{{name_cn:老刘}}的施工队。被告{{org_name:上海浦江特种气体\n有限公司}}辩称公司无责。',
  '账由{{name_cn:方向}}签字。{{name_cn:方向}}称已付款，{{name_cn:老秦}}把图纸交给{{name_cn:方向}}。',
  '该户房号：{{address:5-2203}}，建筑面积118平方米。监控显示是{{address:5-2203}}的租客。',
])('exactly what is marked is found in %s', async (marked) => {
  const { text, expected } = readMarked('sentence', marked);
  const found = (await detect(text)).map(({ type, original, position }) => ({
    type,
    text: original,
    ...position,
  }));
  expect(found).toEqual(expected);
});

test('what a task is told to find stays found, however little it looks like a name or an amount', async () => {
  const rules = { org_name: ['优选', '本项目'], contract_amount: ['800', '12%'], name_cn: ['空调'] };
  const engine = await new EngineFactory(null).forTask();
  for (const [entityType, patterns] of Object.entries(rules))
    for (const pattern of patterns)
      engine.applyRuntimeRuleUpdate({ entityType, pattern, ruleType: 'whitelist' });
  const text = '租赁合同。优选的本项目由空调负责，费用800，税率12%。';
  const { matches } = await engine.processTextInput(text, '合同.txt');
  const found = checkMatchIntegrity(matches, { documentKind: 'other' }).matches;
  expect(found.map(({ original }) => original).sort()).toEqual(Object.values(rules).flat().sort());
});

test('without the model the rules still find nine names and numbers of ten', async () => {
  vi.stubEnv('NER_DIRECT', '0');
  let missed = 0;
  let all = 0;
  for (const { text, expected } of loadDocuments()) {
    const spans = (await detect(text)).map(({ position }) => position);
    missed += stillReadable(text, expected, coverOf(text, spans)).length;
    all += expected.length;
  }
  expect(missed / all).toBeLessThan(0.1);
});

test.each([
  '',
  '王',
  ' \n\t\u3000',
  '\ud800',
  '1234567890'.repeat(5_000),
  '（'.repeat(50_000),
  '甲'.repeat(50_000),
])('a text that nobody writes is read without a finding: %#', async (text) => {
  for (const mode of ['1', '0']) {
    vi.stubEnv('NER_DIRECT', mode);
    expect(await detect(text)).toEqual([]);
  }
});

test('offsets hold whatever stands between the characters', async () => {
  const plain = '原告王建国，电话13812345678，住北京市朝阳区建国路88号。';
  const wide = plain.replace(/\d/g, (digit) => String.fromCharCode(digit.charCodeAt(0) + 0xfee0));
  const spaced = [...plain].join('\u200b');
  for (const mode of ['1', '0']) {
    vi.stubEnv('NER_DIRECT', mode);
    for (const text of [plain, wide, `\udc00${plain}\ud83d`, `😀${plain}`, spaced]) {
      const found = (await detect(text)).map(({ position: { start, end } }) =>
        text.slice(start, end).normalize('NFKC').replaceAll('\u200b', ''),
      );
      // Through invisible characters only the model reads a name.
      const name = mode === '0' && text === spaced ? [] : ['王建国'];
      expect(found, `${mode} ${text}`).toEqual([...name, '13812345678', '北京市朝阳区建国路88号']);
    }
  }
});
