// 月薪：18500, 承办单位：糖灶台, 用户名：xiaolu722: what only the label in front of it explains. What other rules and the model have
// found stays; a value of which they saw a part is widened.

import { isModelMatch } from '#main/engine/names/matches.ts';
import { overlapFinder } from '#main/engine/text/overlap-finder.ts';
import { textAround } from '#main/engine/text/text-windows.ts';
import { isListedAsNoName } from '#main/engine/validators/listed-words.ts';
import { isWrongInField, typeInField } from '#main/entities/fields/field-values.ts';
import type { Field } from '#main/entities/fields/field-vocabulary.ts';
import { type LabelledField, labelledFields } from '#main/entities/fields/labelled-fields.ts';
import { isForcedFinding, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { joinsKnownNames } from '#main/entities/organisations/labelled-org-bounds.ts';
import { isNobodyBehindLabel } from '#main/entities/people/non-person-name-words.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import type { LongWork } from '#shared/long-work.ts';
import { isPrintedWord } from '../dropped/words.ts';
import { ROLES } from '../roles.ts';

const CONFIDENCE = 0.9;
/** Behind it comes the next value or a remark; 25,224 is one. Of 8号甲、乙双方根据 the next paragraph was read on. */
const VALUE_END =
  /[，；;。！？（）)《|｜]|(?<=[号室楼层])甲[、方]?乙双?方|[ \t\u3000]?邮(?:编|政编码)|,(?!\d{3}(?!\d))|\((?!\d)|[ \t\u00a0\u3000]{2}|__|(?<=\p{Script=Han})[ \u3000](?=\p{Script=Han}{4})/u;
/** 体检号:31-20180412-077 体检中心: what is written in digits ends before the next word. */
const NUMBER_END = /(?<=\d[A-Z]?)[ \u3000](?=\p{Script=Han}{2})/u;
const IN_DIGITS: ReadonlySet<Field> = new Set<Field>([
  '证照编号',
  '证件号码',
  '统一社会信用代码',
  '银行账号',
  '证券账号',
  '联系电话',
]);
/** Buyer: Michael Chen. He pays, but not Aster Corp. Limited */
const ENGLISH_SENTENCE_END = /(?<=[a-z]{2})(?<!Corp|Inc|Ltd|Bros|Prof|Mrs)\. (?=[A-Z])/;
/** 岩瑞镇厂区内 1.3 建设规模： */
const NEXT_NUMBER = /\s+[\d一二三四五六七八九十]{1,2}(?:[.．、]\d{0,2}){0,3}\s*$/;
const LIST_MARK = /^、/;
/** 岗位及月薪：平面设计师 | 6200 */
const OTHER_VALUE = /^[^|｜/／\d]{2,20}[|｜/／]\s*(?=\d)/;
const TWO_VALUES = /[及和与/／、]/;
const SENTENCE = /[。！？?]./;
const LONGEST_NAME = 4;
const PEOPLE: ReadonlySet<Field> = new Set<Field>(['姓名', '当事人']);

/** 审判长：现在开庭。: who speaks has a label before each sentence, which names nobody. */
function speakersIn(text: string, fields: readonly LabelledField[]): ReadonlySet<string> {
  const places = new Map<string, { count: number; speaks: boolean }>();
  for (const { field, label, value } of fields) {
    if (!PEOPLE.has(field)) continue;
    const known = places.get(label) ?? { count: 0, speaks: false };
    known.count += 1;
    known.speaks ||= SENTENCE.test(text.slice(value.start, value.end));
    places.set(label, known);
  }
  return new Set([...places].flatMap(([label, { count, speaks }]) => (count > 1 && speaks ? label : [])));
}

/** The values of a field, as 江河、田野, each without what follows it. */
function* valuesOf(
  text: string,
  { field, label, value: { start, end } }: LabelledField,
): Generator<TextSpan> {
  const other = field === '金额' && TWO_VALUES.test(label) ? OTHER_VALUE.exec(text.slice(start, end)) : null;
  let from = start + (other?.[0].length ?? 0);
  while (from < end) {
    const rest = text.slice(from, end);
    const stop = Math.min(
      VALUE_END.exec(rest)?.index ?? rest.length,
      (IN_DIGITS.has(field) ? NUMBER_END.exec(rest)?.index : undefined) ?? rest.length,
      (PEOPLE.has(field) ? ENGLISH_SENTENCE_END.exec(rest)?.index : undefined) ?? rest.length,
    );
    // Only people are listed like this: 乙方：土建、设备、电气 says what is to be done.
    const mark = field === '姓名' ? rest.indexOf('、') : -1;
    const length = mark >= 0 && mark < stop ? mark : stop;
    const kept = rest.slice(0, length).replace(NEXT_NUMBER, '').trimEnd().length;
    if (kept > 0) yield { start: from, end: from + kept };
    if (!LIST_MARK.test(rest.slice(length))) return;
    from += length + 1;
  }
}

const NAMES: ReadonlySet<string> = new Set(['name_cn', 'org_name']);
const NAMES_AND_PLACES: ReadonlySet<string> = new Set([...NAMES, 'address']);

/** Of 中心小学对面二楼 the school alone was found, and of 机主：越野  结算款： a name that runs into the next label. */
function isOutdone(
  text: string,
  match: PIIMatch,
  type: string,
  { start, end }: TextSpan,
  { value }: LabelledField,
): boolean {
  const found = match.position;
  if (
    found.start < start ||
    isForcedFinding(match) ||
    (match.type !== type && !NAMES_AND_PLACES.has(match.type))
  )
    return false;
  // 张三丰 with more behind him is no firm.
  if (type === 'org_name' && match.type === 'name_cn' && isPlausibleShortName(match.original)) return false;
  // A value may go on behind the end of its line, but not behind a gap.
  if (found.end > value.end && NAMES.has(match.type) && /[ \t\u3000]{2}/.test(text.slice(end, found.end)))
    return true;
  if (found.end > value.end) return false;
  // What the model was not sure of would fall to a later doubt, which the label dispels.
  const isGuess = isModelMatch(match) && !isSureFinding(match);
  if (found.start === start && found.end >= end) return isGuess && found.end === end;
  const rest = text.slice(start, found.start) + text.slice(found.end, Math.max(end, found.end));
  return (type === 'address' ? /\p{Script=Han}/u : /[\p{L}\p{N}]/u).test(rest);
}

/** Behind an empty 委托方： stands the next label, and 单位：装修公司 says no name either, nor 工作地点：上海、北京、武汉 a place of anybody's. */
function isNoValue(type: string, value: string): boolean {
  if (type === 'address')
    return value.includes('、') && value.split('、').every((place) => REGIONS.has(place));
  if (type === 'name_cn') return isNobodyBehindLabel(value) || ROLES.includes(value);
  return type === 'org_name' && (isPrintedWord(value) || isListedAsNoName(type, value));
}

export function* settleLabelledValues(
  text: string,
  matches: PIIMatch[],
  isSpoken: (span: TextSpan) => boolean = () => false,
): LongWork<PIIMatch[]> {
  const fields = [...labelledFields(text)];
  if (fields.length === 0) return matches;
  yield;
  const speakers = speakersIn(text, fields);
  const overlapping = overlapFinder(matches, ({ position }) => position);
  yield;
  const dropped = new Set<PIIMatch>();
  const added: PIIMatch[] = [];
  for (const labelled of fields) {
    const { field, label } = labelled;
    if (PEOPLE.has(field) && speakers.has(label)) continue;
    for (const span of valuesOf(text, labelled)) {
      if (PEOPLE.has(field) && isSpoken(span)) continue;
      const original = text.slice(span.start, span.end);
      const found = overlapping(span);
      const announced = typeInField(field, original);
      // Whether 糖灶台 is a firm or somebody the model knows better.
      const seen = found.find((match) => match.original === original && NAMES.has(match.type));
      const type = announced && NAMES.has(announced) ? (seen?.type ?? announced) : announced;
      if (!type) {
        for (const match of found)
          if (match.original === original && isWrongInField(field, match) && !isForcedFinding(match))
            dropped.add(match);
        // 分析师：负责数据挖掘、建模 says what he does.
        if (field === '姓名' && found.length === 0 && original.length > LONGEST_NAME) break;
        continue;
      }
      if (isNoValue(type, original)) continue;
      if (
        type === 'org_name' &&
        joinsKnownNames(
          { ...span, text: original },
          found.map(({ position }) => position),
        )
      )
        continue;
      if (!found.every((match) => isOutdone(text, match, type, span, labelled))) continue;
      for (const part of found) dropped.add(part);
      added.push({
        type,
        original,
        position: span,
        confidence: CONFIDENCE,
        context: textAround(text, span.start, span.end, 20),
        meta: {
          source: 'form_pattern',
          label,
          ...(NAMES.has(type) && { ner: { supported: true, type, introduced: true } }),
        },
      });
    }
  }
  return [...matches.filter((match) => !dropped.has(match)), ...added];
}
