// Forms to be filled in and imported mark their headings, count them on or put them into brackets, and systems add what the column
// is called in the program. A reader doesn't see it, and no list of headings knows it.
import { withoutSpace } from '#shared/without-space.ts';
import { fieldNamed } from './field-vocabulary.ts';
import { headerInPlainWords } from './header-words.ts';

/** With all that a form explains behind it. */
const LONGEST_HEADING = 500;
/** Asked first: every cell of a list comes by, and hardly any has such a mark. */
const MAY_BE_MARKED =
  /^\s*(?:[*＊【[［]|\d{1,2}\s?[.．、])|[*＊]\s*$|[选填]\s?[）)\]］】]|\p{Script=Han}[）)]?_[a-z]/iu;

/** 姓名（必填）, 证件号[必填], and what the form explains behind it */
const REQUIRED = /(?<=..)[（([［【]\s?(?:必填|选填|非必填|必选)\s?[）)\]］】].*$/s;
/** 手机*, * 手机; but 李** and 6222** have lost their ends. */
const STAR = /^[*＊]\s?(?=\p{L}{2})|(?<=[^\d\s*＊]{2})\s?[*＊]$/gu;
/** 【密码】, [密码] */
const IN_BRACKETS = /^[【[［]([^【】[\]［］]{2,})[】\]］]$/;
/** 3.应发, 12、备注 */
const COUNTED = /^\s*\d{1,2}\s?[.．、]\s?(?=\p{L})/u;
/** 证书编号_cert_no */
const NAME_OF_COLUMN = /^(.*\p{Script=Han}{2}[）)]?)_([a-z][a-z\d_]*)$/isu;

const NAMES: readonly (string | undefined)[] = ['姓名', '当事人', '机构名称'];

/** 客户_id is no client's name, and 产品_price heads sums. */
function withoutNameOfColumn(heading: string): string {
  const [, own, name] = NAME_OF_COLUMN.exec(heading) ?? [];
  if (!own) return heading;
  const [field, ofName] = [own, headerInPlainWords(name)].map(fieldNamed);
  const isSame =
    ofName === undefined || ofName === field || (NAMES.includes(field) && NAMES.includes(ofName));
  return isSame ? own : heading;
}

export function withoutHeadingMarks(text: string): string {
  if (text.length > LONGEST_HEADING || !MAY_BE_MARKED.test(text)) return text;
  const heading = text.trim().replace(REQUIRED, '').replace(STAR, '').replace(COUNTED, '');
  return withoutNameOfColumn(heading.replace(IN_BRACKETS, '$1'));
}

/** 合同额⏎Contract Value, 单价⏎Đơn giá, but not 客户⏎ID */
const TRANSLATION_BELOW = /[a-z]{4}|[^\p{ASCII}]/iu;
const UNTIL_LAST_CHINESE = /^.*\p{Script=Han}/su;
/** 合同额 Contract Value, 单价/Unit Price, 月薪Monthly Salary in a Word file; but 员工 Monthly Salary heads no names. */
const TRANSLATION_BEHIND = /(?<=\p{Script=Han}{2})(?:[\s/／]+[A-Za-z]|[A-Z](?=[a-z]))[A-Za-z .&'-]{3,}$/u;
const ENGLISH_END = /[a-z.]$/i;
/** "姓名 Name", "护照号/Passport No."; but "客户ID" is no client's name. */
const TRANSLATION =
  /(?:(?<=[号码证])|(?<=\p{Script=Han})(?![/／]?(?:id|no)\.?$))[/／]?(?:(?:full|client|customer|employee|company|bank|id|card|passport|mobile|tel|telephone|cell|phone|contact|e-?mail|account|name|address|number|no|net|gross|total|pay|salary|amount)\.?)+$/iu;

/** Of a heading without blanks. Asked first, since the search tries every character, and hardly any cell ends so. */
export const withoutWordsBehind = (header: string): string =>
  ENGLISH_END.test(header) ? header.replace(TRANSLATION, '') : header;

export function withoutTranslation(text: string): string {
  if (text.includes('\n')) {
    const [own] = UNTIL_LAST_CHINESE.exec(text) ?? [''];
    const below = text.slice(own.length);
    return own && /^\s*\n/.test(below) && TRANSLATION_BELOW.test(below.trim()) ? own : text;
  }
  const chinese = ENGLISH_END.test(text) ? text.replace(TRANSLATION_BEHIND, '') : text;
  if (chinese === text) return text;
  const [own, ofOther] = [chinese, text.slice(chinese.length).replace(/^[\s/／]+/, '')].map((words) =>
    fieldNamed(headerInPlainWords(words.replace(/\s/g, ''))),
  );
  // 产品 Price heads sums.
  const isSame = ofOther === undefined || ofOther === own;
  return isSame && (own === '金额' || own === '无' || own === '产品名称') ? chinese : text;
}

export const isCounted = (text: string): boolean => COUNTED.test(text);

/** In front of values, what is counted are the things that a list is about: 1.负责人 | 到位 */
export const withoutLabelMarks = (text: string): string =>
  isCounted(text) ? text : withoutHeadingMarks(text);

/** What a label of a document says, whatever it is marked with. */
export const plainHeading = (text: string): string =>
  withoutSpace(text.length > LONGEST_HEADING ? text : withoutTranslation(withoutLabelMarks(text)));
