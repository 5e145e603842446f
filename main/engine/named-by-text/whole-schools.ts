// ⟦桂花巷⟧小学, ⟦杭州市学军⟧路中学: a school that is called after its road. The model and the address rules read the road alone, and the rest
// tells which school it is. So it does of one that is called after somebody.

import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withWholeFindings } from '../consistency/whole-findings.ts';
import { isFunctionWord } from '../validators/name-span.ts';
import { orgMatch } from './named-organisations.ts';

const ROAD = '[路街巷弄道]';
/** But not the pupil of 学军路小学生 */
const SCHOOL =
  '(?:第[一二三四五六七八九十]{1,2}|实验|中心)?(?:[中小]学|初中|高中|幼儿园|(?:高等|中等)?(?:职业|专科)(?:技术)?学[院校])(?!生)';
const REST = new RegExp(`(?:(?<=..${ROAD})|(?<=[\\u4e00-\\u9fa5]{2})${ROAD})${SCHOOL}`, 'y');
/** 海州⟦任远⟧志高级中学, but neither 海州⟦任远⟧中学毕业 nor ⟦任远⟧在职业中学 */
const NAMED_AFTER =
  /(?<rest>[\u4e00-\u9fa5]?)(?<kind>(?:纪念|希望|实验|高级|(?:中等|高等)?职业|技工|技术|外国语){0,3})(?:[中小]学|学[院校]|高中)(?!毕业|肄业|学历|[一二三高特]级|[生时就读没里的同文派])/y;
/** 采购项目名称：安居镇柳溪学校课桌采购项目: inside a project's name the model passes over it. */
const OF_PROJECT =
  /(?:(?<![\u4e00-\u9fa5])|(?<=名称|\d年|[建开]设|[改新修]建|改造|实施|完成|[校院司府局]))(?!项目|采购|工程|招标|年|(?:[建开]设|[改新修]建)(?![镇乡])|改造|实施|完成)(?<name>(?:(?![的在与和及各全本该某农])[\u4e00-\u9fa5]){2,12}?(?<![乡城集农村各]|[下返](?=乡))[镇乡](?!中小学|所有|各|义务|公办|民办|寄宿|农村)(?:(?![的在与和及等])[\u4e00-\u9fa5]){2,6}?(?:学校|[中小]学|幼儿园|卫生院|敬老院|医院))(?![校生])(?=[\u4e00-\u9fa5\d（()）]{2,24}(?:项目|工程))/g;
const CONFIDENCE = 0.9;

function schoolsNamedAfterPeople(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const placeBefore = new Map(
    matches.flatMap(({ type, position: { start, end } }) =>
      type === 'org_name' || type === 'address' ? [[end, start] as const] : [],
    ),
  );
  return matches.flatMap(({ type, original, position: { start, end }, confidence }) => {
    if (type !== 'name_cn' || !/^[\u4e00-\u9fa5]{2,3}$/.test(original)) return [];
    NAMED_AFTER.lastIndex = end;
    const found = NAMED_AFTER.exec(text);
    if (!found) return [];
    const { rest, kind } = found.groups as { rest: string; kind: string };
    const place = placeBefore.get(start);
    const isWhole = rest === '' || (original.length === 2 && !isFunctionWord(text, end));
    const standsAlone = !/[\u4e00-\u9fa5]/.test(text.charAt(start - 1)) && kind !== '';
    if (!isWhole || (place === undefined && !standsAlone)) return [];
    const span = { start: place ?? start, end: end + found[0].length };
    return orgMatch(text, span, Math.max(confidence, CONFIDENCE), { source: 'role_line_org' });
  });
}

export function withWholeSchools(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const onRoads = matches.map((match) => {
    const { type, position, confidence } = match;
    if ((type !== 'address' && type !== 'org_name') || isForcedFinding(match)) return match;
    REST.lastIndex = position.end;
    const rest = REST.exec(text)?.[0];
    if (!rest) return match;
    const span = { start: position.start, end: position.end + rest.length };
    return orgMatch(text, span, Math.max(confidence, CONFIDENCE), { source: 'role_line_org' });
  });
  const ofProjects = [...text.matchAll(OF_PROJECT)].map(({ index: start, 0: name }) =>
    orgMatch(text, { start, end: start + name.length }, CONFIDENCE, { source: 'role_line_org' }),
  );
  return withWholeFindings(onRoads, [...schoolsNamedAfterPeople(text, onRoads), ...ofProjects]);
}
