/*
 * Runs the last filters over findings placed by hand and checks which of them survive, how far
 * they reach and how they are masked. A helper builds a finding from a text and a piece of it, a
 * second one hands it to the filters as a list of one, and many tests then look only at the length
 * of the result: 0 is dropped, 1 is kept. Cases often come in opposite pairs, because the same
 * piece is a firm in one sentence and a plain word in another, so a changed rule has to satisfy
 * both sides. The tests share no state.
 */
import { describe, expect, test } from 'vitest';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { maskFinally } from '../detection-order.ts';
import type { StageRun } from '../stages.ts';
import { finalizeDetectedTextMatches } from './match-filters.ts';
import { maskMainChainEntity, withFinalMask } from './match-masks.ts';

/**
 * Takes the first place where the piece stands, so a text with two mentions tests the earlier one:
 * in 蓝岛停业，蓝岛的老板已离开 the finding reaches from 0 to 2. The piece has to occur in the text, since
 * indexOf otherwise gives -1 and the position means nothing.
 */
function matchIn(text: string, type: string, original: string, meta: PIIMatchMeta = {}): PIIMatch {
  const start = text.indexOf(original);
  const position = { start, end: start + original.length };
  return { type, original, masked: '', position, confidence: 0.9, meta };
}

/**
 * A meta that is left out arrives in matchIn as undefined, which sets off the default there. The
 * type other doesn't keep contract rules away for certain: dropContractNoise also goes by words
 * such as 甲方 or 乙方 near the start of the text.
 */
function finalize(text: string, type: string, original: string, documentType = 'other', meta?: PIIMatchMeta) {
  return finalizeDetectedTextMatches([matchIn(text, type, original, meta)], text, documentType);
}

test('the boxes of a form name no organisation, a company beside a box does', () => {
  const found = (original: string) => finalize(`类型：${original}`, 'org_name', original).length;
  // Two legal forms in a row are the choices of a form, and 口 stands where an empty box would.
  const boxes = [
    '有限责任公司股份有限公司',
    '口股份有限公司',
    '□ 社会团体 □ 基金会 □ 社会服务',
    '☐☐控股',
    '☑ 合伙',
  ];
  expect(boxes.map(found)).toEqual([0, 0, 0, 0, 0]);
  // Here 口 belongs to the name, in 周口 as in 口子窖. 国有控股 is followed by a name of its own, and 基金会
  // without boxes around it stays.
  const names = ['☑周口有限责任公司', '国有控股天成股份有限公司', '口子窖股份有限公司', '基金会'];
  expect(names.map(found)).toEqual([1, 1, 1, 1]);
});

test.each(['name_cn', 'org_name', 'address'])('what a form asks for is no %s', (type) => {
  const found = (value: string) => finalize(`法定代表人：${value}`, type, value).length;
  expect(['[待补充]', '（请填写姓名）', '待定'].map(found)).toEqual([0, 0, 0]);
});

test('no label of an amount and no piece of a longer word is an organisation', () => {
  const found = (text: string, original: string) => finalize(text, 'org_name', original).length;
  expect(['价税合计（大写）', '合同总额(元)：'].map((label) => found(label, label))).toEqual([0, 0]);
  // 财政部 is cut out of 财政部门 and goes. In the last case of this test 门 belongs to 门口, so the
  // ministry stays.
  expect(found('上报同级财政部门', '财政部')).toBe(0);
  expect(found('财政部门口的合计公司', '合计公司')).toBe(1);
  expect(found('在财政部门口', '财政部')).toBe(1);
});

test('words that any firm or form has name no organisation', () => {
  const found = (name: string) => finalize(`${name}：`, 'org_name', name).length;
  const general = [
    '项目部',
    '工程管理部',
    '综合科',
    '属地派出所',
    '如贵公司',
    '自觉遵守公司',
    '年 月 日',
    '业余无线电',
  ];
  // The count that found returns serves as a truth value, so a failure lists the very words that
  // wrongly survived.
  expect(general.filter(found)).toEqual([]);
  // Near twins of the words above: 西坪 tells one 项目部 from others, and 富贵公司 ends just like 如贵公司. A
  // rule that looks only at the ending would lose them.
  const names = [
    '西坪项目部',
    '南湖派出所',
    '青禾公司',
    '富贵公司',
    '北京时间科技有限公司',
    '一封信书店',
    '现代摄影',
    '初始',
    '百味蛋糕',
    '青禾超市公司',
    '青州市公司',
  ];
  expect(names.filter(found)).toEqual(names);
  expect(finalize('签字：时年', 'name_cn', '时年')).toHaveLength(1);
});

// Each row holds a text and the piece of it that was taken for a firm. Some pieces are cut across
// words, as 污公司 out of 贪污公司 or 全国大 out of 全国大学; others are whole words for goods, prizes, headings
// or programs. Larkmo和 carries a conjunction along: listedSystems reads Larkmo and TeRNo out of
// the list before 等系统 and strips the 和 from the name before it looks it up.
test.each([
  ['递交给共享雨伞公司', '共享雨伞公司'],
  ['申领绿牌车资格以后载客', '绿牌车'],
  ['申请道路运输事业（下称海蓝车公司），未取得海蓝车公司资格', '海蓝车公司'],
  ['每月底向乙方报告银行流水', '乙方报告银行'],
  ['另找第三方专业评估师事务所', '第三方专业评估师事务所'],
  ['指控其贪污公司货款', '污公司'],
  ['采集多源图像', '多源'],
  ['投资方：股东注资', '股东注资'],
  ['特向学校申请免修', '特向学校'],
  ['企业官网的价格', '官网'],
  ['招標方式：逕洽廠商', '逕洽廠商'],
  ['初始金额：500', '初始'],
  ['初始放款日期', '初始'],
  ['交通拥堵治理研讨', '交通'],
  ['桃味汽水60瓶', '桃味汽水'],
  ['家长在青州市公司', '青州市公司'],
  ['QS世界大学排名', 'QS世界大学'],
  ['沟通 / Voice Training', 'Voice Training'],
  ['软件工程师信息部', '软件工程师信息部'],
  ['以“同舟奔远方、逐梦行”为主题', '同舟奔远方'],
  ['围绕青岗创造、青岗设计等创新方向', '青岗设计'],
  ['组建12支山乡支教团', '山乡支教团'],
  ['“追光远行”暑期社会实践团', '追光远行'],
  ['获得校园之星的荣誉称号', '校园之星'],
  ['4202210000冷冻鸡翅 18000千克', '冷冻鸡翅'],
  ['组织趣味协会活动', '趣味协会'],
  ['由全体业主代表大会选举', '全体业主代表大会'],
  ['（以下简称“筹备工作小组”）', '筹备工作小组'],
  ['工作量（单位：人天）', '人天'],
  ['送至甲方指定修理厂', '甲方指定修理厂'],
  ['1.兰岛项目进展', '兰岛'],
  ['投保个人终身寿险', '个人终身寿险'],
  ['星芒——一种面向浅水的探测器', '星芒'],
  ['破浪逐光 青州大学 一等奖', '破浪逐光'],
  ['逐光小队 获奖名单', '逐光小队'],
  ['青禾大数据竞赛组委会', '青禾大'],
  ['Design License of Pressure Vessels', 'Pressure Vessels'],
  ['//OrderTotalInfo//Decimal', 'OrderTotalInfo'],
  ['"PageSize": 10', 'PageSize'],
  ['存入图形数据库Larch中', 'Larch'],
  ['熟悉LarchDB', 'LarchDB'],
  ['属于LarchFramework的后续产品', 'LarchFramework'],
  ['发送给LarchTool装置', 'LarchTool装置'],
  ['随着Intranet的普及', 'Intranet'],
  ['并为Java Server Pages提供方案', 'Java Server Pages'],
  ['K07小组第七次会议', 'K07小组'],
  ['在夫妻公司上班', '夫妻公司'],
  ['中标的中小微企业可以融资', '中小微企业'],
  ['大会组委会\n主席：', '大会组委会'],
  ['脱贫奔小康的目标', '奔小康'],
  ['与杭州大佬合作', '杭州大佬'],
  ['设有国际医疗中心', '国际医疗中心'],
  ['招募城市加盟商', '加盟商'],
  ['海州市高校邀请赛', '海州市高校'],
  ['来源：海州省', '海州省'],
  ['Supplier Name：', 'Supplier Name'],
  ['刊登在《中国证券报》上', '中国证券'],
  ['由质量和计量监督管理机关处理', '质量和计量'],
  ['方便公司股东表决', '方便公司'],
  ['青禾蛋糕店\n西式糕点师', '西式糕点师'],
  ['证书名称\n发证机关\n发证时间', '发证机关'],
  ['出旗、奏唱国歌、升国旗', '奏唱国歌'],
  ['上半年全国大学英语六级考试', '全国大'],
  ['荣获C++程序设计大学B组二等奖', '程序设计大学'],
  ['荣获海西省中等职业学校学生技能大赛', '海西省中等职业学校'],
  ['经济性质有限责任公司（独资）', '经济性质有限责任公司'],
  ['Date of Issue\n2024', 'Date of Issue'],
  ['捷禾 拖车费 780.00', '拖车费'],
  ['团体 一等奖', '一等奖'],
  ['晚宴（专家楼）', '晚宴'],
  ['功能：增加网关支付方式', '增加网关支付'],
  ['购买商品、接受劳务支付的现金 128,400.00', '接受劳务支付'],
  ['持有衍生金融资产', '衍生金融'],
  ['机械制图 76 选修 正考 2.5', '正考'],
  ['SKU Code\n青禾商贸', 'SKU Code'],
  ['两室一厅，豪华装修，南北通透', '豪华装修'],
  ['市场营销与外联实务', '外联实务'],
  ['为培养大学生创新思维', '为培养大学'],
  ['第七届全国结晶与晶态测量大会通知', '晶态测量大会'],
  ['第七届全国结晶与\n晶态测量研讨会', '晶态测量研'],
  ['如公租房被收回', '如公租房'],
  ['因有关部门和银行监管失职', '因有关部门和银行'],
  ['计算机学院\n计算机科学与技术\n2024级', '计算机科学与技术'],
  ['升级掌上医院的页面', '掌上医院'],
  ['建设智慧医院、智慧校园', '智慧医院'],
  ['参加国家大学英语四级考试', '国家大学'],
  ['邀请海西省工艺美术大师三人', '海西省工艺美术大师'],
  ['荣获“十佳海西设计院”。', '海西设计院'],
  ['拥有“青州市工程研究中心”、“诚信单位”等荣誉称号', '青州市工程研究中心'],
  ['转发国务院办公厅通知', '国务院办'],
  ['改写React 所提供的组件', 'React 所'],
  ['事务合伙人的合伙企业（有限合伙）“青禾合伙”', '合伙企业（有限合伙）'],
  ['采用NodeJS Koa开发', 'NodeJS Koa'],
  ['乙方软件出现BUG的', 'BUG'],
  ['专业：市政中工 2 名', '市政中工'],
  ['在Ubuntu Linux 上编译', 'Ubuntu Linux 上'],
  ['服务器用OpenStack搭建', 'OpenStack'],
  ['熟悉Socket等协议', 'Socket'],
  ['用Kalman Filter算法估计', 'Kalman'],
  ['企业类型：股份制有限责任公司', '股份制有限责任公司'],
  ['位居全省百强榜首', '百强榜首'],
  ['服务等级协议（以下简称“SLA”）', 'SLA'],
  ['与甲方ERP系统对接', 'ERP'],
  ['雅思听力Listening 7.5', 'Listening'],
  ['由初始的7.05元/股调整至6.92元/股', '初始'],
  ['公司为签订设备销售合同而支付的佣金', '公司为签订设备销售合同而支付'],
  ['理财产品净值不足以支付给投资者', '理财产品净值不足以支付'],
  ['几名员工涉嫌非吸被查', '非吸'],
  ['敬爱的老师', '敬爱'],
  ['受新冠肺炎影响停业', '新冠肺炎'],
  ['携手共建美丽校园', '美丽校园'],
  ['由Web小组维护', 'Web'],
  ['海洋声学会议日程', '海洋声学会'],
  ['第九届全国海洋声学学术会议', '海洋声学'],
  ['轴承配件（三号库）260', '轴承配件'],
  ['1. 入户门密码锁\n2. 花洒', '入户门密码'],
  ['细石砼按方计价', '细石砼'],
  ['澜石K20 8+256G全网通5G原封(图)雾海蓝(未拆)', '雾海蓝'],
  ['6.4英寸 八核 超感光夜拍', '超感'],
  ['订舱 VGM 舱单', 'VGM'],
  ['物料名称：PCBA', 'PCBA'],
  ['一居55%/二居45%', '一居'],
  ['Top3公司占比', 'Top3公司'],
  ['政策：无变动', '无变动'],
  ['费用明细 单位：人民币（万元）', '人民币'],
  ['按3月12日送样的式样开模', '送样'],
  ['参与了Larkmo和TeRNo等系统的开发，是Larkmo和TeRNo项目组的成员', 'Larkmo和'],
  ['青州市劳动人事争议调解', '青州市劳动人'],
])('in %s stands no firm', (text, original) => {
  expect(finalize(text, 'org_name', original)).toEqual([]);
  // The same words inside the full name of a firm have to stay. slice(3) cuts off 乙方：, so for 拖车费
  // the finding is 青禾拖车费有限公司. A rule that searches for its word anywhere, instead of testing the
  // whole name or what stands around it, fails here.
  const beside = `乙方：青禾${original}有限公司`;
  expect(finalize(beside, 'org_name', beside.slice(3))).toHaveLength(1);
});

// The other side of the table above, often with the same piece. For 海蓝车公司 the bracket behind
// 道路运输事业 is the same in both, but definedThings also wants a mention between 取得 and 资格; here the
// second mention is followed by 供货, so the name isn't taken for a licence. SLA depends on what its
// bracket explains: 服务等级协议 above, 星岚航空有限公司 here.
test.each([
  ['向共享传媒付款', '共享传媒'],
  ['甲方：兆瓦', '兆瓦'],
  ['申请道路运输事业（下称海蓝车公司），海蓝车公司供货', '海蓝车公司'],
  ['2024-3-6 东风配件 1200', '东风配件'],
  ['顺达汽车配件 300', '汽车配件'],
  ['汽车配件经营部 300', '汽车配件'],
  ['8+256G全网通5G 雾海蓝已付款', '雾海蓝'],
  ['向全新影像采购6.6英寸屏幕', '全新影像'],
  ['客户PCB于3月付款', 'PCB'],
  ['TOP1男装 1800', 'TOP1男装'],
  ['为Larkmo和TeRNo等系统集成商供货', 'Larkmo'],
  ['代理Larkmo、TeRNo等软件', 'Larkmo'],
  ['就职于Larkmo，参与了Larkmo和TeRNo等系统的开发', 'Larkmo'],
  ['乙方：电子开关', '电子开关'],
  ['SMT尚欠货款', 'SMT'],
  ['机构名称：五金螺丝', '五金螺丝'],
  ['青禾公司人事部', '青禾公司人'],
  ['河北省投未付款', '河北省投'],
  ['原告与Green Field Workshop签订合同', 'Green Field Workshop'],
  ['乙方：逐光战队', '逐光战队'],
  ['青禾商贸 沈岚 二等奖', '青禾商贸'],
  ['青禾小学 青州大学 一等奖', '青禾小学'],
  ['与NordHaven签订合同', 'NordHaven'],
  ['NordHaven框架协议', 'NordHaven'],
  ['与NordTool签订合同', 'NordTool'],
  ['NordTool向我司付款', 'NordTool'],
  ['采购NordHaven组件', 'NordHaven'],
  ['Java Coffee Trading has paid', 'Java Coffee Trading'],
  ['Business License of Nordhaven Services', 'Nordhaven Services'],
  ['在远大数据中心工作', '远大'],
  ['与文明网络签约', '文明网络'],
  ['青州市物理学会议事规则', '青州市物理学会'],
  ['参加海桐摄影学会议程安排', '海桐摄影学会'],
  ['帮信科技有限公司（以下简称“帮信”）', '帮信'],
  ['向北京时间线文化传媒有限公司付款', '北京时间线文化传媒有限公司'],
  ['青州艺术设计大学组织招聘会', '青州艺术设计大学'],
  ['青州交大创新大赛', '青州交大'],
  ['青州大学生在场', '青州大学'],
  ['第三届青禾科技大会', '青禾科技大会'],
  ['向海川大数据付款', '海川大'],
  ['青禾营业部按照约定付款', '青禾营业部'],
  ['青行营业按照约定付款', '青行营业'],
  ['供应商营口华业执照已注销', '营口华业'],
  ['在青禾超市购物', '青禾超市'],
  ['青州国际医疗中心', '青州国际医疗中心'],
  ['与NordHavenTradingLtd签订合同', 'NordHavenTradingLtd'],
  ['Supplier: NordHaven\nDate: 2024-01-02', 'NordHaven'],
  ['由Spring Valley Trading Ltd.供货', 'Spring Valley Trading Ltd.'],
  ['当事人：①青禾商贸有限公司②', '①青禾商贸有限公司'],
  ['青禾智能——新一代财务软件', '青禾智能'],
  ['签约方：海川、先进科技', '先进科技'],
  ['多次向新兴催要，新兴公司拒付', '新兴'],
  ['蓝岛停业，蓝岛的老板已离开', '蓝岛'],
  ['青禾劳务服务队的发票', '青禾劳务服务队'],
  ['在新兴酒店打工', '新兴酒店'],
  ['青禾公司（以下简称“装修公司”）', '装修公司'],
  ['被告：服装加工厂', '服装加工厂'],
  ['被告：服装厂', '服装厂'],
  ['由青禾装修施工', '青禾装修'],
  ['惠民集市的摊位', '惠民集市'],
  ['方便公司拒付货款', '方便公司'],
  ['青州新兴企业有限公司，新兴企业欠款', '新兴企业'],
  ['青禾监管银行未履行', '青禾监管银行'],
  ['被告：智慧医院', '智慧医院'],
  ['授予“青禾设计院”“诚信企业”称号', '青禾设计院'],
  ['以“青禾公司”称号经营', '青禾公司'],
  ['加入海西省院', '海西省院'],
  ['改写Nordhaven所提供的组件', 'Nordhaven所'],
  ['由Kalman Filter供货', 'Kalman Filter'],
  ['供货方Kalman Filter，', 'Kalman Filter'],
  ['高斯函数科技有限公司', '高斯'],
  ['Pearson分布在七十个国家', 'Pearson'],
  ['为青禾采购而支付的货款', '为青禾采购而支付'],
  ['向初始的老板付款100元', '初始'],
  ['购买CameraHouse的设备', 'CameraHouse'],
  ['星岚航空有限公司（以下简称“SLA”）', 'SLA'],
  ['Silver Lake Apparel Ltd (SLA)', 'SLA'],
  ['甲方：Listening，', 'Listening'],
  ['诉被告SLA买卖合同纠纷', 'SLA'],
])('in %s stands a firm', (text, original) => {
  // Only the number is compared, so a finding such as 青禾公司人 may come back with other ends and
  // still pass.
  expect(finalize(text, 'org_name', original)).toHaveLength(1);
});

test('a word in the name of a school is nobody', () => {
  const text = '文学与设计学院，文学到场';
  // 文学 is found at 0 to 2, inside the school at 0 to 7. The later mention before 到场 isn't handed
  // in, so the test covers only the overlap.
  const matches = [matchIn(text, 'org_name', '文学与设计学院'), matchIn(text, 'name_cn', '文学')];
  expect(finalizeDetectedTextMatches(matches, text, 'other')).toHaveLength(1);
});

test('what is printed on every licence stays readable', () => {
  const found = (text: string, type: string, original: string) => finalize(text, type, original).length;
  // The authority goes because 监制 follows it; where somebody appeals to it, it stays. A printing
  // firm stays even in such a note.
  expect(found('国家市场监督管理总局监制', 'org_name', '国家市场监督管理总局')).toBe(0);
  expect(found('向国家市场监督管理总局申诉', 'org_name', '国家市场监督管理总局')).toBe(1);
  expect(found('青州印务公司印制', 'org_name', '青州印务公司')).toBe(1);
  expect(found('网址：http://www.gsxt.gov.cn', 'website_url', 'http://www.gsxt.gov.cn')).toBe(0);
  expect(found('网址：http://qz.gsxt.gov.cn', 'website_url', 'http://qz.gsxt.gov.cn')).toBe(1);
});

test('a pattern and where a paper was printed are no address, and a telephone is no sum', () => {
  const found = (text: string, original: string, type = 'address') => finalize(text, type, original).length;
  // With × in place of the names this is a pattern to fill in. The next address also holds ××, but
  // a real town and a house number keep it.
  expect(found('具体到×省××市××县', '×省××市×')).toBe(0);
  expect(found('住青州市××路3号', '青州市××路3号')).toBe(1);
  // A title with year, volume and pages behind it is a citation. In the Oslo case 1950 comes after
  // a street and its number, and in the case of the Moss Trust a street follows, so both stay.
  expect(found('J. Natl. Sieves, 1956, 56: 89-98.', 'Sieves, 1956')).toBe(0);
  expect(found('Annals of Sand Energy, 28(3)', 'Sand Energy')).toBe(0);
  expect(found('Sieves,2009,79(8):773', 'Sieves', 'org_name')).toBe(0);
  expect(found('12 Harbour Street, Oslo, 1950, Norway', '12 Harbour Street, Oslo, 1950')).toBe(1);
  expect(found('Archives of the Moss Trust, 12 Harbour Street', 'Moss Trust, 12 Harbour Street')).toBe(1);
  // The telephone number isn't dropped but changes its type, so it remains a finding. The range
  // 5000-80000 has a similar shape and has to remain a sum.
  expect(finalize('金额 0571-86543210', 'contract_amount', '0571-86543210')[0].type).toBe('landline');
  expect(finalize('金额 5000-80000', 'contract_amount', '5000-80000')[0].type).toBe('contract_amount');
});

test('months of a career and shares of a listed company are no sums', () => {
  const found = (text: string, original: string) => finalize(text, 'contract_amount', original).length;
  // Both ends of a span of months go, whichever of them was found. With 单价 before it and 元 behind
  // it the same span is a range of prices.
  expect(found('2013.02 - 2017.06 测试工程师', '2017.06')).toBe(0);
  expect(found('2013.02 - 2017.06 测试工程师', '2013.02')).toBe(0);
  expect(found('单价2013.02 - 2017.06元', '2017.06')).toBe(1);
  // A firm before the months doesn't make them a sum, but 应付 before the firm does. A span that
  // runs backwards, as 2013.02 - 2011.05, is no time in a job and stays as well.
  expect(found('青禾公司 2013.02 - 2017.06 测试工程师', '2017.06')).toBe(0);
  expect(found('应付青禾公司 2011.05 - 2013.02', '2013.02')).toBe(1);
  expect(found('应付账款 2011.05 - 2013.02', '2013.02')).toBe(1);
  expect(found('结余 2011.05 - 2013.02', '2011.05')).toBe(1);
  expect(found('2013.02 - 2011.05', '2013.02')).toBe(1);
  expect(found('货款2013.02至今未付', '2013.02')).toBe(1);
  // Behind a large count of shares 2.71 is a percentage; behind 奖金 the same figure is money.
  expect(found('沈岚 38,512,300 2.71 0 无 0 未知', '2.71')).toBe(0);
  expect(found('沈岚 奖金 2.71 0 无 0', '2.71')).toBe(1);
});

test('a name has the same mask in a table as in the text', () => {
  // The finding arrives with a mask already set, and withFinalMask has to replace it, not keep it.
  const inTable = { ...matchIn('经办人 张建国', 'name_cn', '张建国'), masked: '***' };
  expect(withFinalMask(inTable).masked).toBe('张**');
});

test('a given name that stands alone is masked whole', () => {
  const text = '宋知礼到场，知礼先生签字';
  const matches = ['宋知礼', '知礼'].map((name) => matchIn(text, 'name_cn', name));
  // The run holds nothing but the text, and the cast hides that from the type checker: if
  // maskFinally came to read another field, it would get undefined here. A mask that leaves the
  // first character would show 知, half of the given name, so 知礼 becomes ** while 宋知礼 keeps its
  // surname.
  const masked = maskFinally(matches, { text } as StageRun) as PIIMatch[];
  expect(masked.map((match) => match.masked)).toEqual(['宋**', '**']);
});

test('a text that looks like no name is one behind a party label', () => {
  // The party label outweighs the look of the words: the same five characters stay behind 原告： and
  // go behind 合同.
  expect(finalize('原告：某甲公司员', 'name_cn', '某甲公司员')).toHaveLength(1);
  expect(finalize('合同某甲公司员', 'name_cn', '某甲公司员')).toEqual([]);
  expect(finalize('施工员到场', 'name_cn', '施工员')).toEqual([]);
});

test('names that many people have stay, though they end or begin like pieces of a sentence', () => {
  const names =
    '王建中 李福来 张学农 陈向前 任志强 刘镇宇 张大路 王建设 方敬之 额尔德木图 古丽娜尔·阿不都热依木 Klaus'.split(
      ' ',
    );
  // The list is split at spaces, so Klaus Weber can't be one entry. The text puts Weber behind the
  // last name, and the loop swaps Klaus for the full name.
  const text = `到场的有：${names.join('、')} Weber。`;
  for (const name of [...names.slice(0, -1), 'Klaus Weber']) {
    expect(finalize(text, 'name_cn', name), name).toHaveLength(1);
  }
});

test('a piece of a label that a line end breaks names nobody', () => {
  // 统一社 breaks off in the middle of 统一社会信用代码, so the rest of the label has to be sought past the
  // line end and the indent. In the last case 区主任 follows, which completes no label.
  expect(finalize('统一社\n  会信用代码：', 'name_cn', '统一社')).toEqual([]);
  expect(finalize('居\n民身份证号码', 'name_cn', '居\n民身')).toEqual([]);
  expect(finalize('经办人统一社\n区主任', 'name_cn', '统一社')).toHaveLength(1);
});

// A street or a building with a name of its own makes the place an address: 海宁路8号 and 云帆大厦 do, a
// floor such as 一楼 doesn't.
test.each([
  ['海宁路8号农产品交易平台', 1],
  ['海宁大道农产品交易平台', 1],
  ['云帆招标交易平台', 0],
  ['会议室', 0],
  ['一楼会议室', 0],
  ['小區服務中心辦公室', 0],
  ['云帆大厦会议室', 1],
])('whether %s is an address: %i', (place, count) => {
  expect(finalize(`地址：${place}`, 'address', place)).toHaveLength(count);
});

// The number behind 乘 is that of a bus line, not of a house. A road or square named only for the
// ride goes, but where somebody lives stays, even if the finding has swallowed 乘12路.
test.each([
  ['海桐大道乘31路车', '海桐大道乘31', 0],
  ['到南山广场转乘205路', '南山广场', 0],
  ['在云岭桥站下车', '云岭桥', 1],
  ['从翠湖小区乘12路上班', '翠湖小区乘12', 1],
  ['住海桐路15号，乘12路可到', '海桐路15号', 1],
  ['家住海桐路乘12路可到', '海桐路乘12路', 1],
])('whether in %s stands the address %s: %i', (text, place, count) => {
  expect(finalize(text, 'address', place)).toHaveLength(count);
});

test.each([
  ['账号【shop_13900001111xK7b】', 'shop_13900001111xK7b'],
  ['登录名：lan_feng_13900001111_2。', 'lan_feng_13900001111_2'],
  ['电话____13900001111____', '13900001111'],
])('a log-in that holds a telephone number is masked whole: %s', (text, whole) => {
  // The finding has to grow from the number to the whole log-in, since the rest would otherwise
  // stay readable. Underscores alone are the blank line of a form and add nothing. An empty result
  // throws here.
  const [{ original, position }] = finalize(text, 'mobile', '13900001111');
  // Compares the span as well as the text, so that a grown original with its old position fails.
  expect([original, text.slice(position.start, position.end)]).toEqual([whole, whole]);
});

test('general words name no organisation', () => {
  const general = [
    ...['火锅店', '网上支付', 'Supplier', '有限责任公司', '有限责任公司（自然人独资）', '奖金 网上银行'],
    ...['REPORT', 'Kubernetes', 'WebSocket', 'TestTool App', 'Step3', 'Task8'],
    ...['应用研发部', 'SLA', 'Word Embedding', '卷积神经网络', '负责个人中心'],
  ];
  const names = ['老边火锅店', '招商银行 网上银行', 'Nordhaven', '青禾有限责任公司', 'OPPO', '张量网络'];
  // Every word stands in the same sentence without a party label, so its own wording decides. The
  // result keeps the order of the input and can therefore be compared with names directly.
  const kept = [...general, ...names].filter(
    (name) => finalize(`由${name}办理`, 'org_name', name).length > 0,
  );
  expect(kept).toEqual(names);
});

// What stands next to the number decides. In 12圆钢条 the 圆 belongs to 圆钢, round steel, while in
// 3200圆钢管款 it is the currency before 钢管. The 13% on the line below 300 is a figure of its own, but
// in $15\n\\%$ the signs enclose a formula for 15 per cent.
test.each([
  ['费用由乙方承担；\n4)战争', '4)', false],
  ['占比 0 % ，', '0', false],
  ['GB/T 1234-2010', '1234', false],
  ['保险条款 168号 11\n健康保险', '11', false],
  ['工资 03:07:35', '07', false],
  ['税额 300\n13%', '300', true],
  ['罚款＞5000的', '5000', true],
  ['占 5000元 %', '5000元', true],
  ['占有$15\n\\%$的份额', '$15', false],
  ['总额$3,000 ，税率5%', '$3,000', true],
  ['停车费:20310517KLM004', '20310517', false],
  ['总价款1250000B2-301', '1250000', true],
  ['12圆钢条10吨', '12圆', false],
  ['3200圆钢管款', '3200圆', true],
  ['另有600圆钢板款', '600圆', true],
  ['付500圆棒材', '500圆', true],
])('%j: whether %s is a sum: %s', (text, original, isSum) => {
  expect(finalize(text, 'contract_amount', original)).toHaveLength(isSum ? 1 : 0);
});

describe('in a contract', () => {
  // By the rule for short numbers 120 has three digits and goes, unless 元 stands in the finding, a
  // money label such as 违约金 stands before it or its meta marks it as a figure per share. 106,000
  // has six digits and is never tested further.
  test.each<[string, string, string[], PIIMatchMeta?]>([
    ['共计120件', '120', []],
    ['共计120元', '120元', ['120元']],
    ['增值税税率6%，价税合计106,000元', '106,000元', ['106,000元']],
    ['税率为13', '13', []],
    ['违约金120', '120', ['120']],
    ['共计120', '120', ['120'], { source: 'table_financial_amount_docx', amountKind: 'per_share' }],
  ])('the amount in %s', (text, original, expected, meta) => {
    const kept = finalize(text, 'contract_amount', original, 'contract', meta);
    expect(kept.map((match) => match.original)).toEqual(expected);
  });

  test('the authority that issued the model text is no party', () => {
    const issuer = '深圳市市场监督管理局';
    // The issuer starts at 7 here and at 8 in the next case, both below 1400, and its own name
    // already makes the text count as a template, so it goes even behind 甲方. In the last case it
    // starts at 4 + 1500 + 3 = 1507: the head then holds no template word, and the party stays.
    expect(finalize(`合同示范文本 ${issuer}制定`, 'org_name', issuer, 'contract')).toEqual([]);
    expect(finalize(`采购合同 甲方：${issuer}`, 'org_name', issuer, 'contract')).toEqual([]);
    expect(
      finalize(`采购合同${'。'.repeat(1500)}甲方：${issuer}`, 'org_name', issuer, 'contract'),
    ).toHaveLength(1);
  });
});

// A mailbox name of one character is hidden whole, while a longer one shows its first two. Hyphens
// in a telephone number are gone from the mask. The last row has ten characters but eight stars,
// so that mask doesn't tell the length.
test.each([
  ['name_cn', '张三丰', '张**'],
  ['email', 'a@qq.com', '*@q***.com'],
  ['email', 'abc@qq.com', 'ab***@q***.com'],
  ['phone', '13800138000', '138****8000'],
  ['phone', '138-0013-8000', '138****8000'],
  ['other', '一二三四五六七八九十', '********'],
])('the mask of a %s: %s', (type, text, mask) => {
  expect(maskMainChainEntity(type, text)).toBe(mask);
});
