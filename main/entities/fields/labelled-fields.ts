// Where a text says "label：value", at the start of a line or behind the last value, as forms and the heads of letters do.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { isDictionaryWord, wordStarts } from '../dictionary.ts';
import { matchSurname } from '../people/surnames.ts';
import { typeInField } from './field-values.ts';
import { type Field, fieldNamed, isListedLabel } from './field-vocabulary.ts';
import { headerInPlainWords } from './header-words.ts';
import { plainHeading, withoutWordsBehind } from './heading-marks.ts';

export interface LabelledField {
  field: Field;
  label: string;
  /** From the first character of the value to the end of its line or the next label. */
  value: TextSpan;
}

/** Forms that were printed first have a line to write on. */
const BLANK = '[ \\t\\u00a0\\u3000_]';
/** 姓　名：, 实发工资（元）：, 证件号码/代码: */
const LABEL = new RegExp(
  `(?<=^|[\\s，,；;。、|｜>*（(：:])(?<label>(?:\\p{Script=Han}${BLANK}{1,8}){1,3}\\p{Script=Han}(?!\\p{Script=Han})|[\\p{Script=Han}A-Za-z\\d/／]{1,16})` +
    `(?:[（(][^（）()\\n：:]{1,16}[）)])?(?:\\*\\*)?${BLANK}{0,4}[：:]${BLANK}{0,30}(?:\\*\\*${BLANK}?)?`,
  'gmu',
);
const LINE_END = /[\r\n\v\f]/;

/** 联系电话1 */
const COUNT = /(?<=\p{Script=Han})[\d一二三四五]$/u;
/** 本期（单位：万元）, 费率（元/小时） */
const IN_MONEY = /\((?:单位[：:])?(?:人民币)?(?:[百千万亿]?元|[美港欧日]元|英镑)(?:[/／每][^()\d]{1,8})?\)/;

/** What the word before a colon or over a column announces. Of 姓名/工号 the first word counts. */
export function fieldOfLabel(label: string): Field | undefined {
  const written = plainHeading(label.normalize('NFKC'));
  // 是否为单位编制内人员
  if (written.startsWith('是否')) return undefined;
  const plain = headerInPlainWords(withoutWordsBehind(written.replace(/\([^()]*\)|[：:]$/g, '')));
  for (const word of [...plain.split(/[/、]/), plain]) {
    const field = fieldNamed(word) ?? fieldNamed(word.replace(COUNT, ''));
    // 融资规模(万元)
    if (field) return field === '无' && IN_MONEY.test(written) ? '金额' : field;
  }
  return IN_MONEY.test(written) ? '金额' : undefined;
}

export function* labelledFields(text: string): Generator<LabelledField> {
  let last: LabelledField | undefined;
  for (const { index, 0: announcement, groups } of text.matchAll(LABEL)) {
    const run = groups!.label!;
    const isRunOn = last?.value.start === index && /[：:]/.test(text.charAt(index - 1));
    const valueLength = last && isRunOn ? lengthOfValue(run, last) : 0;
    if (last) {
      last.value.end = Math.min(last.value.end, index + valueLength);
      yield last;
      last = undefined;
    }
    const label = run.slice(valueLength);
    const field = fieldOfLabel(label);
    if (!field) continue;
    const start = index + announcement.length;
    last = { field, label, value: { start, end: lineEnd(text, start) } };
  }
  if (last) yield last;
}

/** Of 叶子公司名称 behind 反馈人： the first word is the value, and the others are the next label: a Word file has lost the gap. */
function lengthOfValue(run: string, { field, label }: LabelledField): number {
  if (isListedLabel(run)) return 0;
  // Of 记录人 the last character alone is no label.
  const starts = [...wordStarts(run)].filter(
    (start) => start > 0 && start < run.length - 1 && fieldOfLabel(run.slice(start)),
  );
  const length = starts.findLast((start) => typeInField(field, run.slice(0, start))) ?? starts[0] ?? 0;
  const value = run.slice(0, length);
  // 提交人：提交时间：, 报送人：校验人：, where nobody has filled in the first
  const isLabel =
    (label.includes(value) || /^人员?$/.test(run.slice(length))) &&
    isDictionaryWord(value) &&
    !matchSurname(value);
  return isLabel ? 0 : length;
}

/** A longer one is a paragraph; and a text of one line would be read to its end for each label. */
const LONGEST_VALUE = 200;

function lineEnd(text: string, start: number): number {
  const length = text.slice(start, start + LONGEST_VALUE).search(LINE_END);
  return length < 0 ? Math.min(text.length, start + LONGEST_VALUE) : start + length;
}
