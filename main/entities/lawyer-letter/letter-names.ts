import { withoutSpace } from '#shared/without-space.ts';
import { endsWithAny, includesAny, words } from '../word-matching.ts';
import {
  addApart,
  BARE_PARTY_ROLE,
  type LetterFinding,
  nameFinding,
  PARTY_ROLE_AND_NAME,
} from './letter-finding.ts';

/** 张明律师为其辩护人 */
const LAWYER_AS_AGENT = /([一-龥]{2,4})律师为其[代辩护]{2,3}人/g;
/** 本所张明律师 */
const LAWYER_OF_FIRM = /本所([一-龥]{2,4})律师/g;
/** 受理张明与李华买卖合同纠纷 */
const ACCEPTED_CASE = /受理([一-龥]{2,3})与([一-龥]{2,3})[一-龥]{0,15}?纠纷/g;
/** 现张明已委托 */
const CLIENT = /现([一-龥]{2,4})已委托/g;

export function findLawyerNames(text: string): LetterFinding[] {
  const agents = [...text.matchAll(LAWYER_AS_AGENT)].map(({ 1: name = '', index }) =>
    nameFinding('lawyer_name_agent', 0.88, index, name),
  );
  const ofFirm = [...text.matchAll(LAWYER_OF_FIRM)].map(({ 1: name = '', index }) =>
    nameFinding('lawyer_name_firm', 0.86, index + 2, name),
  );
  return addApart(text, agents, ofFirm);
}

export function findPartyNames(text: string): LetterFinding[] {
  const parties = [...text.matchAll(ACCEPTED_CASE)].flatMap(({ 1: first = '', 2: second = '', index }) => [
    nameFinding('party_name_case', 0.85, index + 2, first),
    nameFinding('party_name_case', 0.85, index + 3 + first.length, second),
  ]);
  const clients = [...text.matchAll(CLIENT)].flatMap(({ 1: found = '', index }) => {
    if (BARE_PARTY_ROLE.test(found)) return [];
    const name = PARTY_ROLE_AND_NAME.exec(found)?.[1] ?? found;
    return [nameFinding('party_name_delegate', 0.82, index + 1 + found.length - name.length, name)];
  });
  return addApart(text, parties, clients);
}

const NAME = '([一-龥](?:\\s*[一-龥]){1,3})';
const OPTIONAL_COLON = '\\s*(?:[：:]\\s*)?';

const OFFICIAL_NAMES: readonly (readonly [tag: string, pattern: RegExp])[] = [
  ['official_report', new RegExp(`(?:收到|接到|接获|收悉)\\s*${NAME}\\s*报案`, 'g')],
  ['official_reporter', new RegExp(`报案人${OPTIONAL_COLON}${NAME}`, 'g')],
  ['official_suspect', new RegExp(`(?:决定对|依法对|对|将对|拟对)\\s*${NAME}\\s*涉嫌`, 'g')],
  ['official_case', new RegExp(`(?:办理的|交办的|关于|针对|在侦查)\\s*${NAME}\\s*涉嫌`, 'g')],
  ['official_role', new RegExp(`(?:犯罪嫌疑人|嫌疑人|被告人|被害人|受害人)${OPTIONAL_COLON}${NAME}`, 'g')],
  [
    'official_name_label',
    new RegExp(
      `(?:姓名|当事人|当事人姓名|嫌疑人姓名|犯罪嫌疑人姓名|被告人姓名|被害人姓名|报案人姓名)${OPTIONAL_COLON}${NAME}`,
      'g',
    ),
  ],
  ['official_appoint', new RegExp(`任命\\s*${NAME}\\s*同志`, 'g')],
  ['official_dismiss', new RegExp(`免去\\s*${NAME}\\s*同志`, 'g')],
  [
    'official_workcert',
    new RegExp(`兹(?:证明|介绍)\\s*${NAME}(?=\\s|\\s*(?:女士|先生|同志|同学|，|,|$))`, 'g'),
  ],
  ['official_signatory', new RegExp(`(?:被通知人|经办人签字|制表人|签发人|审批人)\\s*[：:]\\s*${NAME}`, 'g')],
];

const ENDINGS_OF_OTHER_WORDS = words('的户 的陈 同事 系被 血样 之间 要害 部位 关系 朋友 姐姐 父亲 母亲');
const BEGINS_NEXT_WORD = /[受利以任身到有无等及和或的与现涉系血故犯死同之户样被罪是为要害]$/;

const NOT_A_NAME: ReadonlySet<string> = new Set(
  words(`
    本局 我局 本院 我院 本所 我所 本公司 我公司 贵局 贵院 该局 该院 公安局 检察院 人民法院 法院 分局 基本情况 有权委托 个人挥霍
    报案材料 陈述 的供述与 的讯问笔 退赔违法 供述与辩 近亲属 姐姐 父亲 母亲 同意本案 后因情感 要害 时间 被告人 上诉人 信息原告 信息被告
    案件原告 案件被告
  `),
);
const CLAUSE_WORDS = words(`
  一方要求 双方要求 各方要求 当事人一方 双方应及 双方应当 双方不在 双方同意 一方提出 双方协商 各方协商 双方约定
  应当 必须 可以 不得 应该 性别年龄 通过协 协商解决 性别 年龄 应通过 解决方式 解决途径 纠纷解决
`);

/** Removes ideographs from the end, and the white space in front of them. */
function withoutLast(name: string, count: number): string {
  let rest = name;
  for (let i = 0; i < count; i += 1) rest = rest.slice(0, -1).trimEnd();
  return rest;
}

function cleanOfficialName(found: string): string | undefined {
  let name = found;
  const ending = ENDINGS_OF_OTHER_WORDS.find((word) => withoutSpace(name).endsWith(word));
  if (ending) name = withoutLast(name, ending.length);
  while (withoutSpace(name).length > 2 && BEGINS_NEXT_WORD.test(name)) name = withoutLast(name, 1);

  const compact = withoutSpace(name);
  const isNoise =
    compact === '' ||
    NOT_A_NAME.has(compact) ||
    BARE_PARTY_ROLE.test(compact) ||
    compact.startsWith('的') ||
    endsWithAny(compact, ['与']) ||
    includesAny(compact, CLAUSE_WORDS);
  return isNoise ? undefined : name;
}

/** Persons on whom an official document reports or who signed it. */
export function findOfficialNames(text: string): LetterFinding[] {
  return OFFICIAL_NAMES.flatMap(([tag, pattern]) =>
    [...text.matchAll(pattern)].flatMap(({ 0: whole, 1: found = '', index }) => {
      const name = cleanOfficialName(found);
      return name ? [nameFinding(tag, 0.86, index + whole.lastIndexOf(found), name)] : [];
    }),
  );
}
