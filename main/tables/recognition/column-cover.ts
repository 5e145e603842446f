// 山小厨, Smith or 粮站后面二楼 alone looks like nothing. Where most cells under a header are found to be names or
// addresses, so are the others.
import { isListedAsNoName } from '#main/engine/validators/listed-words.ts';
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { isNoValue } from '#main/entities/fields/field-values.ts';
import { isRoomNumber } from '#main/entities/fields/room-numbers.ts';
import { WELL_KNOWN_ORG_NAMES } from '#main/entities/organisations/org-lists.ts';
import { NON_PERSON_NAME_WORDS } from '#main/entities/people/non-person-name-words.ts';
import { isLoneSurname, isPlausibleShortName, matchSurname } from '#main/entities/people/surnames.ts';
import { removeEntityTextSpaces } from '#shared/entities/identity-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { groupBy } from '#shared/group-by.ts';
import { kindBefore } from './common-phrases.ts';
import { classifyHeaderField, fieldOfColumn, GOODS } from './header-fields.ts';
import { isStatus } from './impossible-findings.ts';
import { headsProjects, isPrivateSite } from './project-sites.ts';
import { columnOf, type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { remarkTest } from './remarks.ts';
import { isPersonsName } from './sheet-structure.ts';
import { tableMatch } from './table-match.ts';

const TYPE_BY_FIELD: Readonly<Record<string, string>> = {
  姓名: 'name_cn',
  机构名称: 'org_name',
  开户行: 'org_name',
  联系地址: 'address',
};
/** Under 项目名称 may stand the clients, and under 网站名称 the firms. */
const OPEN_FIELDS: readonly string[] = [GOODS, '网址'];
/** 青禾QHSH and 云舟0042 under 仓库账号: whose account it is, with its number. */
const ACCOUNT_FIELDS: readonly (string | undefined)[] = ['银行账号', '微信号'];
const NAME_WITH_CODE = /^\s*\p{Script=Han}{2,6}(?=.*[A-Z\d]{3})[A-Z\d-]{3,12}\s*$/u;
/** 工程名称： | 青禾 at the head of each sheet */
const PROJECT_LABEL = /^\s*(?:工程|项目|工地|楼盘)名称\s*[：:]\s*$/;
const isNamedAccount = ({ field, value }: RecognitionSpan): boolean =>
  ACCOUNT_FIELDS.includes(field) && NAME_WITH_CODE.test(value);
const FINDABLE = [...new Set(Object.values(TYPE_BY_FIELD))];
/** What is longer is a remark. */
const LONGEST_CELL = 60;
/** 2188 Willow Terrace East Unit 4B, Laguna Hills, California, 92653, United States */
const LONGEST_ADDRESS = 120;

/** So many different values show what a column holds. */
const SAMPLE_VALUES = 2000;
const FEWEST_FOUND = 2;
const SHARE_FOUND = 0.5;
/** 供应商 and 客户 say more, and the model knows few firms that are called 星空 or 三公里. */
const SHARE_OF_FIRMS = 1 / 3;
/** Under a header that no list knows the values alone have to tell. */
const FEWEST_UNDER_UNKNOWN = 5;
const SHARE_UNDER_UNKNOWN = 0.75;
/** 王建国 | 李秀英 | 陈志强 | 高峰: fewer do where the others may be people by their form. */
const FEWEST_PEOPLE = 3;
const FEWEST_NAMED = 3;
/** The more of them, the less can the found ones be chance. */
const MANY_VALUES = 12;
const SHARE_OF_MANY = 0.6;
/** Where so many others stand, 何大师 is somebody too, though 大师 says what he is. */
const SURELY_PEOPLE = 10;
/** All but 南山 of 南山雀 */
const MOST_OF_PART = 0.75;
/** 长宁路 of 长宁路老灶台 shows as well that a column names its shops, once so many of the others were found whole. */
const SHARE_WHOLE = 0.4;
const LONGEST_HALF_FOUND = 20;

/** 张三（已离职） */
const NOTE_BEHIND = /\s*[（(][^（）()]*[）)]$/;
const NOTE = /[（(]/;
/** 赵敏 李娜、王芳; but not "江 河" */
const NAME_IN_LIST = /[^、/\s]+(?:\s+(?!\p{Script=Han})[^、/\s]+)*/gu;
/** Old systems write rare characters of names outside the alphabets, or lose them: 郑?明 */
const LETTERS = /[\p{L}\p{Co}][?？\uFFFD]?[\p{L}\p{Co}]/u;
/** 露, 王0, ☀岚☀ and J under 交易对方, 骏 under 名字; 李** is masked already, 男 and 有 name nobody. */
const ONE_CHARACTER = /^(?:[\p{S}?？]{0,4}(?![男女有无是否同通全成])\p{Script=Han}[^\p{L}*×]*|[A-Z])$/u;
/** 时 岚: so many a form sets a short name. */
const SPACED_NAME = /^\p{Script=Han}\s{1,4}\p{Script=Han}$/u;
/** 456 among firms is one that calls itself so. Longer numbers are those of a register, and 3000 is what the firm was paid. */
const NUMBER_AS_NAME = /^(?!\d+00$)\d{3,4}$/;
/** 苏州 among people is somebody, and among firms or addresses it tells of nobody. */
const isMerePlace = (type: string, text: string) =>
  type !== 'name_cn' && REGIONS.has(text.replace(/[省市]$/, ''));
const CHINESE_NAME = /^\p{Script=Han}{3,12}$/u;
/** Wendy晓舟, 晓舟wendy */
const MIXED_NAME = /^(?:[A-Za-z]{2,12}\p{Script=Han}{2,4}|\p{Script=Han}{2,4}[A-Za-z]{2,12})$/u;
/** Oscar, Theo Grant */
const LATIN_NAME = /^[A-Z][a-z]{2,14}(?: [A-Z][a-z]{1,14})?$/;
/** 入住人员 and 夜班 above people, in a row that no list knows for a header */
const isRole = (text: string): boolean =>
  NON_PERSON_NAME_WORDS.has(text) ||
  (!isPersonsName(text) && ['姓名', '当事人'].includes(fieldOfColumn(text) ?? ''));

/** 何大师, but neither 施工员 nor 新员工 */
const mayBeCalledSo = (text: string): boolean =>
  /^\p{Script=Han}{2,4}$/u.test(text) &&
  matchSurname(text, 'full') !== undefined &&
  !NON_PERSON_NAME_WORDS.has(text) &&
  wordsOf(text)[0].word.length === 1;

/** "注：以上均为含税价", "制表：王建国", =WEBSERVICE(A2) */
const REMARK = /^=|[：:。，；;！？]|^(?:注|备注|说明)/;

/** 押金1000未退 among the addresses of a column of remarks */
const WHAT_WAS_DONE = /(?:已|未(?![央来名])|不)\p{Script=Han}{1,3}$/u;

/** 付运费, 采购螺栓 and 现金存入银行 among 付林晓舟货款: words, of which none begins like a name as 江河 does */
const WHAT_WAS_PAID = /^(?:[付收]|采购|销售|支付|购买|现金|报销|缴纳|存入|转账)/;
const isTransaction = (text: string): boolean =>
  CHINESE_NAME.test(text) &&
  WHAT_WAS_PAID.test(text) &&
  wordsOf(text.replace(/^[付收]/, '')).every(
    ({ word }) => (word.length > 1 && !matchSurname(word)) || /^[费款税金]$/.test(word),
  );

/** 12、青禾 */
const SERIAL_NUMBER = /^\s*\d{1,4}\s*(?:、\s*(?=[\p{L}\d])|[.．]\s*(?=\p{L}))/u;
/** The list of what is nobody's name holds firms, too. */
const isWordAmongFirms = (text: string) =>
  isListedAsNoName('org_name', text) ||
  (isListedAsNoName('name_cn', text) &&
    isDictionaryWord(text) &&
    !WELL_KNOWN_ORG_NAMES.has(withoutNote(text)));

/** 青禾湾二期（东区） says little alone, but much of its column. */
const HOME =
  /^.{2,}(?:花园|花苑|家园|小区|公寓|公馆|大厦|山庄|新[村邨]|[豪华]庭|[苑邸湾轩])(?:[一二三四五六七八九十\d]{1,2}期)?\s*(?:[（(]|$)/u;
const typeOfHome = (text: string) => (HOME.test(text) ? 'address' : undefined);

/** One of the names of a cell, or its whole text, at its offset in the cell. */
interface Part {
  text: string;
  at: number;
}

/** The different parts in a column, no more of them than a sample. */
class ColumnValues {
  readonly #types = new Map<string, string | undefined>();
  readonly #counts = new Map<string, number>();
  readonly #halfFound = new Set<string>();

  /** One that is found in a single place counts as found. */
  add(text: string, type: string | undefined): void {
    const isNew = !this.#types.has(text);
    if (isNew ? this.#types.size >= SAMPLE_VALUES : this.#types.get(text) || !type) return;
    this.#types.set(text, type);
    if (type) this.#halfFound.delete(text);
    if (type) this.#counts.set(type, this.count(type) + 1);
  }

  addHalfFound(text: string): void {
    if (this.#types.has(text) && !this.#types.get(text)) this.#halfFound.add(text);
  }

  /** Of which a part was found, and nowhere the whole. */
  get halfFound(): number {
    return this.#halfFound.size;
  }

  count(...types: string[]): number {
    return types.reduce((sum, type) => sum + (this.#counts.get(type) ?? 0), 0);
  }

  get size(): number {
    return this.#types.size;
  }
}

export class ColumnCover {
  readonly #columns = new Map<string, ColumnValues>();

  /** What the findings leave readable, as far as the chunks until here show. It learns the columns of this one first. */
  missedIn(chunk: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const bySpan = inCells(chunk, findings);
    const isRemark = remarkTest(chunk, findings);
    const cells = chunk.spans.flatMap((span, index) => {
      const label = chunk.spans[index - 1];
      const isLabelled =
        label && PROJECT_LABEL.test(label.value) && rowOf(label.cellRef) === rowOf(span.cellRef);
      const own = partsOf(span);
      // In a column of firms it is one of them, and elsewhere one of the projects that head the sheets.
      const isProject = isLabelled && (own.length === 0 || !TYPE_BY_FIELD[span.field ?? '']);
      const parts = isProject ? [wholeOf(span.value)].filter(({ text }) => isData(text)) : own;
      if (parts.length === 0) return [];
      const key = isProject ? '工程' : keyOf(chunk, span);
      const column = this.#columns.get(key) ?? new ColumnValues();
      this.#columns.set(key, column);
      const inCell = bySpan.get(span) ?? [];
      for (const part of parts) {
        if (span.field === '机构名称' && NUMBER_AS_NAME.test(part.text)) continue;
        column.add(part.text, typeFound(part, span, inCell) ?? typeOfHome(part.text));
        const mayBeHalf = !span.field || isNamedAccount(span) || headsProjects(span.heading);
        if (mayBeHalf && isHalfFound(part, span, inCell)) column.addHalfFound(part.text);
      }
      return [{ span, parts, column, isProject }];
    });
    return cells.flatMap(({ span, parts, column, isProject }) => {
      const type = isProject || isNamedAccount(span) ? typeOfMost(column) : typeHeld(column, span);
      if (!type) return [];
      const mayBePerson = span.field === '姓名' || column.count('name_cn') > column.count('org_name');
      const holdsPeople = mayBePerson || column.count('name_cn') > 0;
      const people = column.count('name_cn');
      const isSurelyOfPeople = people >= SURELY_PEOPLE && people >= SHARE_UNDER_UNKNOWN * column.size;
      // Under a header that no list knows, 盘点 among names is what somebody did.
      const isAct = (text: string) =>
        !TYPE_BY_FIELD[span.field ?? ''] &&
        (type === 'org_name'
          ? isWordAmongFirms(text)
          : isListedAsNoName('name_cn', text) ||
            (isRole(text) && !(isSurelyOfPeople && mayBeCalledSo(text))) ||
            (type === 'name_cn' && isTransaction(text)) ||
            (type === 'address' && WHAT_WAS_DONE.test(text)));
      // Of 青禾小助手 under 昵称 the last character tells as well.
      const isNameField = span.field === '姓名' || span.field === '机构名称';
      const inCell = bySpan.get(span);
      const missed = parts.filter(
        (part) =>
          !isMerePlace(type, part.text) &&
          (holdsPeople || !ONE_CHARACTER.test(part.text)) &&
          !isAct(part.text) &&
          (!typeFound(part, span, inCell, mayBePerson, !isNameField) || isCutShort(part, span, inCell)) &&
          !(type !== 'address' && isRemark(span)),
      );
      return missed.map(({ text, at }) => {
        // 芋圆（宝龙店） is the whole name of a shop.
        const original = type === 'name_cn' ? withoutNote(text) : text;
        const position = { start: span.start + at, end: span.start + at + original.length };
        // It hides what a finding within it would leave readable.
        const meant = ONE_CHARACTER.test(text) ? 'name_cn' : type;
        return tableMatch(meant, original, position);
      });
    });
  }
}

/** What the other cells of its column show a cell to hold. */
function typeHeld(column: ColumnValues, { field = '', value, heading }: RecognitionSpan): string | undefined {
  const known = TYPE_BY_FIELD[field];
  if (known) {
    const found = column.count(...FINDABLE);
    const share = field === '机构名称' ? SHARE_OF_FIRMS : SHARE_FOUND;
    return found >= FEWEST_FOUND && found >= share * column.size ? known : undefined;
  }
  const share = column.size >= MANY_VALUES ? SHARE_OF_MANY : SHARE_UNDER_UNKNOWN;
  // 青禾大厦 and 云舟宾馆 stand among firms.
  const found = column.count(...FINDABLE);
  const halfFound = found >= SHARE_WHOLE * column.size ? column.halfFound : 0;
  const holdsPeople = column.count('name_cn') >= FEWEST_PEOPLE && found >= share * column.size;
  if (holdsPeople && (isPlausibleShortName(value.trim()) || LATIN_NAME.test(value.trim()))) return 'name_cn';
  const least = Math.max(FEWEST_UNDER_UNKNOWN, share * column.size);
  if (found + halfFound < least) return undefined;
  // Beside 青禾总部 and 云舟幼儿园二期 stand 云岭大桥 and 科技楼, too.
  if (found < least && field === GOODS && headsProjects(heading) && !isPrivateSite(value)) return undefined;
  return FINDABLE.reduce((most, type) => (column.count(type) > column.count(most) ? type : most));
}

/** Of projects and accounts, where a part of the name tells as much. */
function typeOfMost(column: ColumnValues): string | undefined {
  const found = column.count(...FINDABLE) + column.halfFound;
  return found >= FEWEST_NAMED && found >= SHARE_FOUND * column.size ? 'org_name' : undefined;
}

function inCells({ spans }: RecognitionChunk, findings: readonly PIIMatch[]) {
  const inOrder = findings.toSorted((a, b) => a.position.start - b.position.start);
  return groupBy(inOrder, ({ position }) => spanAround(spans, position));
}

/** Names of people and firms stand under one header, and each cell of it has a field of its own. */
function keyOf({ sheetId }: RecognitionChunk, { cellRef, field = '' }: RecognitionSpan): string {
  const type = TYPE_BY_FIELD[field];
  return [sheetId, columnOf(cellRef), type === 'address' ? type : type && 'name'].join(':');
}

/** Of a cell under a header that speaks of names or addresses, or that no list knows. */
function partsOf(span: RecognitionSpan): Part[] {
  const { target, field, isUnderHeader, isGoods, value } = span;
  const isAddress = field === '联系地址';
  const isAsked =
    isUnderHeader && target === 'value' && value.length <= (isAddress ? LONGEST_ADDRESS : LONGEST_CELL);
  const isOpen = !field || (OPEN_FIELDS.includes(field) && !isGoods) || isNamedAccount(span);
  if (!isAsked || !(isOpen || TYPE_BY_FIELD[field])) return [];
  const from = SERIAL_NUMBER.exec(value)?.[0].length ?? kindBefore(value);
  const rest = value.slice(from);
  const names = isAddress || NOTE.test(rest) ? [] : [...rest.matchAll(NAME_IN_LIST)];
  // 1、本表作为对账、付款的凭据。
  const isRemark = from > 0 && REMARK.test(rest);
  const isList = !isRemark && names.length > 1 && names.every(([name]) => LETTERS.test(name));
  const mayBeShort = field === '姓名' || field === '机构名称';
  const parts = isList
    ? names.map(({ 0: text, index }) => ({ text, at: from + index }))
    : [wholeOf(value, from)];
  return parts.filter(
    ({ text }) =>
      isData(text) ||
      (isAddress && isRoomNumber(text)) ||
      (mayBeShort && ONE_CHARACTER.test(text) && !isNoValue(text)) ||
      (mayBeShort && SPACED_NAME.test(text) && !isNoValue(text.replace(/\s/g, ''))) ||
      (field === '机构名称' && NUMBER_AS_NAME.test(text)) ||
      (!field && isLoneSurname(text)),
  );
}

const wholeOf = (value: string, from = 0): Part => {
  const rest = value.slice(from);
  return { text: rest.trim(), at: value.length - rest.trimStart().length };
};

const isData = (text: string): boolean =>
  LETTERS.test(text) &&
  !REMARK.test(text) &&
  !isNoValue(removeEntityTextSpaces(withoutNote(text))) &&
  !isStatus(text) &&
  classifyHeaderField(text) === undefined;

/** 郑（福清） keeps it: nobody is called 郑 alone. */
function withoutNote(text: string): string {
  const bare = text.replace(NOTE_BEHIND, '');
  return LETTERS.test(bare) ? bare : text;
}

const lettersIn = (text: string) => text.replace(/[^\p{L}\p{N}]/gu, '').length;
const charactersIn = (text: string) => text.replace(/\P{Script=Han}/gu, '').length;

const isHalfFound = ({ text, at }: Part, { start }: RecognitionSpan, inCell: readonly PIIMatch[]) =>
  text.length <= LONGEST_HALF_FOUND &&
  inCell.some(
    ({ type, position }) =>
      FINDABLE.includes(type) && position.start < start + at + text.length && start + at < position.end,
  );

/** Whether 舟 of 林晓舟 stays readable, or 小 of 小林青禾. The 离职 of 郑敏离职 tells nothing. */
function isCutShort({ text, at }: Part, span: RecognitionSpan, inCell: readonly PIIMatch[] = []): boolean {
  const name = withoutNote(text);
  if (!CHINESE_NAME.test(name) && !MIXED_NAME.test(name)) return false;
  const isReadable = (place: number) =>
    !inCell.some(({ position }) => position.start <= place && place < position.end);
  const rest = name.split('').filter((_, index) => isReadable(span.start + at + index));
  return rest.length === 1 || (rest.length === 2 && !isDictionaryWord(rest.join('')));
}

/** Under which type hardly anything of it stays readable, or its person is named: 王军 in 王军4月1日离职 */
function typeFound(
  { text, at }: Part,
  span: RecognitionSpan,
  inCell: readonly PIIMatch[] = [],
  mayBePerson = !span.field || span.field === '姓名',
  mayLeaveCharacter = true,
): string | undefined {
  const bare = withoutNote(text);
  const [start, end] = [span.start + at, span.start + at + bare.length];
  let [until, letters] = [start, 0];
  let left = mayLeaveCharacter ? 0 : charactersIn(bare);
  for (const { type, original, position } of inCell) {
    if (position.start >= end || position.end <= until) continue;
    if (mayBePerson && type === 'name_cn' && isPersonsName(original)) return type;
    const from = Math.max(until, position.start) - span.start;
    until = Math.min(end, position.end);
    const found = span.value.slice(from, until - span.start);
    letters += lettersIn(found);
    if (!mayLeaveCharacter) left -= charactersIn(found);
    if (left <= 0 && letters >= MOST_OF_PART * lettersIn(bare)) return type;
  }
  return undefined;
}
