import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { doAtOnce } from '#shared/long-work.ts';
import { GUESSED_NAMES } from '../rule-mode/guesses/guessed-names.ts';
import { type NameFinders, namesInTextWork } from './reading.ts';

function found(text: string, matches: PIIMatch[] = [], find?: NameFinders): string[] {
  return doAtOnce(namesInTextWork(text, matches, {}, find))
    .toSorted((a, b) => a.position.start - b.position.start)
    .map(({ type, original, position }) => {
      expect(original).toBe(text.slice(position.start, position.end));
      return `${type === 'org_name' ? '+' : ''}${original}`;
    });
}

/** What the name model reports, right or wrong. */
function byModel(text: string, type: string, original: string, confidence = 0.85): PIIMatch {
  const start = text.indexOf(original);
  const position = { start, end: start + original.length };
  return { type, original, masked: '***', position, confidence, meta: { source: 'ner_direct' } };
}

function bySureModel(text: string, name: string): PIIMatch {
  const match = byModel(text, 'name_cn', name, 0.99);
  return { ...match, meta: { ...match.meta, ner: { supported: true, type: 'name_cn', score: 0.99 } } };
}

test.each([
  ['被告：粟勇，称没有钱还款。粟勇（以下称小粟）', ['粟勇', '粟勇', '小粟']],
  ['检察员但小龙出庭，证人王勇驾驶的车', ['王勇']],
  ['被告人税国强、粟勇到庭。粟勇犯盗窃罪。', ['税国强', '粟勇', '粟勇']],
  ['审 判 长　郗文静\n书 记 员　黎明', ['郗文静', '黎明']],
  ['董事签字：\n\n胡适宜\n\n成功\n\n二〇二四年', ['胡适宜', '成功']],
  ['姓名 覃玉梅 性别女 民族壮 出生', ['覃玉梅']],
  ['绰号“税老幺”、“老蔫儿”，在逃', ['税老幺', '老蔫儿']],
  ['外号叫大炮的先动手，以真名注册的账号、昵称为空的，小名单使用的', ['大炮']],
  ['证人买买提·艾合买提在庭审中陈述', ['买买提·艾合买提']],
  ['现场由佘江、占必成、易建签收', ['佘江', '占必成', '易建']],
  ['被告人邵云鹏，男，无业。', ['邵云鹏']],
  ['我和李响商量过了', ['李响']],
  ['被保证人陈闽生，电话略。闽生这个钱不算利息，大家和我们都知道', ['陈闽生', '闽生']],
  ['联系人：宋知礼，知礼先生已催告，请与知礼联系。知礼教育', ['宋知礼', '知礼', '知礼']],
  ['会计舒展都在场，我妹金花没去，小马哥，你来', ['舒展', '金花', '小马哥']],
  ['联系人：祝东风，东风当面点的钱，东风汽车', ['祝东风', '东风']],
  ['配偶同意提供担保，实际控制人应当在场，给儿子买婚房，常总，高总额', []],
  ['原告向本院提出申请，被告经传票传唤未到庭，董事会同意，原告方认为', []],
])('without the model: people whom %s shows', (text, names) => {
  expect(found(text, [], GUESSED_NAMES)).toEqual(names);
});

test.each([
  ['原告委托河南点石律师事务所起诉', ['+河南点石律师事务所']],
  ['款项汇入中国工商银行上海市漕河泾支行', ['+中国工商银行上海市漕河泾支行']],
  [
    '北京冀东果业有限公司（以下简称“冀东果业”）称，冀东果业已付款',
    ['+北京冀东果业有限公司', '+冀东果业', '+冀东果业'],
  ],
  ['北京冀东果业有限公司，英文缩写为JDGY。', ['+北京冀东果业有限公司', '+JDGY']],
  [
    '北京冀东果业有限公司\n（以下简\n称“冀东\n果业”）到庭，冀东果业已付款',
    ['+北京冀东果业有限公司', '+冀东\n果业', '+冀东果业'],
  ],
  [
    '武汉小石榴儿童用品有限公司未答复，要求小石榴公司停止销售',
    ['+武汉小石榴儿童用品有限公司', '+小石榴公司'],
  ],
  [
    '杭州冀东果业投资有限公司（冀果投）已付款，冀果投的账户',
    ['+杭州冀东果业投资有限公司', '+冀果投', '+冀果投'],
  ],
  ['杭州冀东果业股份有限公司（股份公司），股份公司的股东', ['+杭州冀东果业股份有限公司']],
  ['作品：[Kirmo科技](略)，AI科技，Web科技', ['+Kirmo科技']],
  ['Orchid Bay Capital Limited与甲方签约', ['+Orchid Bay Capital Limited']],
  ['L12345 Orchid Testing & Research Co., Ltd.', ['+Orchid Testing & Research Co., Ltd.']],
  ['申报单位(91350211M0001234XA)青州嘉禾贸易有限公司', ['+青州嘉禾贸易有限公司']],
  [
    'Ms. FANG, Mingyu works at Lanfeng (Hangzhou)\nTrading Co., Ltd. Mr. LI, Manager',
    ['FANG, Mingyu', '+Lanfeng (Hangzhou)\nTrading Co., Ltd.', 'LI'],
  ],
  ['ZHEJIANG HAINACHUAN LAW FIRM\n地址', ['+ZHEJIANG HAINACHUAN LAW FIRM']],
  ['青禾银行芜湖镜湖支行回函，青禾银行已放款', ['+青禾银行芜湖镜湖支行', '+青禾银行']],
  [
    '北京冀东建设有限公司（以下简称“冀东承包人”或“股份受让方”），冀东承包人施工，股份受让方',
    ['+北京冀东建设有限公司', '+冀东承包人', '+冀东承包人'],
  ],
  [
    '杭州萤火虫智能科技有限公司（以下简称“目标公司”或“萤火虫科技”），目标公司和萤火虫科技',
    ['+杭州萤火虫智能科技有限公司', '+萤火虫科技', '+萤火虫科技'],
  ],
  [
    '“一剪没”理发店欠租，一剪没歇业。字号“为民”，为民服务，为民的老板',
    ['+一剪没', '+一剪没', '+为民', '+为民'],
  ],
  [
    '在小伍修理铺维修，有个铺子叫百家好瓷砖，店名叫什么，附近的修理铺，路边超市',
    ['+小伍修理铺', '+百家好瓷砖'],
  ],
  ['“直营”店、“老字号”店铺与“零距离”体验馆，直营方式', []],
  ['开户行贵州银行毕节七星关支行', ['+贵州银行毕节七星关支行']],
  [
    '院长、航标测绘和潮汐观测重点实验室主任，兼任国家潮汐发电与灯塔安全工程技术研究中心副主任，省级重点实验室主任，各工程中心主任，他被任命为霁川潮汐预报重点实验室主任',
    ['+航标测绘和潮汐观测重点实验室', '+国家潮汐发电与灯塔安全工程技术研究中心', '+霁川潮汐预报重点实验室'],
  ],
  ['用于经营“强记油泼面”，经营“三无”产品', ['+强记油泼面']],
  ['该公司向银行借款，本公司和保险公司无关，文武的银行账户', []],
  ['尚欠银行贷款，开证银行，国有商业银行，售后服务部，报公安局备案，加入合作社', []],
])('without the model: organisations that %s shows', (text, names) => {
  expect(found(text, [], GUESSED_NAMES)).toEqual(names);
});

test.each([
  ['法定代表人：付清，经办人：高兴、安然。原告：李明，农民，住青州市', ['付清', '高兴', '安然', '李明']],
  ['审 判 长：黎明\n签字：\n税国强\n乙方（农户）：\n丙方（村委会）：待定', ['黎明', '税国强']],
  ['绰号“税老幺”、“老蔫儿”，外号叫大炮的先动手，昵称：无', ['税老幺', '老蔫儿', '大炮']],
  [
    '仲裁员：双方到齐没有？\n旁听人员：等一下。\n仲裁员：听明白没有？\n证人：明白\n仲裁员：证人叫什么名字？\n证人：高兴\n仲裁员：被申请人同意吗？',
    ['高兴'],
  ],
  [
    '原告李明于去年五月起诉至本院，被告北京冀东\n果业有限公司（以下简称“冀东果业”）称，冀东果业已付款',
    ['+北京冀东\n果业有限公司', '+冀东果业', '+冀东果业'],
  ],
  ['武汉小石榴儿童用品有限公司（以下简称“目标公司”或“小石榴”）', ['+武汉小石榴儿童用品有限公司', '+小石榴']],
  [
    '武汉小石榴财务有限公司（以下简称“财务公司”）与武汉小石榴有限公司（“母公司”或“控股股东”），《企业集团财务公司管理办法》',
    ['+武汉小石榴财务有限公司', '+武汉小石榴有限公司'],
  ],
  [
    'Orchid Testing & Research Co., Ltd.（600991），证券代码：839921',
    ['+Orchid Testing & Research Co., Ltd.', '600991', '839921'],
  ],
  [
    'Orchid & Brune GmbH ("O&B") pays Juniper Vale Ltd (hereinafter the "JV"), Lanfeng Ltd ("BUYER"). O&B and JV agree.',
    ['+Orchid & Brune GmbH', '+O&B', '+Juniper Vale Ltd', '+JV', '+Lanfeng Ltd', '+O&B', '+JV'],
  ],
  [
    'Norvik Services and\nTechnology (China) Ltd. Branch ("Norvik") pays the Orchid Society of Chemistry (hereinafter "OSC"). Norvik and OSC agree.',
    [
      ...[
        '+Norvik Services and\nTechnology (China) Ltd. Branch',
        '+Norvik',
        '+Orchid Society of Chemistry',
        '+OSC',
      ],
      ...['+Norvik', '+OSC'],
    ],
  ],
  // Neither what a party does or is, nor a word that stands before its name
  [
    'CONTRACT\n\nOrchid Testing and Research Ltd. (the "Buyer") runs the Hotel of Lanfeng Resorts Ltd. ("Lanfeng", the "Company"). The Buyer pays the Hotel.',
    ['+Orchid Testing and Research Ltd.', '+Lanfeng Resorts Ltd.', '+Lanfeng'],
  ],
  [
    'MADE BETWEEN ORCHID VALE LTD. ("ORCHID") by the Data Centre of Norvik Ltd., Juniper Vale Ltd. ("Juniper")',
    ['+ORCHID VALE LTD.', '+ORCHID', '+Norvik Ltd.', '+Juniper Vale Ltd.', '+Juniper'],
  ],
  ['The Orchid Society of Chemistry ("OSC") and the Application Interface ("API")', []],
  ['青州冀东果业有限公司（以下简称“卖方”），卖方交货', ['+青州冀东果业有限公司']],
  ['原告：单位，男，汉族。甲方：单位', ['单位']],
  ['双方努力，一家有限责任公司，(1)青州努力贸易有限公司', ['+青州努力贸易有限公司']],
  ['与专家谈判。谈判由采购部组织，被告明明知道，董事会会议，无业，水泥到场后复核，周一到场', []],
])('what %j says itself to be a name', (text, names) => {
  expect(found(text)).toEqual(names);
});

test.each([
  ['原告：王亚男 41岁', '王亚男', ['王亚男']],
  ['原告：李男 41岁', '李男', ['李男']],
  ['原告：王亚男，女，41岁', '王亚', ['王亚男']],
  ['主持人：朱雅男 记录人：陈刚', '朱雅', ['朱雅男', '陈刚']],
])('in %j, where blanks are gone and the model finds %s, stand %j', (text, byName, names) => {
  expect(found(text, [bySureModel(text, byName)])).toEqual(names);
});

test('what a text calls its own committee is no name', () => {
  const text = '青州大学校庆筹备委员会（以下简称“筹备委员会”）成立，筹备委员会每周开会';
  const committee = byModel(text, 'org_name', '青州大学校庆筹备委员会');
  expect(found(text, [committee])).toEqual(['+青州大学校庆筹备委员会']);
});

test('people and firms are known again by other forms of their names, unless the model only guesses', () => {
  const text =
    'Seller: YIZHU TRADING CO., LTD. Buyer: Michael Chen. Yizhu delivers. Michael 明天飞深圳，宋知礼在场，知礼先生付款，任建国到场';
  const names = ['Michael Chen', '宋知礼'].map((name) => bySureModel(text, name));
  const guess = byModel(text, 'name_cn', '任建国', 0.7);
  expect(found(`${text}，建国说`, [...names, guess])).toEqual([
    ...['+YIZHU TRADING CO., LTD.', 'Michael Chen', '+Yizhu', 'Michael'],
    ...['宋知礼', '知礼', '任建国'],
  ]);
});

test.each([
  [
    '林晓舟 3612-4555\n沈岚 3612-8001 (QM)\n佘定邦1913-2435\n郑敏 1913-2004',
    ['3612-4555', '3612-8001', '1913-2435', '1913-2004'],
  ],
  ['林晓舟 1912-1955\n沈岚 1955-1961\n佘定邦 1961-1978\n郑敏 3612-4555', []],
  ['林晓舟 0830-1730\n沈岚 0900-1800\n佘定邦 1300-2100\n郑敏 1900-2200', []],
])('in %j the telephones inside a firm are %j', (text, telephones) => {
  const people = ['林晓舟', '沈岚', '佘定邦', '郑敏'].map((name) => byModel(text, 'name_cn', name, 0.95));
  expect(found(text, people).filter((original) => /\d/.test(original))).toEqual(telephones);
});

test.each([
  ['任远2030011999、', ['任远', '2030011999']],
  ['任远（2030011999）、', ['任远', '2030011999']],
  ['任远 女 大二 203041820936\n', ['任远', '203041820936']],
  ['任远（E0231）、', ['任远', 'E0231']],
  ['已由E0231任远领取', ['E0231', '任远']],
  ['合同编号：A0231任远签字', ['任远']],
  ['任远（G1234次）、', ['任远']],
  ['联系人：任远\n85123407\n', ['任远', '85123407']],
  ['联系人：任远\n3200000 螺栓', ['任远']],
  // A date and a sum
  ['任远（20230507）', ['任远']],
  ['任远（12000000元）', ['任远']],
  ['任远20230507到场', ['任远']],
  ['任远12000000元', ['任远']],
])('the number of a student or an employee right behind a name is hidden with it: %s', (text, expected) => {
  expect(found(text, [byModel(text, 'name_cn', '任远', 0.99)])).toEqual(expected);
});
