// 青州市云岭县\n\n民族 and Harbour Street, Singapore\nEmail: the name model reads an address on into the label of the next field.
import { fieldNamed, isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { maskAddressByRegion } from '#shared/entities/type-masks.ts';
import { placesOf } from '../text/span-index.ts';

const GAP = /\s+/g;
/** Email:, Branch Address:, 联系电话： */
const LABEL_LINE = /^(?:[A-Za-z][A-Za-z .-]{1,24}|\p{Script=Han}{2,8})[ \t]?[：:]/u;
const LONE_WORD = /^(\p{Script=Han}{2,8})(?=[\s：:]|$)/u;
/** 解放路 学校 3号楼 goes on behind the word. */
const GOES_ON = /[路村弄号栋幢楼室]/;
/** 单元 and 小区 may be the end of a wrapped address. */
const PART_OF_ADDRESS = /[省市区县镇乡村楼栋层室号房园院城厦场店厅]$|单元/;
const SHORTEST = 3;
/** Behind a longer rest the address goes on: 分公司 经营场所\n深圳市… */
const LONGEST_REST = 10;

/** 8号甲 + 、乙双方根据 */
const PARTIES = /^[、，]?乙/;

/** 海宁路9号联系 + 方式 */
const HALF_OF_LABEL = /(?:联系(?=⟧\s?(?:方式|人|电话))|电(?=⟧\s?话[：:\d])|邮(?=⟧\s?编))/;
/** 海宁路8号 食 + ⏎品类别： */
const BEGINS_LABEL = /\s+\p{Script=Han}{1,2}$/u;
const REST_OF_LABEL = /^\s*\n\s*(\p{Script=Han}{2,7})[：:]/u;
const LONGEST_HALF = 2;
/** 青溪村⟦围绕水塘建房⟧: no place is called by a verb. */
const CLAUSE = /围绕[\s\S]+$/;

/** X358线柳桂公路⟦大修工程招标编号⟧： of a text that has lost its line ends */
const WORKS_AND_LABEL =
  /(?:(?:提质|升级|改扩?建|扩建|新建|改造|大修|养护|维修){1,3}(?:工程)?(?:施工)?)?(?:项目|工程|招标|采购|合同|标段|公告)(?:编号|名称|类型|概况|规模|内容)(?=⟧[：:])/;
/** ⟦明天安排一次⟧桂岭城 */
const PLAN_BEFORE =
  /^(?:[本这上下]个?(?:周|星期|月)[一二三四五六日末天]?|[今明后昨][天日])(?:[上下]午)?(?:再|会|要|先|将|统一|集中)?(?:组织|安排|举[办行]|召开|准备|打算|计划)(?:一[个次场])?/;

/** Where an address ends that may hold the next label. */
export function endBeforeLabel(text: string, { start, end }: TextSpan): number {
  if (text[end - 1] === '甲' && PARTIES.test(text.slice(end, end + 2))) return end - 1;
  for (const { 0: gap, index } of text.slice(start, end).matchAll(GAP)) {
    const next = start + index + gap.length;
    if (index < SHORTEST || end - next > LONGEST_REST) continue;
    const line = text.slice(next, next + 32);
    const word = LONE_WORD.exec(line)?.[1];
    const isLabel =
      (gap.includes('\n') && LABEL_LINE.test(line)) ||
      (word &&
        isListedLabel(word) &&
        !PART_OF_ADDRESS.test(word) &&
        !GOES_ON.test(text.slice(next + word.length, end)));
    if (isLabel) return start + index;
  }
  return end;
}

/** Addresses without the half of a label or the clause at their end, whoever has found them: a form is read up to its next colon. */
export function withoutLabelsBehind(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  return matches.map((match) => {
    const { type, original, position, meta } = match;
    const { start, end } = position;
    // Its box in a picture would stay as it is.
    if (type !== 'address' || isForcedFinding(match) || meta?.visualTable) return match;
    const behind = text.slice(end, end + 16);
    const rest = REST_OF_LABEL.exec(behind)?.[1];
    const plan = PLAN_BEFORE.exec(original)?.[0].length ?? 0;
    if (plan > 0 && text.startsWith(original, start) && original.length > plan + 1) {
      const place = original.slice(plan);
      const masked = maskAddressByRegion(place);
      return { ...match, original: place, masked, position: { start: start + plan, end } };
    }
    const half =
      HALF_OF_LABEL.exec(`${original.slice(-LONGEST_HALF)}⟧${behind}`) ??
      WORKS_AND_LABEL.exec(`${original}⟧${behind}`) ??
      (rest && !isListedLabel(rest) ? BEGINS_LABEL.exec(original) : null) ??
      CLAUSE.exec(original);
    if (!half || !text.startsWith(original, start) || original.length - half[0].length < SHORTEST)
      return match;
    const alone = original.slice(0, -half[0].length);
    const masked = maskAddressByRegion(alone);
    return { ...match, original: alone, masked, position: { start, end: start + alone.length } };
  });
}

const HOME_LABEL =
  /(?:^|\n)[ \t]*(?:出生地|籍贯|(?:家庭|现)?住址|(?:现|经常)?居住地|户籍(?:地|所在地|地址)?|(?:通讯|联系)?地址)[ \t]*[：:]?\s*$/;
/** 云岭县安居镇4社⟧竹塆: a hamlet that no rule knows, up to the end of the cell */
const REST_OF_CELL = /^[\u4e00-\u9fa5]{1,8}(?=[ \t]*(?:\r?\n|$))/;

/** Homes up to the end of their cell, unless something else stands there. */
export function withWholeCells(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = placesOf(matches);
  return matches.map((match) => {
    const { type, original, position, meta } = match;
    const { start, end } = position;
    if (type !== 'address' || isForcedFinding(match) || meta?.visualTable) return match;
    const rest = REST_OF_CELL.exec(text.slice(end, end + 16))?.[0] ?? '';
    const span = { start: end, end: end + rest.length };
    if (!rest || !HOME_LABEL.test(text.slice(Math.max(0, start - 24), start))) return match;
    if (fieldNamed(rest) || taken.overlaps(span) || !text.startsWith(original, start)) return match;
    const whole = original + rest;
    return {
      ...match,
      original: whole,
      masked: maskAddressByRegion(whole),
      position: { start, end: span.end },
    };
  });
}
