// Once the engine has read the words of a column, it is judged again: where most are names, so are the others, and where hardly any is
// one, the few that the engine has seen are none either.
import { spansOverlap } from '#main/engine/text/span-index.ts';
import { isListedAsNoName } from '#main/engine/validators/listed-words.ts';
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { groupBy } from '#shared/group-by.ts';
import { isWantedByUser } from '#shared/user-rules/forced-finding.ts';
import { classifyHeaderField, fieldOfColumn } from '../header-fields.ts';
import { type RecognitionChunk, rowOf, spanAround } from '../recognition-chunks.ts';
import type { RecognitionSpan } from '../recognition-text.ts';
import { tableMatch } from '../table-match.ts';
import { signsOfReadings } from './evidence.ts';
import { type Kind, type Opinion, weighedWith } from './judge.ts';
import { formOfValue } from './value-forms.ts';

const NAMES = ['name_cn', 'org_name', 'address'];
const TYPES: Readonly<Partial<Record<Kind, string>>> = {
  person: 'name_cn',
  firm: 'org_name',
  place: 'address',
};
/** How nearly all values of such a column look: 王建国, 青禾贸易有限公司, 长宁路8号 */
const OWN_FORM: Readonly<Record<string, string>> = { name_cn: 'name', org_name: 'firm', address: 'address' };
/** 长宁路8号青禾贸易有限公司, 青禾贸易有限公司（王建国） */
const HOLDS_OTHERS = /(?:公司|集团|[厂店院所局]|中心|银行|学校|大学)(?=.)|[（(\s，,、；;：:]/;
/** So many different values show what a column holds. */
const SAMPLE_VALUES = 200;
const MOSTLY = 0.7;
const LIKELY = 0.9;
/** What is longer is a remark. */
const LONGEST: Readonly<Record<string, number>> = { name_cn: 16, org_name: 60, address: 120 };
/** 王建国、李秀英 */
const BETWEEN_NAMES = /[、，,;；/\n]+|(?<=\p{Script=Han}{2})\s+(?=\p{Script=Han}{2})/u;
/** 张三（已离职） */
const NOTE_BEHIND = /\s*[（(][^（）()]*[）)]\s*$/;
const SENTENCE = /[。！？!?：:]/;
/** These forms are no name, whatever the others of the column are. */
const NO_NAME =
  /^(?:number|day|share|money|measured|sign|no value|mobile|landline|identity|account|long|mail|site|sentence)/;

/** The first row of a table without headings may have one that nothing has shown. */
const isTop = ({ column, cellRef, heading }: RecognitionSpan): boolean =>
  !heading && column?.split(':').at(-3) === String(Number(rowOf(cellRef)) - 1);

/** 店中店, 山东, 总用例情况 */
const PLAIN = /^(?:word|phrase|region|code|character|long phrase)$/;

const lettersIn = (text: string): number => text.replace(/[^\p{L}\p{N}]/gu, '').length;

interface Reading {
  /** By different value, as what the engine reads it. */
  types: Map<string, string>;
  opinion?: Opinion;
}

export class ColumnNames {
  readonly #columns = new Map<string, Reading>();

  /** It learns from the chunk first. */
  settled(chunk: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const bySpan = groupBy(findings, ({ position }) => spanAround(chunk.spans, position));
    const spans = chunk.spans.filter(({ column, target }) => column && target === 'value');
    for (const span of spans) this.#learn(span, bySpan.get(span) ?? []);
    const kept = findings.filter((match) => {
      const span = spanAround(chunk.spans, match.position);
      return !span || !isMistaken(match, span, this.#opinionOf(span, chunk));
    });
    const taken = new Set(kept);
    const missed = spans.flatMap((span) => {
      const opinion = isTop(span) ? undefined : this.#opinionOf(span, chunk);
      const type = opinion && TYPES[opinion.kind];
      const own = (bySpan.get(span) ?? []).filter((match) => taken.has(match));
      const same = own.length === 0 ? this.#readElsewhere(span) : undefined;
      if (same && !isMistaken(same, span, opinion)) return [same];
      return type ? missedIn(span, type, own, isClear(opinion)) : [];
    });
    return [...kept, ...missed];
  }

  /** Once enough of a column was read, a value that looks like the others needs no reading. */
  provenIn(span: RecognitionSpan, chunk: RecognitionChunk): PIIMatch | undefined {
    const { column = '', target, value, start } = span;
    const isKnown = (this.#columns.get(column)?.types.size ?? 0) >= SAMPLE_VALUES;
    const opinion = isKnown && target === 'value' ? this.#opinionOf(span, chunk) : undefined;
    const type = opinion && TYPES[opinion.kind];
    const text = value.trim();
    if (!type || !isClear(opinion) || formOfValue(text) !== OWN_FORM[type] || HOLDS_OTHERS.test(text))
      return undefined;
    const from = start + value.indexOf(text);
    return tableMatch(type, text, { start: from, end: from + text.length });
  }

  #learn(span: RecognitionSpan, own: readonly PIIMatch[]): void {
    const value = span.value.trim();
    const id = span.column ?? '';
    const reading = this.#columns.get(id) ?? { types: new Map<string, string>() };
    this.#columns.set(id, reading);
    if (!/\p{L}/u.test(value) || reading.types.size >= SAMPLE_VALUES || reading.types.get(value)) return;
    reading.types.set(value, typeRead(value, own));
    reading.opinion = undefined;
  }

  /** What the engine has found in one cell of a column is the same in the others. */
  #readElsewhere({ column, value, start }: RecognitionSpan): PIIMatch | undefined {
    const text = value.trim();
    const type = this.#columns.get(column ?? '')?.types.get(text);
    if (!type || !NAMES.includes(type)) return undefined;
    const from = start + value.indexOf(text);
    return { ...tableMatch(type, text, { start: from, end: from + text.length }), confidence: LIKELY };
  }

  #opinionOf({ column }: RecognitionSpan, { columns }: RecognitionChunk): Opinion | undefined {
    const reading = column && this.#columns.get(column);
    if (!column || !reading || reading.types.size === 0) return undefined;
    reading.opinion ??= weighedWith(columns[column], signsOfReadings([...reading.types.values()]));
    return reading.opinion;
  }
}

/** "part" where the engine has found something in it, and not the whole. */
function typeRead(value: string, own: readonly PIIMatch[]): string {
  const whole = own.find(({ original }) => original.length >= MOSTLY * value.length);
  return whole?.type ?? (own.length > 0 ? 'part' : '');
}

/** So much more has to speak against a name than for one, and more still where nobody knows the word. */
const CLEARLY = 2;
const SURELY = 4;
/** What looks so may be none. */
const MAY_BE_NONE =
  /^(?:word|phrase|no value|name or word|code|foreign word|region|measured|sign|character|surname)$/;
const NOTHING_PAID = /^\s*-?0+(?:\.0+)?\s*$/;
/** 患者信息 and 教育经历 are made of plain words. */
const PLAIN_WORDS = /^(?:phrase|no value)$/;

/** 微信红包 in a column of purposes, or 合同号 over one */
function isMistaken(match: PIIMatch, span: RecognitionSpan, opinion: Opinion | undefined): boolean {
  const { type, original, confidence } = match;
  if (type === 'contract_amount') return NOTHING_PAID.test(original);
  // What the table itself has proven is sure.
  if (!NAMES.includes(type) || confidence === 1 || isWantedByUser(match) || isForcedFinding(match))
    return false;
  if (original.length < MOSTLY * span.value.trim().length) return false;
  const form = formOfValue(original.trim());
  if (span.isHeading)
    return MAY_BE_NONE.test(form) || (form !== 'firm' && fieldOfColumn(span.value) !== undefined);
  const isOpen = !opinion || TYPES[opinion.kind] !== undefined || opinion.kind === 'text';
  if (isOpen) return type === 'name_cn' && PLAIN_WORDS.test(form) && opinion?.kind !== 'person';
  const { weights, kind } = opinion;
  const forName = Math.max(weights.person ?? 0, weights.firm ?? 0, weights.place ?? 0);
  const against = (weights[kind] ?? 0) - forName;
  if (type === 'name_cn' && form === 'foreign word') return false;
  return MAY_BE_NONE.test(form) ? against > CLEARLY : form === 'coined word' && against > SURELY;
}

/** Nothing else comes near. */
function isClear({ kind, weights }: Opinion): boolean {
  const others = Object.entries(weights).filter(([other]) => other !== kind);
  return others.every(([, weight]) => (weights[kind] ?? 0) - weight > CLEARLY);
}

/** What stands among people or firms and is a plain word is one of them only where hardly anything speaks against the column. */
const mayBeMissed = (form: string, type: string, isSure: boolean): boolean =>
  !NO_NAME.test(form) && (!PLAIN.test(form) || (isSure && (type !== 'name_cn' || form === 'character')));

function missedIn(
  span: RecognitionSpan,
  type: string,
  own: readonly PIIMatch[],
  isSure: boolean,
): PIIMatch[] {
  const { value, start } = span;
  const isLabel = classifyHeaderField(value) !== undefined || isListedLabel(value.trim());
  if (value.trim().length > LONGEST[type] * 3 || SENTENCE.test(value) || isLabel) return [];
  return partsOf(value, type).flatMap((part) => {
    const text = value.slice(part.start, part.end);
    const position = { start: start + part.start, end: start + part.end };
    // Most cells end here.
    const isFound = own.some(
      (match) =>
        lettersIn(match.original) >= MOSTLY * lettersIn(text) && spansOverlap(match.position, position),
    );
    if (isFound) return [];
    const form = formOfValue(text);
    // D2 系统兼容测试 beside those who test is nobody.
    const isNobody =
      type === 'name_cn' && form === 'coined word' && /[A-Za-z].*\d|\d.*[A-Za-z]/.test(text) && !isSure;
    if (
      isNobody ||
      text.length > LONGEST[type] ||
      !mayBeMissed(form, type, isSure) ||
      isListedAsNoName(type, text)
    )
      return [];
    if (type !== 'name_cn' && REGIONS.has(text.replace(/[省市区县]$/, ''))) return [];
    return [tableMatch(type, text, position)];
  });
}

/** Only people stand together in a cell; a firm or an address may have any sign within. */
function partsOf(value: string, type: string): TextSpan[] {
  const texts = type === 'name_cn' ? value.split(BETWEEN_NAMES) : [value];
  let from = 0;
  return texts.flatMap((written) => {
    const text = (type === 'name_cn' ? written.replace(NOTE_BEHIND, '') : written).trim();
    const start = value.indexOf(text, from);
    from = start + text.length;
    return text ? [{ start, end: from }] : [];
  });
}
