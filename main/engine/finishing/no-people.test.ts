/*
 * Sends one marked finding at a time through finalizeDetectedTextMatches and checks whether any
 * finding comes back. The text around the marks matters as much as the marked word, so many rows
 * pair a word to drop with a close neighbour to keep. The tables differ in the meta they hand
 * over: a role that introduces the name, or the name model alone with a higher or lower score.
 */
import { expect, test } from 'vitest';
import type { PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { finalizeDetectedTextMatches } from './match-filters.ts';

/** The text with what stays of the finding between ⟦ and ⟧. */
function isKept(marked: string, meta: PIIMatchMeta): boolean {
  // Each row needs exactly one pair of marks. Without them `original` is undefined and the next
  // line throws; a mark at the very start just leaves `before` empty.
  const [before, original, behind] = marked.split(/[⟦⟧]/);
  // Offsets count in the text without the marks, with the end exclusive: 付⟦陶艺⟧工资 gives 1 to 3 in
  // 付陶艺工资. The rules slice the text around these offsets, so they must fit the string joined
  // below.
  const position = { start: before.length, end: before.length + original.length };
  // Latin names such as Kevin Hall go in as name_cn too, since most rules of isNobody ask for that
  // type.
  const match = { type: 'name_cn', original, masked: '', position, confidence: 0.9, meta };
  return finalizeDetectedTextMatches([match], before + original + behind, 'other').length > 0;
}

// In 小⟦计总⟧计 both seams make words, 小计 and 总计, so the finding goes; 张⟦计总⟧来过 has no such seams and
// stays.
test.each([
  ['发明人姓名 ⟦设计人⟧1', false],
  ['⟦设\n计\n人⟧\n(1)', false],
  ['姓名 林晓舟 ⟦学号⟧ S20481', false],
  ['收款人 ⟦全称⟧ 青禾公司', false],
  ['家庭成员：父、母、⟦姐妹⟧', false],
  ['审核员：⟦大专⟧(含)以上学历', false],
  ['规模(个人或⟦群体⟧)', false],
  ['1011小⟦计总⟧计798', false],
  ['进\n入\n阶\n⟦段\n通⟧\n知\n书', false],
  ['准确性、⟦时效性⟧、多样性', false],
  ['法官⟦通常会⟧要求', false],
  ['行驶至路口与⟦由北向⟧ 南左拐的', false],
  ['口服⟦阿莫西林⟧', false],
  ['被告⟦古丽西林⟧到庭', true],
  ['付⟦陶艺⟧工资', true],
  ['证人⟦铁艺⟧到庭', true],
  ['21:53\n⟦周一⟧\n青州市', false],
  ['患者服用⟦阿莫西林⟧胶囊', false],
  ['原告⟦沈李西林⟧到庭', true],
  ['先生：⟦您好⟧！', false],
  ['3月5号/⟦星六⟧ 林晓舟', false],
  ['竞赛中\n⟦荣获⟧：', false],
  ['致以真诚 的⟦祝福⟧。', false],
  ['原告的儿子⟦祝福⟧', true],
  ['二月五日\n⟦代书记员⟧ 林晓舟', false],
  ['不采信证人⟦证言⟧、收条', false],
  ['系受公司⟦蒙骗⟧签字', false],
  ['被告⟦饶恕⟧，男，汉族', true],
  ['与⟦诸被告⟧联系', false],
  ['安排⟦文职干⟧部', false],
  ['证实⟦经酒精⟧检测', false],
  ['将⟦钱转移⟧一空，', false],
  ['审理记录⟦段全文⟧：', false],
  ['原告⟦高兴⟧，男', true],
  ['昵称：⟦花光⟧', true],
  ['证人⟦林某某(甲)⟧、马某', true],
  ['律师：林晓舟 ⟦二零章⟧', false],
  ['想帮助⟦某某⟧，', false],
  ['记录人、⟦监标⟧人等人员', false],
  ['所有者 ⟦Registrant⟧', false],
  ['Attn: ⟦Finance Office⟧', false],
  ['Attn: ⟦Kevin Hall⟧', true],
  ['Attn: ⟦Kevin Hall Office⟧', true],
  ['取得⟦丰硕⟧成果', false],
  ['、⟦安委⟧汪青禾', false],
  ['请厂商⟦施作⟧防水', false],
  ['教授级⟦高工⟧', false],
  ['由⟦高工⟧验收', true],
  ['佳\n\n⟦尚可⟧\n\n尚可\n\n缺席', false],
  ['林晓舟、⟦尚可⟧、汪青禾', true],
  ['项目的⟦Dashboard⟧', false],
  ['林晓舟\n\n⟦作品题目⟧\n\n智能灌溉', false],
  ['司机配送导航 ⟦高家屯⟧ 王先生', false],
  ['⟦KQV★ABKQV★ABKQV★ABKQV⟧', false],
  ['学习⟦毛泽东⟧思想和理论', false],
  ['⟦严禁⟧将手机带入考场', false],
  ['参加贵院的⟦夏令营⟧。', false],
  ['队长⟦严肃地⟧批评了他', false],
  ['医生⟦温柔⟧地问', false],
  ['熟悉⟦Charles⟧抓包工具', false],
  ['修复⟦沈兰路⟧等三条道路', false],
  ['单位⟦代码⟧签名证书', false],
  ['甲、乙、丙、⟦丁四方⟧签订本协议', false],
  ['乙方与⟦丁四方⟧签订本协议', true],
  ['原告张丙、⟦丁三方⟧', true],
  ['丙、⟦丁晓岚⟧签字', true],
  ['马某国家知识产权局\n识\n⟦权局⟧\n国', false],
  ['找⟦权局⟧签字，国家知识产权局', true],
  ['用⟦霍夫⟧变换检测直线', false],
  ['按⟦霍夫⟧变换方法求解', false],
  ['⟦霍夫⟧变换了住址', true],
  ['原告：⟦程控⟧，住青州市', true],
  ['付款⟦后方可⟧提货', false],
  ['原告⟦高斯⟧变换方案后', true],
  ['⟦沈兰路⟧等三人到场', true],
  ['孩子的⟦小脸⟧冻红了', false],
  ['很多家长⟦都吐槽⟧过', false],
  ['学生⟦都兴奋地⟧说好', false],
  ['业主⟦都晓岚⟧到场', true],
  ['学生⟦都兴奋⟧地说好', false],
  ['原告⟦都建国⟧诉称', true],
  ['原告⟦都建国⟧地址', true],
  ['专家⟦佘*⟧、', true],
  ['表扬沈岚、⟦柯振中⟧等志愿者', true],
  ['由⟦Charles⟧陪同', true],
  ['⟦沈岚⟧ 几何 85', true],
  ['⟦沈岚⟧几何老师来电', true],
  ['打碎⟦沈岚⟧杯子', true],
  ['⟦機台虎⟧：A00123', false],
  ['⟦沈大虎⟧：13900001111', true],
  ['昵称：⟦高尔夫⟧', true],
  ['微信名：⟦群体⟧', true],
  ['“⟦姐妹⟧”', true],
  ['证人（⟦建国⟧）出庭', true],
  ['联系人：⟦方可人⟧', true],
  ['负责人 ⟦矶远量⟧ 电话', true],
  ['张⟦计总⟧来过', true],
  ['队长⟦江海⟧关门', true],
  ['联系人：⟦王国会⟧', true],
  ['申请人：⟦周一⟧，男', true],
  ['联系人：⟦May⟧', true],
  ['To ⟦Whom It May Concern⟧', false],
  ['参会：⟦石立人⟧', true],
  ['跟⟦三妹⟧一起', true],
  ['⟦新民⟧说已付款', true],
  ['原告⟦张称⟧诉称。开户行：', true],
])('whether %s names somebody: %s', (marked, isName) => {
  // Rows without a role in front, such as ⟦严禁⟧将手机带入考场, get this meta as well: being introduced
  // must not save a plain word.
  expect(isKept(marked, { source: 'role_line', ner: { introduced: true } })).toBe(isName);
});

test.each([
  ['⟦吉林⟧的玉米多在春节前售出', false],
  ['采用⟦Java Server⟧作为界面', false],
  ['调用⟦Dokan Library⟧中的方法', false],
  ['QQ\n⟦各类实验班⟧', false],
  ['⟦高斯⟧算法工程师', true],
  ['联系了⟦Tom Jenkins⟧', true],
  ['荣获第八届⟦蓝舟⟧杯大赛', false],
  ['学习⟦黎曼⟧几何', false],
  ['⟦沈岚⟧\n几何 96', true],
  ['⟦沈岚⟧猜想是邻居所为', true],
])('whether %s names somebody when only the model says so: %s', (marked, isName) => {
  const ner = { type: 'name_cn', score: 0.98 };
  expect(isKept(marked, { source: 'ner_direct', ner })).toBe(isName);
});

// 等6个品牌 behind 春燕 matches BRAND_BEHIND and makes it goods, while 等6人 does not.
test.each([
  ['由⟦成都⟧承担责任', true],
  ['承租方⟦从搬入⟧第一天起', false],
  ['承租方⟦从维新⟧第一次到场', true],
  ['包裹由⟦从玉兰⟧当日签收', true],
  ['出庭的有⟦安徽⟧、莫文澜', true],
  ['⟦沈阳⟧的妻子', true],
  ['决定⟦钢筋⟧折价6000元', false],
  ['收购⟦春燕⟧等6个品牌', false],
  ['⟦春燕⟧等6人', true],
  ['去⟦沈阳⟧工作', false],
  ['原告⟦清水健太⟧诉称', true],
  ['附件：⟦农村建设⟧', false],
  ['⟦全勤⟧向法庭提交收条', true],
  ['本月⟦全勤⟧\n奖金', false],
])('whether %s names somebody when the model is not sure: %s', (marked, isName) => {
  // 0.88 is still above LIKELY, so 沈阳 is not dropped for its score: 去 before it marks the place.
  const ner = { type: 'name_cn', score: 0.88 };
  expect(isKept(marked, { source: 'ner_direct', ner })).toBe(isName);
});

test('a word of which the name model is sure stays', () => {
  const ner = { type: 'name_cn', score: 0.99 };
  // 战友 ends in 友, which OF_MANY lists. isNobodyByWording asks isSureFinding before it reaches
  // isWordOfForms, and this finding depends on that order.
  expect(isKept('和⟦战友⟧去了', { source: 'ner_direct', ner })).toBe(true);
});
