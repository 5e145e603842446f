import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { doAtOnce } from '#shared/long-work.ts';
import { GUESSED_NAMES } from '../rule-mode/guesses/guessed-names.ts';
import { type NameFinders, namedByTextWork } from './named-by-text.ts';

function found(text: string, matches: PIIMatch[] = [], find?: NameFinders): string[] {
  return doAtOnce(namedByTextWork(text, matches, {}, find))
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
  ['姓名林晓舟\n联系人方式\n申请人时声明 特此\n签署本人姓名章等。', ['林晓舟']],
  [
    '证人佘的证言证实，佘和丈夫在家。证人郝证实。证人应证明，证人的证言，被害人方的陈述，被告人和供述，证人方的证言',
    ['证人佘', '佘和', '证人郝', '证人方'],
  ],
  ['分析师：负责数据整理、建模、分析\n经办人：高兴、安然', ['高兴', '安然']],
  [
    '申请人：林晓舟 R30112233\n组员：沈方舟-2030011999\n参加：陈、李、吴总',
    ['林晓舟', 'R30112233', '沈方舟', '2030011999', '：陈', '、李', '吴总'],
  ],
  [
    '参考文献\n[3]林晓舟,沈方.云上的账本[J].青禾学报,2031(2):1-9.\n[4]青禾年鉴.云舟[M]\n[5] L. Tam, R. Moss, and Okoro. On Ledgers.',
    ['林晓舟', '沈方', 'L. Tam', 'R. Moss', 'Okoro'],
  ],
  [
    '[1] Tam, L. K., Moss-Rey, R., On ledgers.\n[2] Tam L, Okoro R J, et al. A ledger.\n[3] Tam, K., Daniel, A. V. A ledger.\n(1) Party A, Company B\n[4] U.S. Survey, Sand',
    ['Tam, L. K.', 'Moss-Rey, R.', 'Tam L', 'Okoro R J', 'Tam, K.', 'Daniel, A. V.'],
  ],
  [
    '[1] L. Tam, Moss and Okoro. On ledgers.\n[2] U.K. Quist, R. Vane-rey. On ledgers.\nRoom A, Room B The rooms are let from 2016 on.',
    ['L. Tam', 'Moss', 'Okoro', 'U.K. Quist', 'R. Vane-rey'],
  ],
  [
    'Tam, L., Moss, R., & Okoro, K. (2016). Ledgers.\nTam L, Moss R, et al. A ledger.\nL. Tam, R. Moss. The third ledger. Norva, 2016.\n林晓舟,沈方.云上的账本[J].青禾学报,2031(2)\nPlan A, Plan B. Total of 2016',
    ['Tam, L.', 'Moss, R.', 'Okoro, K.', 'Tam L', 'Moss R', 'L. Tam', 'R. Moss', '林晓舟', '沈方'],
  ],
  [
    '主持人：`林晓舟` 记录人：“沈方舟”\n证人：“明白”\n证人：“全忘了”\n主持人：“有请嘉宾”',
    ['林晓舟', '沈方舟'],
  ],
  ['204815937 兜兜\n204815937 常常\n十大名校之一，专业优秀', ['204815937', '兜兜']],
  [
    'This is to certify that Yu Lan, male, registered byLinXiao Zhou. Issued by Xia Men, by Data Base\nSincerely yours,\n_.\nMo Lan',
    ['Yu Lan', 'LinXiao Zhou', 'Mo Lan'],
  ],
])('people whom the model may miss: %s', (text, names) => {
  expect(found(text)).toEqual(names);
});

test.each([
  ['分公司副总番国庆在场，番总无权辞退', ['番国庆', '番总']],
  ['陪审员来美娟，审：来陪审员有无发问？', ['来美娟', '来陪审员']],
  [
    '监理向世友、代小红。由向工汇报，代工收到联系单，代工生产，转向工地',
    ['向世友', '代小红', '向工', '代工'],
  ],
  ['造价公司的余工复核，请余主任签字，令狐总，小苗和老秦', ['余工', '余主任', '令狐总', '小苗', '老秦']],
  [
    '原代：无异议。\n施工单位：同意。\n戚国良：同意。\n原代：没有。\n施工单位：没有。\n戚国良：没有。',
    ['戚国良', '戚国良'],
  ],
  ['计泡重量（KG）：1\n丛林（采购部）：好\n向阳（HR）：好', ['丛林', '向阳']],
  ['后来镇里廖副镇长带人来，基金主任', ['廖副镇长']],
  ['老单把单据交来，请单会计核对。订单会计入账，清单主任已阅', ['老单', '单会计']],
  ['找马队长说情，设有喷泉、花园长廊', ['马队长']],
  ['合同已经寄出。\n方可儿\n杭州鹿鸣茶业有限公司', ['方可儿', '+杭州鹿鸣茶业有限公司']],
  ['人事Linda（林达）面试，Java（高级），楼上Tony老师', ['Linda', '林达', 'Tony']],
  ['采用Siemens（西门子）产品和Android（安卓）系统，Excel总表，App总下载量，Kevin总说', ['Kevin']],
  ['安居房\n2024年交付。\n方位图\n公司提供图纸。\n黄页\n电话簿', []],
  ['方可人：同意。\n代书人：同意。\n方可人：没有。\n代书人：没有。', ['方可人', '方可人']],
  ['用户真实姓名为必填项，小贩叫卖，老汉叫停，细毛真名叫什么', ['细毛']],
  [
    '答：辣椒真名叫文辉，他的真名叫什么。大头叫番国庆，大家叫他老王，大名叫什么，被告真名叫文辉',
    ['辣椒', '文辉', '大头', '番国庆', '文辉'],
  ],
  [
    '质检科柯工签收，我和覃工长、妥安全员在场，问冼队，隔壁的鲍老报警，派出所的雷所来了。养老服务，车队长，贵司副总，原告所称，施工方施工，区管家，各科室主任',
    ['柯工', '覃工长', '妥安全员', '冼队', '鲍老', '雷所'],
  ],
  [
    '批准：计   校对：沙\n审核：郝复核：税\n合计有沙子。收货人（签字）：蔡\n联系人：同\n还有一个姓佘的，他姓庞，百姓和企业',
    ['批准：计', '校对：沙', '审核：郝', '复核：税', '收货人（签字）：蔡', '姓佘', '姓庞'],
  ],
  [
    '任远、眼镜、来美娟三人在场，家属、街坊都看见了，眼镜去取钱。\n番国庆    向世友    鱼跃（代）',
    ['任远', '眼镜', '来美娟', '番国庆', '向世友', '鱼跃'],
  ],
  [
    '公司授权章程为我方代表，委托鱼跃出席，授权经理为代表，指派专人代为保管。列席人员：法律顾问明亮',
    ['章程', '鱼跃', '明亮'],
  ],
  [
    '佘定邦、水明玉到庭。佘母称不知情，佘、水二人离开，据佘介绍，水家老二在场。水母称重，水某些人',
    ['佘定邦', '水明玉', '佘母', '佘、水', '佘介绍', '水家'],
  ],
  ['由泰山、佘定邦、水明玉签收', ['泰山', '佘定邦', '水明玉']],
  ['佘定邦 水明玉 高晓翠 灼川 任远 来美娟', ['佘定邦', '水明玉', '高晓翠', '灼川', '任远', '来美娟']],
  ['任远诉蓝莓小镇劳动争议一案。蓝莓小镇的编辑', ['任远', '+蓝莓小镇', '+蓝莓小镇']],
  ['佘定邦、保安招牌、三叔存款、水明玉到场', ['佘定邦', '招牌', '存款', '水明玉']],
  ['涉及佘定邦、水明玉、本金、利息', ['佘定邦', '水明玉']],
  ['佘定邦、水明玉、运营、测量参加，佘定邦、水明玉、车辆、钢筋均已到场', ['佘定邦', '水明玉']],
  [
    '佘定邦到庭。将佘抓获，电脑系佘的书房所有，由佘本人使用，佘和丈夫，对佘的确认',
    ['佘定邦', '将佘', '佘的', '佘本人', '佘和'],
  ],
  ['佘定邦、高晓翠到庭。将佘抓获，将高抓获，房价将高于去年', ['佘定邦', '高晓翠', '将佘', '高抓获']],
  [
    '佘定邦、高晓翠到庭。听说翠哥我认识，邦弟没来，邦弟子、邦弟弟、翠哥们、学弟、表姐',
    ['佘定邦', '高晓翠', '翠哥', '邦弟'],
  ],
  [
    '佘定邦（以下简称“出借方”）、高晓翠（以下简称“业绩承诺人”）、任远（以下简称“《关注函》”）、水明玉（以下简称“小方”）',
    ['佘定邦', '高晓翠', '任远', '水明玉', '小方'],
  ],
  [
    '管理层：查看\n平时成绩(40%)：考勤\n全权代表(签字)：\n管理层：导出\n平时成绩(60%)：作业\n全权代表(签字)：\n授权代表出席',
    [],
  ],
  ['类型\n型有限责任公司，以“青州市水质检测服务中心”为依托，“青州市服务”中心', ['+青州市水质检测服务中心']],
  ['来美娟到场。来工汇报，会上来工提出意见，来工作报告', ['来美娟', '来工', '来工']],
  ['全体队员为任远文辉高晓楠\n本队参赛', ['任远', '文辉', '高晓楠']],
  ['文辉 汪青禾 李知秋\n经理 电话 地址', ['文辉', '汪青禾', '李知秋']],
  ['联系人：水秋\n电　话：略\n经营者：辛桐\n地 址：略', ['水秋', '辛桐']],
  ['被告时某自2015年起，欧阳某某（甲）和水某(1)到场', ['时某', '欧阳某某（甲）', '水某(1)']],
  ['法人：时某涉及8人\n青州市水某涉及6人，青州市管某些事，青州市沈某路，青州市区某酒吧', ['时某', '水某']],
  ['候选人姓名 得赞成票\n1 任远 46', ['任远']],
  [
    '联系方式：任远,85123407；联系人：文辉（二楼） 6512-3407，来美娟，20210304前，代小红，8512345元',
    ['任远', '85123407', '文辉', '6512-3407', '来美娟', '代小红'],
  ],
  ['任远诉被告佘定邦买卖合同纠纷，文辉诉你侵害商标权纠纷', ['任远', '佘定邦', '文辉']],
  ['任远诉你好蓝莓劳动争议一案', ['任远', '+你好蓝莓']],
  ['审判员　　任远二〇一四年十一月　书记员　　佘定邦一九九八年', ['任远', '佘定邦']],
  ['保安占队长：监控坏了\n班主任：安然\n施工队长：安宁', ['安然', '安宁']],
  [
    '会计辛苦曾经反对，后来找辛会计。会计辛勤工作\n推选苗圃妈妈、甘泉爸爸和古奶奶，孩子妈妈：不行',
    ['辛苦', '辛会计', '甘泉'],
  ],
  [
    '群主“风中的承诺”，微信名：A建材老郑，转账给了“快乐老家”，“冬瓜”即任远，冬瓜走了',
    ['风中的承诺', 'A建材老郑', '快乐老家', '冬瓜', '任远', '冬瓜'],
  ],
  [
    '2023-05-11 09:02 木工班-张广\n到了\n2023-05-11 09:05 支模-张广\n好\n2023-05-11 09:07 李响\n收到',
    ['张广', '张广', '李响'],
  ],
  ['经营者：有\n不得使用网名辱骂他人，昵称发布不实信息，昵称静待花开，\n经营者：无', ['静待花开']],
  ['修改昵称\n昵称 保存\n昵称 静待花开', ['静待花开']],
  [
    '原告任远和时某到场。现任董事长、时任经理向法官陈述，原经理和主任提高工资，由总经理任经理，竣工和施工，对方律师、最高法官、安全主任',
    ['任远', '时某'],
  ],
  [
    '高晓翠、时某、车平到场。高处作业，高总价，发生争议时所产生的费用，时处冬季，车队、车库，车工，参加人员：任远、监理、设计院。饮料：王老吉、可乐',
    ['高晓翠', '时某', '车平', '任远'],
  ],
  [
    '任远、时某到场。“收到”系任远书写，“收款人”为任远，双方收到。公司名为合作，实为借贷，原名称不变，',
    ['任远', '时某'],
  ],
])('beside the model: people whom %s calls by title or nickname', (text, names) => {
  const known = '番国庆 来美娟 向世友 代小红 文辉 任远 时某 佘定邦 水明玉 高晓翠 车平 老单'
    .split(' ')
    .filter((name) => text.includes(name));
  expect(
    found(
      text,
      known.map((name) => byModel(text, 'name_cn', name, 0.95)),
    ),
  ).toEqual(names);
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

test('a name in a list ends before the date', () => {
  const text = '请佘定邦、沈岚于 2031 年3月到场';
  const matches = ['佘定邦', '沈岚于'].map((name) => byModel(text, 'name_cn', name, 0.95));
  expect(found(text, matches)).toEqual(['佘定邦', '沈岚']);
});

test.each([
  ['账由方向签字，转给安宁。证人支持到庭陈述，关键回复称', ['方向', '安宁', '支持', '关键']],
  [
    '成员：严格、白露、卢海鸥。\n参会：康健、高兴\n记录：文静',
    ['严格', '白露', '卢海鸥', '康健', '高兴', '文静'],
  ],
  ['去找物业明白，可能在高兴那里\n\n容易\n2023年9月14日', ['明白', '高兴', '容易']],
  ['申请人：马上，曾用名马小上。患者花生，女。孙子当当在家', ['马上', '马小上', '花生', '当当']],
  ['满堂彩由周末经营。周末承认超时营业，周末已签收通知。不再租给周末。', ['周末', '周末', '周末']],
  ['前台富强（英文名Ruby）说，英文名称略', ['Ruby']],
  [
    '与专家谈判。谈判由采购部组织，谈判开始前准备，谈判没有达成一致，谈判记录归档。被告明明知道，董事会会议，无业，身份证号略，保持口腔卫生',
    [],
  ],
  [
    '水泥到场后复核，水泥签收，水泥没有受潮。单据签收后由单据保管人签字，单据复核无误。随时汇报，随时告诉我。被告迟迟不还，证人清清楚楚看见原告重重摔倒，药品英文名Tylenol',
    [],
  ],
  ['被告当场签字，证人明确表示，发展方向明确，法院支持原告，让时间证明，由单位盖章，员工安全', []],
  ['经双方代表签字，被告补充陈述，由平台负责，请依法处理，请妥善保管，退还原物，周一到场', []],
  [
    '仲裁员：双方到齐没有？\n旁听人员：等一下。\n仲裁员：听明白没有？\n被申请人律师：明白\n证人：行不行。\n仲裁员：证人叫什么名字？\n证人：高兴\n仲裁员：货物交给何人？\n证人：安静\n仲裁员：被申请人同意吗？',
    ['高兴', '安静'],
  ],
  ['参会：高兴，不迁移，现用名\n证人：明白', ['高兴', '明白']],
  [
    '去了老刘修车铺，又去皇朝KTV，路边开美味早餐店的，找小陈手机维修',
    ['+老刘修车铺', '+皇朝KTV', '+美味早餐店', '+小陈手机维修'],
  ],
  ['梧桐商业广场已开业，隔壁是砺岚健身房。', ['+梧桐商业广场', '+砺岚健身房']],
  ['酒店健身房，拥有健身房，打造商业广场，休闲商业广场', []],
  [
    '我们先到照相馆，车送往修理厂，老房装修，在路边超市、两家棋牌室和专业摄影店，老旧门窗维修，小型家电回收，他开过早餐店',
    [],
  ],
])('people and shops that are called by everyday words in %s', (text, names) => {
  expect(found(text)).toEqual(names);
});

test('behind a surname of two characters the rest of the name goes with it, and a sentence does not', () => {
  const text = '东方是我同事，东方后来借了钱，卡主是他妹妹东方既明。监护人东方山，东方称，东方总，东方付。';
  const places = [...text.matchAll(/东方/g)].map(({ index: start }) => ({ start, end: start + 2 }));
  const matches = places.map((position) => ({ ...bySureModel(text, '东方'), position }));
  expect(found(text, matches)).toEqual(['东方', '东方', '东方既明', '东方山', '东方', '东方总', '东方']);
});

test('where the text shows somebody of that name, the word itself stays readable', () => {
  const text = '高兴签字后，大家都很高兴。会议成功结束。';
  const start = text.lastIndexOf('高兴');
  const matches = [
    byModel(text, 'name_cn', '高兴', 0.99),
    { ...byModel(text, 'name_cn', '高兴', 0.99), position: { start, end: start + 2 } },
  ];
  expect(found(text, matches)).toEqual(['高兴']);
  expect(found(text.slice(6), [byModel(text.slice(6), 'name_cn', '高兴', 0.99)])).toEqual(['高兴']);
});

test('a word between two people is hidden there, and elsewhere only where all in the list are people', () => {
  const confidenceOf = (text: string, word: string) => {
    const known = ['任远', '来美娟'].map((name) => byModel(text, 'name_cn', name, 0.95));
    const all = doAtOnce(namedByTextWork(text, known, {}));
    return all.find(({ original }) => original === word)?.confidence;
  };
  expect(confidenceOf('任远、眼镜、来美娟三人在场', '眼镜')).toBe(0.87);
  expect(confidenceOf('证据：任远、录音、来美娟', '录音')).toBe(0.84);
  expect(confidenceOf('任远、上海、来美娟', '上海')).toBeUndefined();
});

test.each([
  // Somebody whom one place names is named at the others, however the letters are typed.
  [
    '后来Molly把钥匙交给房东，molly 和 MOLLY 都签了，molly@qinghe.example',
    'Molly',
    ['Molly', 'molly', 'MOLLY'],
  ],
  ['Amy说好，找amy', 'Amy', ['Amy', 'amy']],
  // Words that are written like a name
  ['May说不去，由May负责。May 2023, you may go, May it be', 'May', ['May', 'May']],
  ['Spring说要改，用 Spring 框架，Spring 3.0', 'Spring', ['Spring']],
  ['Mark说好，Mark 一下重点', 'Mark', ['Mark']],
  ['Android 手机，Android说明', 'Android', ['Android']],
])('a name in Latin letters in %s', (text, name, names) => {
  expect(found(text, [byModel(text, 'name_cn', name, 0.99)])).toEqual(names);
});

test.each([
  ['任远2030011999、', ['任远', '2030011999']],
  ['任远（2030011999）、', ['任远', '2030011999']],
  ['任远 女 大二 203041820936\n', ['任远', '203041820936']],
  ['任远（E0231）、', ['任远', 'E0231']],
  ['已由E0231任远领取', ['E0231', '任远']],
  ['合同编号：A0231任远签字', ['任远']],
  ['任远（G1234次）、', ['任远']],
  // A date and a sum
  ['任远（20230507）', ['任远']],
  ['任远（12000000元）', ['任远']],
  ['任远20230507到场', ['任远']],
  ['任远12000000元', ['任远']],
])('the number of a student or an employee right behind a name is hidden with it: %s', (text, expected) => {
  expect(found(text, [byModel(text, 'name_cn', '任远', 0.99)])).toEqual(expected);
});

test.each([
  ['孩子在桂花巷小学上学', 'address', '桂花巷', '+桂花巷小学'],
  ['毕业于青州市云山路第二中学', 'org_name', '青州市云山', '+青州市云山路第二中学'],
  ['桂花巷小学生很多', 'address', '桂花巷', '桂花巷'],
])('a school that is called after its road is hidden whole: %s', (text, type, seen, whole) => {
  expect(found(text, [byModel(text, type, seen, 0.99)])).toEqual([whole]);
});

test.each([
  ['海州任远志高级中学', ['+海州任远志高级中学']],
  ['海州任远中学毕业', ['+海州', '任远']],
  ['海州任远中学高级教师', ['+海州', '任远']],
])('a school that is called after somebody is hidden whole: %s', (text, names) => {
  const matches = [byModel(text, 'org_name', '海州', 0.99), byModel(text, 'name_cn', '任远', 0.99)];
  expect(found(text, matches)).toEqual(names);
});

test('a hidden name that the model takes for a piece of its village leaves the village', () => {
  const text = '死者住海州市大坪乡杨家村水某隔壁';
  const seen = byModel(text, 'address', '海州市大坪乡杨家村水', 0.99);
  expect(found(text, [seen])).toEqual(['海州市大坪乡杨家村', '水某']);
});

test('a surname that begins the next word is none', () => {
  const text = '于某日付款，于总部签约，交付后方可使用。于某日前付清';
  const guesses = [byModel(text, 'name_cn', '于总', 0.95), byModel(text, 'name_cn', '方可', 0.63)];
  const start = text.lastIndexOf('于某');
  const real = { ...byModel(text, 'name_cn', '于某', 0.99), position: { start, end: start + 2 } };
  expect(found(text, [byModel(text, 'name_cn', '于某', 0.99), ...guesses, real])).toEqual(['于某']);
});

test('a name that breaks at the end of a full line is no shorter one', () => {
  const text = '第一，村里的五间瓦房和院里的那个参棚归国\n义，因为这几年都是他伺候我，写的我的名，归国忠。';
  expect(found(text, [byModel(text, 'name_cn', '归国忠', 0.9)])).toEqual(['归国忠']);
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

function bySureModel(text: string, name: string): PIIMatch {
  const match = byModel(text, 'name_cn', name, 0.99);
  return { ...match, meta: { ...match.meta, ner: { supported: true, type: 'name_cn', score: 0.99 } } };
}

test('the model cuts names of a list, and each is completed', () => {
  const text = '信息学部：\n任雨泽\n高思远\n钱乐来\n辛桐男';
  const matches = ['雨泽', '高思远', '钱乐', '辛桐'].map((name) => bySureModel(text, name));
  expect(found(text, matches)).toEqual(['任雨泽', '高思远', '钱乐来', '辛桐']);
});

test('what the model is sure of is completed, and found again where the model missed it', () => {
  const text = '茂森同意由费孝先仲裁。公茂森到场，菜园归茂森。\n仲裁员 费孝先';
  const matches = ['茂森', '费孝', '公茂森'].map((name) => bySureModel(text, name));
  expect(found(text, matches)).toEqual(['茂森', '费孝先', '公茂森', '茂森', '费孝先']);
});

test.each([
  [
    '林婉秋借款，他通过微信向婉秋转账。\n代老宋垫付',
    ['林婉秋', '向婉秋', '老宋'],
    ['林婉秋', '婉秋', '老宋'],
  ],
  [
    '林婉秋、向婉秋借款，他找向婉秋要钱。于知礼与宋知礼到场',
    ['林婉秋', '向婉秋', '于知礼', '宋知礼'],
    ['林婉秋', '向婉秋', '向婉秋', '于知礼', '宋知礼'],
  ],
])('no word before a name makes another person of it: %s', (text, byModel, names) => {
  expect(
    found(
      text,
      byModel.map((name) => bySureModel(text, name)),
    ),
  ).toEqual(names);
});

test('what an unsure model cut short, ran together or took for something else is put right', () => {
  const text =
    '联系人：税国强、江河。税国强赔偿。江河也在场，传真已收到。住址为深圳市南山区果品市场。\n深圳市福田区红荔路8号第1页，在安徽省淮南市凤台县签署';
  const matches = [
    byModel(text, 'org_name', '税国强'),
    byModel(text, 'name_cn', '江河也'),
    byModel(text, 'name_cn', '传真'),
    byModel(text, 'address', '深圳市南山区果品市'),
    byModel(text, 'address', '深圳市福田区红荔路8号'),
    byModel(text, 'address', '安徽省淮南市'),
  ];
  const addresses = ['深圳市南山区果品市场', '深圳市福田区红荔路8号', '安徽省淮南市凤台县'];
  expect(found(text, matches)).toEqual(['税国强', '江河', '江河', ...addresses]);
});

test('a word that is a name as well is believed where the model is sure or sees it twice', () => {
  const text =
    '泰山称已付款。千惠不要钱，千惠的手表。核桃已收到。信科长调走，主刀医生在场，经营者英雄。2009年义成去世。';
  const twice = byModel(text, 'name_cn', '千惠', 0.8);
  const start = text.lastIndexOf('千惠');
  const matches = [
    byModel(text, 'name_cn', '泰山', 0.95),
    twice,
    { ...twice, position: { start, end: start + 2 } },
    byModel(text, 'name_cn', '核桃', 0.8),
    byModel(text, 'org_name', '信科', 0.7),
    byModel(text, 'name_cn', '刀医生', 0.93),
    byModel(text, 'org_name', '英雄', 0.7),
    byModel(text, 'name_cn', '义成', 0.99),
  ];
  expect(found(text, matches)).toEqual(['泰山', '千惠', '千惠', '信科长', '英雄', '义成']);
});

test('an unsure model is believed of an everyday word where the text tells what only people do', () => {
  const text = '苹果哭了，通知苹果的爷爷，西瓜很甜，卖西瓜。六指说要走，去找六指的老婆。蛋蛋左手常常脱臼';
  const matches = [
    byModel(text, 'name_cn', '苹果', 0.54),
    byModel(text, 'name_cn', '西瓜', 0.54),
    byModel(text, 'org_name', '六指', 0.7),
    byModel(text, 'name_cn', '蛋蛋', 0.54),
    byModel(text, 'name_cn', '常常', 0.54),
  ];
  expect(found(text, matches)).toEqual(['苹果', '六指', '蛋蛋']);
});

test.each([
  ['申请人：林浩男 41岁，《关于林浩的通知》', ['林浩', '林浩']],
  ['申请人：林浩男 41岁，林浩男称，林浩的', ['林浩男', '林浩男', '林浩']],
])('a sex that runs on behind a name is none of it: %s', (text, names) => {
  const matches = [...text.matchAll(/林浩男?/g)].map(({ 0: name, index }) => {
    const position = { start: index, end: index + name.length };
    return { ...bySureModel(text, name), position };
  });
  expect(found(text, matches)).toEqual(names);
});

test('a known firm that the model takes for a person stays one of the findings', () => {
  const text = '由谷歌承担责任';
  expect(found(text, [byModel(text, 'name_cn', '谷歌', 0.8)])).toEqual(['+谷歌']);
});

test('English names are known again in their short forms, in capitals or not', () => {
  const text =
    'Seller: YIZHU TRADING CO., LTD. Buyer: Michael Chen. Yizhu delivers, YIZHU TRADING warrants. Michael 明天飞深圳。Trading is free.';
  const matches = [
    byModel(text, 'org_name', 'YIZHU TRADING CO., LTD'),
    byModel(text, 'name_cn', 'Michael Chen', 0.99),
    byModel(text, 'name_cn', 'Michael 明', 0.95),
  ];
  expect(found(text, matches)).toEqual([
    '+YIZHU TRADING CO., LTD.',
    'Michael Chen',
    '+Yizhu',
    '+YIZHU TRADING',
    'Michael',
  ]);
});

test.each([
  ['与美岳、Kirmo、恒斐系统对接，恒斐供货，支持美岳、Java', ['+美岳', '+Kirmo', '+恒斐', '+恒斐', '+美岳']],
  ['包括美岳、禾优购、恒斐等企业，美岳、质量、恒斐', ['+美岳', '+禾优购', '+恒斐', '+美岳', '+恒斐']],
  [
    '松果巧克力工厂\n\nPinecone Cocoa\n\n松果巧克力工厂\nSales Contract\n松果巧克力工厂-订货单\nPINECONE COCOA - ORDER FORM',
    ['+松果巧克力工厂', '+Pinecone Cocoa', '+松果巧克力工厂', '+松果巧克力工厂', '+PINECONE COCOA'],
  ],
  ['张志明Solstice\n张志明Tel：', ['张志明', 'Solstice', '张志明']],
  [
    '松果巧克力工厂 Pinecone Research · 清单\n松果巧克力工厂 Vice President · 2031',
    ['+松果巧克力工厂', '+Pinecone Research', '+松果巧克力工厂'],
  ],
  ['Contact Person: xiaofang Li\nName: see above', ['xiaofang Li']],
  [
    '由青禾优采平台供货。特此公告！\n青禾优采平台\n2031年9月16日\n特此通知。\n招标代理机构\n2031年9月16日\n特此通知。\n请各单位遵照执行\n2031年9月16日',
    ['+青禾优采平台'],
  ],
  [
    'QLF 实业品牌委员会，AI科技\n中岳云矿总工办\n2021年3月8日\n工程管理部\n2021年3月9日',
    ['+QLF 实业', '+中岳云矿总工办'],
  ],
  [
    '9/F STAR PLAZA No. 12 East Road, Qingzhou\nZip Code: 262500',
    ['9/F STAR PLAZA No. 12 East Road, Qingzhou'],
  ],
])('beside the model: what stands next to the names of %j', (text, names) => {
  const known = { 美岳: 'org_name', 恒斐: 'org_name', 松果巧克力工厂: 'org_name', 张志明: 'name_cn' };
  const matches = Object.entries(known).flatMap(([name, type]) =>
    [...text.matchAll(new RegExp(name, 'g'))]
      // The model has seen 恒斐 at its last place only.
      .filter(({ index }) => name !== '恒斐' || index === text.lastIndexOf(name))
      .map(({ index }) => ({
        ...byModel(text, type, name, 0.95),
        position: { start: index, end: index + name.length },
      })),
  );
  const address = '12 East Road, Qingzhou\nZip Code';
  if (text.includes(address)) matches.push(byModel(text, 'address', address, 0.95));
  expect(found(text, matches)).toEqual(names);
});
