// 请加高峰微信, 报名联系陶然, 摄影：江河, 兰舟敬上: where a text says how to reach somebody, or who has written it, a person stands
// there, whatever else the name may mean. The name model misses those that are words, and rare ones.

import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { fieldNamed } from '#main/entities/fields/field-vocabulary.ts';
import { NON_PERSON_NAME_WORDS, WORDS_FOR_PEOPLE } from '#main/entities/people/non-person-name-words.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { endsWithAny } from '#main/entities/word-matching.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { isFunctionWord } from '../validators/name-span.ts';
import { isPersonNameNoise } from '../validators/person-name.ts';
import {
  asIntroduced,
  CONFIDENCE,
  isMadeOfWords,
  isName,
  nameMatch,
  SENTENCE_SURNAMES,
} from './named-people.ts';
import { ROLES, SIGNING_DUTIES, TITLES } from './person-roles.ts';
import { mayBeCalled } from './word-people.ts';

const NAME = '(?<name>[\\u4e00-\\u9fa5]{2,4}?)';
const END = '(?=[ \\t\\u3000]*(?:[，,。；;！!？?）)（(\\r\\n]|\\d{5}|$))';
const START = '(?<![\\u4e00-\\u9fa5])';
const REACH =
  '(?=的?(?:个人|工作|企业)?(?:微信|电话|手机|[Qq]{2}|邮箱|wx|vx|VX|WeChat)|为?好友|[：:]?[ ]?1[3-9]\\d{9})';
/** Here nobody but a person stands, so that no list has to hold his surname: 请加来美娟微信 */
const SURE_PLACES = [
  // 请加高峰微信, 拨打高峰手机, 加高峰为好友
  new RegExp(
    `(?:添加|[扫搜][码一索]?加|请加|${START}加|[，；。]加|拨打|致电|联系(?!人)|咨询|搜索?|找|@)${NAME}${REACH}`,
    'dg',
  ),
  new RegExp(`(?:[扫搜]码加|私信|微信找)${NAME}${END}`, 'dg'),
  // 据《园艺月刊》高峰编辑称
  new RegExp(
    `》${NAME}(?=(?:编辑|主编|总编|记者|编审|通讯员)(?:[称说讲]|介绍|表示|认为|告诉|指出|透露))`,
    'dg',
  ),
  // 加高峰微信：gf2019
  new RegExp(`加${NAME}(?=微信[号：: ])`, 'dg'),
];
const PLACES = [
  // 报名请联系高峰。, but not 联系后得知，
  new RegExp(`(?:联系(?!人)|咨询|抄送|致电)(?!后)${NAME}${END}`, 'dg'),
  // (签名)高峰
  new RegExp(`[（(]签[名字章][)）][ ]?${NAME}(?=\\s|$)`, 'dg'),
  // 我是高峰，
  new RegExp(`${START}(?:我是|本人|我叫)${NAME}(?=[，,。\\r\\n]|$)`, 'dg'),
  // 已通知高峰参加
  new RegExp(`(?:通知|邀请|安排|请)${NAME}(?=参[加会与]|到场|到会|前来|过来|签字|发言|主持)`, 'dg'),
  // 文/高峰, 摄影：高峰, 责任编辑 高峰
  new RegExp(
    `${START}(?:(?:[文图摄]|文图|图文)[ ]?[/／|｜][ ]?|(?:摄影|供稿|撰稿|撰文|通讯员|责编|美编|责任编辑|文字编辑|配图|供图)[ ]?[：:/／|｜ \\u3000][ ]?)${NAME}(?=[ \\t\\u3000]*(?:[）)/／|｜、，,\\r\\n]|$)|[ \\u3000])`,
    'dg',
  ),
  // 高峰：0755-8123456, （高峰，13912345678）
  new RegExp(`${START}${NAME}(?=[：:，, ]{1,2}(?:1[3-9]\\d{9}|0\\d{2,3}-\\d{7,8})(?!\\d))`, 'dg'),
  // 询问高峰老师进度
  new RegExp(`(?:询问|请教|咨询|感谢|联系|拜访|跟随|协助|配合)${NAME}(?=老师|先生|女士|经理|学[长姐])`, 'dg'),
  // 人力资源中心高峰，电话：
  new RegExp(`(?:中心|[部处科室组]|公司)${NAME}(?=[，,（( ]{1,2}(?:联系)?(?:电话|手机|微信))`, 'dg'),
  // 编制：高峰高峰, printed and signed
  /[：:][ ]?(?<name>[\u4e00-\u9fa5]{2,3})(?=\k<name>(?![\u4e00-\u9fa5]))/dg,
  /(?<=[：:][ ]?(?<first>[\u4e00-\u9fa5]{2,3}))(?<name>\k<first>)(?![\u4e00-\u9fa5])/dg,
  // 兹收到高峰（身份证号
  new RegExp(`兹(?:收到|证明|有|委托|授权)${NAME}(?=[（(，,])`, 'dg'),
  // 高峰老师好; who stands behind a label is found there
  new RegExp(
    `(?<![\\u4e00-\\u9fa5：:])${NAME}(?=(?:老师|先生|女士|同学)(?![\\u4e00-\\u9fa5])|老师[好您说讲在])`,
    'dg',
  ),
  // ；高峰，女；
  new RegExp(`(?<=^|[；;。\\n])${NAME}(?=[，,（( ][ ]?[男女](?:[，,；;。）) \\r\\n]|$))`, 'dg'),
  // 亲爱的高峰：, 致高峰：
  new RegExp(`(?:亲爱的|尊敬的|${START}致)${NAME}(?=[：:，,]|[ \\t\\u3000]*\\r?\\n)`, 'dg'),
  // 恭喜高峰获得, 免去高峰副经理职务, 同意高峰辞职, 今借到高峰人民币, 扣高峰工资
  new RegExp(`(?:恭喜|祝贺)${NAME}(?=[荣喜]?获|当选|成为|取得|同)`, 'dg'),
  new RegExp(
    `(?:免去|任命|聘任|聘请|特聘|推选|批准|同意)${NAME}(?=[\\u4e00-\\u9fa5]{0,8}职务|为[\\u4e00-\\u9fa5]{0,8}[长理任师员]|辞职|离职|请假|休假|入职|转正)`,
    'dg',
  ),
  new RegExp(`(?:授予|来自)${NAME}(?=[“"]|同[学志]|先生|女士|的(?:转账|红包|汇款))`, 'dg'),
  // 考生高峰 准考证号, 二等座 高峰
  new RegExp(
    `(?:考生|乘客|旅客|学员|持卡人|获奖人|证明人|(?:[一二]等|商务|硬|软)[座卧])[ ]?${NAME}(?=[ \\t，,（(]|\\r?\\n|$)`,
    'dg',
  ),
  new RegExp(`今(?:借|收|欠|领)到?${NAME}(?=人民币|现金|[￥¥\\d])`, 'dg'),
  new RegExp(`扣[除发]?${NAME}(?=(?:当?月)?(?:工资|奖金|绩效))`, 'dg'),
  // 一等奖 高峰；
  new RegExp(
    `(?:[一二三特]等奖|[金银铜]奖|[冠亚季]军|优秀奖)[：: \\u3000]{1,3}${NAME}(?=[；;、，, \\u3000\\r\\n（(]|$)`,
    'dg',
  ),
  // 高峰-计算机学院-2019211234
  new RegExp(`${START}${NAME}(?=[-－—_][\\u4e00-\\u9fa5]{2,12}[-－—_]\\d{6})`, 'dg'),
  // 高峰敬上 at the foot of a letter, 高峰收 on a parcel
  new RegExp(
    `${START}${NAME}(?=(?:敬上|谨启|敬启|谨上|拜上|亲启|(?<![签验代接回应已未实])[（(]?收[）)]?)[ \\t\\u3000]*(?:\\r?\\n|$))`,
    'dg',
  ),
];

/** Cells that hold nothing but a name, and whose house it is, so that 和平 and 成功 are people, too */
const CELLS = [
  // 委托____高峰____
  new RegExp(
    `(?:委托|本人|兹有|授权|推荐|聘请|专人|负责人|联系人)[_ \\u3000]{2,}${NAME}(?=[_ \\u3000]{2,})`,
    'dg',
  ),
  // 姓名⏎高峰⏎性别, 高峰⏎副教授
  new RegExp(
    `(?:^|\\n)[ \\t]*(?:姓\\s{0,3}名|[\\u4e00-\\u9fa5/／]{0,6}联系人|经办人|负责人|法定代表人|收[货件]人|申请人|投资人|经营者|导师|指导[老教]师|班主任|${SIGNING_DUTIES})[ \\t：:]*(?:\\r?\\n[ \\t]*){1,2}${NAME}(?=[ \\t]*(?:\\r?\\n|[（(]))`,
    'dg',
  ),
  new RegExp(
    `(?<=^|\\n)[ \\t]*${NAME}(?=[ \\t]*(?:\\r?\\n[ \\t]*){1,2}(?:[男女]|学生|先生|女士|\\d{8,12}|[\\u4e00-\\u9fa5]{0,4}(?:教授|研究员|工程师|讲师|经理|总监|律师|医师|主任|[工量全料测理价务售驶]员))[ \\t]*(?:\\r?\\n|$))`,
    'dg',
  ),
  // 对面是高峰家。, 冲毁高峰家和农田
  new RegExp(
    `(?:(?:对[岸面]|隔壁|旁边|附近|[东南西北左右前后][侧边面])(?:就?是|为|有)|冲[毁垮]|淹没|损[坏毁]|毁坏|[砸压]坏)了?${NAME}(?<![专厂商店老人业学画作酒买卖之]|[和与我]国)(?=家(?:[，。；、和与及]|的?(?:[房田]|院|围?墙|[菜土耕农]?地|鱼塘)))`,
    'dg',
  ),
];

/** 莫文澜Aurelia⏎139…, 莫文澜的简历: the first words of a résumé */
const HEAD =
  /^[\s#*]{0,8}(?<name>[\u4e00-\u9fa5]{2,3}?)(?=[ \t]*(?:[A-Z]|\r?\n)|的?(?:个人)?(?:简历|履历|自我介绍|求职信|自荐信))/d;
const IN_RESUME = /简历|求职|意向|1[3-9]\d{9}|@/;
const REACH_OF_HEAD = 200;

function findResumeHead(text: string): RegExpExecArray | null {
  const found = HEAD.exec(text.slice(0, REACH_OF_HEAD));
  const name = found?.groups?.name ?? '';
  const isName = name !== '' && isNameInCell(name) && wordsOf(name).length === name.length;
  return isName && IN_RESUME.test(text.slice(0, REACH_OF_HEAD)) ? found : null;
}

/** 联系应及时, 随行类型; but 于洋 is somebody. */
export const mayBeginSentence = (name: string): boolean =>
  SENTENCE_SURNAMES.includes(name[0]) &&
  (!'于向成常'.includes(name[0]) ||
    isDictionaryWord(name) ||
    (name.length > 2 && isDictionaryWord(name.slice(1))));

/** 联系有关部门, 请当事人到场 */
function isSomebody(name: string, isSure: boolean): boolean {
  if (mayBeginSentence(name) || isPersonNameNoise(name) || REGION_NAMES.includes(name)) return false;
  if (endsWithAny(name, ROLES) || endsWithAny(name, TITLES)) return false;
  // 联系方式等, 项目验收
  if (WORDS_FOR_PEOPLE.has(name) || NON_PERSON_NAME_WORDS.has(name.slice(0, 2))) return false;
  const surname = matchSurname(name, 'full');
  // 来美娟: no list holds every surname.
  if (surname === undefined)
    return (
      isSure && name.length === 3 && wordsOf(name).length === 3 && isName(name) && !isFunctionWord(name, 0)
    );
  if (surname === name) return false;
  if (isDictionaryWord(name)) return name.length === 2 && mayBeCalled(name);
  return name.length - surname.length <= 2 && isName(name) && !isMadeOfWords(name);
}

/** 姓名⏎出生日期 are the headings of two columns. */
const isNameInCell = (name: string): boolean =>
  matchSurname(name, 'full') !== undefined &&
  !WORDS_FOR_PEOPLE.has(name) &&
  !ROLES.includes(name) &&
  !TITLES.includes(name) &&
  fieldNamed(name) === undefined &&
  (isDictionaryWord(name) ? name.length === 2 && !NON_PERSON_NAME_WORDS.has(name) : !isMadeOfWords(name));

export function findReachedPeople(text: string): PIIMatch[] {
  const head = findResumeHead(text);
  const [start, end] = head?.indices?.groups?.name ?? [0, 0];
  const first = head ? [asIntroduced(nameMatch(text, { start, end }, CONFIDENCE.bounded, 'nickname'))] : [];
  const others = [...SURE_PLACES, ...PLACES, ...CELLS].flatMap((pattern) =>
    [...text.matchAll(pattern)].flatMap(({ groups, indices }) => {
      const [start, end] = indices!.groups!.name!;
      const name = groups!.name!;
      const isPerson = CELLS.includes(pattern)
        ? isNameInCell(name)
        : isSomebody(name, SURE_PLACES.includes(pattern));
      return isPerson ? asIntroduced(nameMatch(text, { start, end }, CONFIDENCE.bounded, 'nickname')) : [];
    }),
  );
  return [...first, ...others];
}
