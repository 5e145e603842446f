// What the name model takes along on both sides of an organisation: a verb, a country, the next column.

import type { TextSpan } from '#shared/entities/pii-match.ts';

/** 登录市财政局, 中华人民共和国 青禾贸易有限公司 of two columns, 2015-2016学年青禾书院, 参赛院校 青禾大学 and 姓名或名称青禾贸易有限公司 of a form, 精通Photoshop, 判决支持青禾贸易有限公司的请求 */
const WORDS_IN_FRONT =
  /^(?:中华人民共和国\s*(?=.{4,}(?:公司|[）)])$)|学年(?=.{4})|(?:姓名或|单位|公司|企业|申请人)名称\s*(?=.{4})|(?:精通|熟[悉练]|掌握|使用)(?=[A-Za-z])|(?:登[录陆]|珍惜|感谢)(?=[省市区县]|学[院校]|公司|单位)|(?:[按依参遵]照|以下简称)(?=.{4})|入驻(?=.{4})|(?:支持(?!者)|驳回|判令)(?=.{4,}公司$)|参赛(?:院校|学校|单位|队伍)\s*(?=.{4})|(?:(?:主办|承办|协办|指导|支持)单位|(?:登记|发证|颁发)机关)\s+(?=.{4})|兹(?:许可|授权|委托|聘请|介绍|证明|同意|批准|[有因派将])?(?=.{4}))/s;
/** 招标代理机构为青禾贸易有限公司, 地点为青州市交易中心, 发票由青禾贸易有限公司开具, 后任青禾贸易负责人: what the organisation is or does there. But 曾任远 has an office of his own. */
const ROLE_IN_FRONT =
  /^(?:(?:采购|招标|谈判|询价|磋商|代理|监理|设计|施工|建设|承[包办租]|[主协]办|[中投]标|成交|[收付]款|[交收]货|供[货应]|开[户票标]|检测|评估|鉴定|审计|[受委]托|管理|服务|会议|报名|工作|办公|注册)+(?:机构|单位|地[点址]|[人方商])|单位|地[点址]|机构)(?:名称)?[为是系](?=.{4})|^(?:发票|收据|票据|费用|款项|[运会税]费|货[款物]|会务|食宿)(?:均|统一)?由(?=.{4})|^[后现历兼担]任(?=.{4})/;
/** 华中赛区-青禾大学, 青禾大学 华东赛区, 青禾通讯东部区域赛: where a school competes */
const REGION_OF_CONTEST = [
  /^[\u4e00-\u9fa5]{0,4}赛区[\s－—–-]+(?=..)/,
  /(?<=..)(?:\s+[\u4e00-\u9fa5]{0,4}赛区|(?:华[东南西北中]|[东西][南北]|[东南西北中]部)?(?:区域|分区|选拔)赛)$/,
] as const;
/** 青州市卫生局 2024年05月, the line below it on a certificate */
const DATE_BEHIND = /(?<=..(?:公司|[局院会]))\s*(?:19|20)\d\d\s?年[\d\s年月日]*$/;
/** 致青禾贸易有限公司： above a letter; but 致远科技 is called so. */
const ADDRESSED = /^致(?![远同诚力尚真信和达胜知用富雅美欧盛景极])(?=[\u4e00-\u9fa5]{4})/;
/** 请拨打青禾财险, 扫码关注青禾科技, 选择青禾商城 */
const INVITES =
  /^(?:请(?:扫码|及时|立即|您|先)?(?:拨打|致电|关注|联系|参考|咨询|登[录陆]|下载|选择|输入|查看|访问|前往)(?=..)|(?:扫码|长按)?(?:拨打|致电|关注)(?=.{4})|(?:选择|查找|切换|使用|已经)(?=[\u4e00-\u9fa5]{4}))/;
/** 4 青禾贸易有限公司 of a list, or of the date in front of it; but 58 and 360 have put a number into their names, and 3 只猫食品 counts. */
const LIST_NUMBER =
  /^(?!(?:51|58|360)\s)\d{1,3}[ \t]+(?![天只号度世家个元米克里点分味宫维])(?=[\u4e00-\u9fa5].{3,}(?:公司|[）)])$)/;
/** 青禾贸易有限公司三个分公司, 青禾（及其子公司 */
const BRANCHES = /(?<=公司)[一二两三四五六七八九十\d]{1,3}[个家][分子]公司$|(?<=..)[（(]及其?[^（）()]*$/;
/** NORDHAVEN PTY LTD海州, 青禾贸易有限公司 海州关, 青州大学 计算机: a place or a subject in the next column; 青州银行工 of 青州银行工资卡, 青禾客运祝您旅途愉快 */
const NEXT_COLUMN =
  /(?<=^[\x20-\x7e]{4,80}(?:LTD|LIMITED|INC|LLC|GMBH)\.?)[\u4e00-\u9fa5]{2,4}$|(?<=有限(?:责任)?公司|大学)[ \t\u3000]+[\u4e00-\u9fa5]{2,4}$|(?<=..银行)[工借储账帐]$|(?<=^[\u4e00-\u9fa5]{3,16})(?:祝您|欢迎(?:您|光临|乘坐)|谢谢惠顾)[\u4e00-\u9fa5]{0,8}$/i;
const PART_OF_FIRM = /(?:公司|[部院系处所店厂室行队会]|中心|集团)$/;

/** 青禾重工证券 before 代码, 青禾贸易有限公司木材 before 买卖合同: the sentence says whose word the last one is. */
const OF_NEXT_WORD: readonly (readonly [RegExp, RegExp])[] = [
  // NORDHAVEN UAV To: the addressee
  [/(?<=^[\x20-\x7e]{4,60})\s+(?:To|From|Attn|Tel|Fax|Add|Date)\.?$/, /^\s?[：:]/],
  // HR于2031年
  [/(?<=..)[于自]$/, /^\s?\d{1,4}\s?[年月]/],
  // 青禾居诚聘店长, but not 青禾致诚聘请律师
  [/(?<=..)[诚急]$/, /^聘(?![请用任])/],
  [/(?<=..)[诚急]聘$/, /^(?![请用任])/],
  // 青禾低配主机, 《青禾未来大学生奖学金》, 全国共出版
  [/(?<=..)[高低中顶]$/, /^[配端档]/],
  [/(?<=..)(?:华[东南西北中]|[东西][南北]|[东南西北中]部)$/, /^(?:区域|分区|赛区)/],
  [/(?<=..)大$/, /^学生/],
  // 青州××学院学生, 青禾科院团学组织
  [/(?<=(?:高校|院校|学校))大学$/, /^生/],
  [/(?<=(?:学院|大学|学校|中学))学$/, /^[生员]/],
  [/(?<=..)团$/, /^学(?:组织|干部)/],
  [/(?<=.国)共$/, /^(?:[出发][版表行售]|[有计完签])/],
  [/(?<=..)\s*证券$/, /^\s*(?:代码|简称)/],
  [/(?<=..)公告$/, /^编号/],
  [/(?<=^[\u4e00-\u9fa5]{2,4})(?:技术|业务|售后)(?:咨询|支持)?$/, /^(?:咨询|支持|服务)?(?:电话|热线)?[：:]/],
  [
    /(?<=有限(?:责任)?公司)[\u4e00-\u9fa5]{1,4}(?<![店厂场部院所站队园司])$/,
    /^(?:买卖|购销|供[应货用]|采购|加工|运输|租赁|承揽)?合同/,
  ],
];

const lengthOfNextWord = (found: string, behind: string): number =>
  OF_NEXT_WORD.find(([word, next]) => next.test(behind) && word.test(found))?.[0].exec(found)?.[0].length ??
  0;

export function withoutNeighbours(text: string, { start, end }: TextSpan): TextSpan {
  const found = text.slice(start, end);
  const lead = [WORDS_IN_FRONT, ROLE_IN_FRONT, INVITES, LIST_NUMBER, REGION_OF_CONTEST[0]].map(
    (words) => words.exec(found)?.[0].length ?? 0,
  );
  const isAddressee =
    /(?:^|\n)[ \t\u3000]*$/.test(text.slice(Math.max(0, start - 4), start)) &&
    /^[ \t\u3000]*(?:[：:]|\r?\n|$)/.test(text.slice(end, end + 4));
  if (isAddressee) lead.push(ADDRESSED.exec(found)?.[0].length ?? 0);
  const branches = BRANCHES.exec(found)?.[0].length ?? 0;
  const next = PART_OF_FIRM.test(found) ? 0 : (NEXT_COLUMN.exec(found)?.[0].length ?? 0);
  const shared = lengthOfNextWord(found, text.slice(end, end + 8));
  const tails = [REGION_OF_CONTEST[1], DATE_BEHIND].map((words) => words.exec(found)?.[0].length ?? 0);
  return { start: start + Math.max(...lead), end: end - Math.max(branches, next, shared, ...tails) };
}
