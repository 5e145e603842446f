// Reads the name that follows a role word in a declaration.

import { maskedNameForm, surnameOf } from '#shared/entities/surnames.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { PARTY_ROLE_TERMS } from './role-terms.ts';

const ORG_NATURE_SUFFIXES =
  `有限责任公司 股份有限公司 合伙企业 律师事务所 监督管理局 管理局 检察院 研究院 研究所 事务所 信用社 合作社 基金会
  交易所 公证处 派出所 委员会 大学 学院 学校 医院 银行 支行 分行 公司 集团 中心 法院 企业 工厂 商店 厂 店`.split(
    /\s+/,
  );

const LONGEST_ORG = 40;
const PERSON_RUN = /^[\u4e00-\u9fa5\d０-９]{2,4}/;
const ORG_RUN = /^[\u4e00-\u9fa5A-Za-z\d０-９（）()·]+/;
const SHORT_NAME_BRACKET = /(?<=.)[（(]以下简称.*$/;
const FORMER_NAME = /^[（(](?:曾用名|原名)([^）)]*)/; // （曾用名某某商贸有限公司）
const CLOSED_BRACKETS = /^(?:[（(][^（）()]*[）)])+$/; // （北京）（有限合伙）
const OPEN_BRACKET = /^[（(][^）)]*$/;

export interface OrgName {
  name: string;
  nature: string | null;
}

export interface OrgCandidate extends OrgName {
  /** Its former name. */
  alias?: OrgName;
  /** The name with the brackets behind it: 某某有限公司（北京） */
  annotated?: OrgName;
}

export function orgNatureOf(name: string): string | null {
  return ORG_NATURE_SUFFIXES.find((suffix) => name.length > suffix.length && name.endsWith(suffix)) ?? null;
}

export function readNameAfterRole(text: string, offset: number): { name: string; start: number } | null {
  const name = PERSON_RUN.exec(text.slice(offset, offset + 4))?.[0];
  if (!name || !surnameOf(name)) return null;
  const isRealName = !/[某\d０-９]/.test(name) && !PARTY_ROLE_TERMS.includes(name);
  return isRealName || maskedNameForm(name) ? { name, start: offset } : null;
}

function orgNameOf(name: string, strict: boolean): OrgName | undefined {
  const nature = orgNatureOf(name);
  const isName = nature ? name.length - nature.length >= 2 : !strict && name.length >= 4 && name.length <= 20;
  return isName ? { name, nature } : undefined;
}

/** `strict`: only a name that ends in its legal nature counts. */
export function readOrgAfterRole(text: string, offset: number, strict: boolean): OrgCandidate | null {
  const whole = ORG_RUN.exec(text.slice(offset, offset + LONGEST_ORG + 1))?.[0];
  if (!whole || whole.length > LONGEST_ORG) return null;
  const run = whole.replace(SHORT_NAME_BRACKET, '');
  const candidate = (core: string, more?: Pick<OrgCandidate, 'alias' | 'annotated'>) => {
    const name = orgNameOf(core, strict);
    return name ? { ...name, ...more } : null;
  };
  for (const { index } of run.matchAll(/(?<=.)[（(]/g)) {
    const [core, rest] = [run.slice(0, index), run.slice(index)];
    const former = FORMER_NAME.exec(rest);
    if (former) {
      const alias = former[1] || formerNameAfterColon(text, offset + run.length);
      return candidate(core, { alias: orgNameOf(alias, false) });
    }
    if (!orgNatureOf(core)) continue;
    if (CLOSED_BRACKETS.test(rest)) return candidate(core, { annotated: orgNameOf(run, false) });
    if (OPEN_BRACKET.test(rest)) return candidate(core);
  }
  return candidate(run);
}

function formerNameAfterColon(text: string, offset: number): string {
  const rest = text.slice(offset, offset + 2 * LONGEST_ORG).replace(/^\s*[：:]?\s*/, '');
  return ORG_RUN.exec(rest)?.[0].split(/[）)]/)[0] ?? '';
}

export function normalizePartyName(name: string): string {
  let form = withoutSpace(name).replace(/[Ａ-Ｚａ-ｚ０-９（）]/g, (character) => character.normalize('NFKC'));
  for (let round = 0; round < 3; round++) {
    form = form.replace(/[。，、；：！？.,;:!?…·]+$/, '').replace(/(?:\(以下简称[^()]*\))+$/, '');
  }
  return form.replace(/^《(.*)》$/, '$1').replace(/^\((.*)\)$/, '$1');
}
