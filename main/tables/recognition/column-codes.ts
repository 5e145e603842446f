// LiuYunZhou under 账号 and 5K003 under 店铺代码 look like nothing alone. What else stands in their column tells.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { columnOf, type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

/** So many different values show what a column holds. */
const SAMPLE = 500;
const FEWEST = 3;
/** LiuYunZhou_1 */
const LOGIN = /^\s*[A-Za-z][\w.-]{2,31}\s*$/;
const LOGIN_FIELDS: readonly (string | undefined)[] = ['银行账号', '微信号'];
/** A column of accounts may hold a few numbers of members among its log-ins, but no cards. */
const SHARE_OF_LOGINS = 0.9;
const CODE_FIELD = '证照编号';
/** The heading leaves no doubt: 7 and 203 under 工号 are two people. */
const STAFF_FIELDS: readonly (string | undefined)[] = ['工号', '员工编号'];
const STAFFS_NUMBER = /(?:工号|(?:员工|职工|教工)(?:编[号码]|号码?|ID))$/i;
const ANY_NUMBER = /^\s*[A-Z]{0,3}\d+\s*$/i;
const SHARE_OF_CODES = 0.8;
/** 512 under 员工工号 is somebody's, as short as it is. */
const PERSONS_NUMBER = /(?:[工学警]号|(?:员工|职工|教工|学生|会员)(?:编[号码]|号码?|ID))$/i;
const SHORT_NUMBER = /^\s*[A-Z]{0,3}\d{3,}\s*$/i;
const LONG_CODE = /^\s*(?=.*\d{5})[A-Z\d-]{7,40}\s*$/i;

/** 15K003 and 5K003 are written alike, 2024-03-05 is not. */
const formOf = (code: string) => code.trim().replace(/\d+/g, '0');

interface Column {
  seen: Set<string>;
  /** Alipay and ICBC say again and again where the money went, a log-in is that of one person. */
  logins: Set<string>;
  loginCells: number;
  masked: Set<string>;
  readable: Set<string>;
  forms: Set<string>;
  /** Its heading says so. */
  isOfPeople: boolean;
  isOfStaff: boolean;
}

export class ColumnCodes {
  readonly #columns = new Map<string, Column>();

  /** What the findings leave readable, as far as the chunks until here show. */
  missedIn({ sheetId, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const types = new Map(findings.map(({ type, position }) => [spanAround(spans, position), type]));
    const whole = new Set(
      findings.map(({ original, position }) => {
        const span = spanAround(spans, position);
        return span?.value.trim() === original.trim() ? span : undefined;
      }),
    );
    const columnAt = ({ cellRef }: RecognitionSpan) => {
      const key = `${sheetId}:${columnOf(cellRef)}`;
      const column = this.#columns.get(key) ?? newColumn();
      this.#columns.set(key, column);
      return column;
    };
    for (const span of spans)
      if (span.isHeading && PERSONS_NUMBER.test(span.value.trim())) {
        const column = columnAt(span);
        column.isOfPeople = true;
        column.isOfStaff = STAFFS_NUMBER.test(span.value.trim());
      }
    const cells = spans.filter(mayBeCode).map((span) => {
      const column = columnAt(span);
      if (column.seen.size < SAMPLE) learn(column, span, types.get(span));
      return { span, column };
    });
    return cells.flatMap(({ span, column }) => {
      // Of LiuYunZhou_1 the engine may have found the name alone.
      const isOpen = !types.has(span) || (LOGIN_FIELDS.includes(span.field) && !whole.has(span));
      const type = isOpen ? typeIn(column, span) : undefined;
      const { value, start, end } = span;
      return type ? [tableMatch(type, value, { start, end })] : [];
    });
  }
}

const newColumn = (): Column => ({
  seen: new Set(),
  logins: new Set(),
  loginCells: 0,
  masked: new Set(),
  readable: new Set(),
  forms: new Set(),
  isOfPeople: false,
  isOfStaff: false,
});

const mayBeCode = ({ target, field, isUnderHeader, value }: RecognitionSpan): boolean =>
  isUnderHeader &&
  target === 'value' &&
  (field === CODE_FIELD || STAFF_FIELDS.includes(field) || LOGIN_FIELDS.includes(field)) &&
  /[\p{L}\p{N}]/u.test(value) &&
  // What a formula gives for an empty cell
  value.trim() !== '0';

function learn(column: Column, { cellRef, value }: RecognitionSpan, type: string | undefined): void {
  if (type === 'cert_no') {
    column.masked.add(value);
    column.forms.add(formOf(value));
  } else column.readable.add(value);
  // The run comes by twice.
  if (column.seen.has(cellRef)) return;
  column.seen.add(cellRef);
  if (!LOGIN.test(value)) return;
  column.logins.add(value);
  column.loginCells += 1;
}

function typeIn(column: Column, { field, value }: RecognitionSpan): string | undefined {
  if (STAFF_FIELDS.includes(field)) return ANY_NUMBER.test(value) ? 'cert_no' : undefined;
  const { seen, logins, loginCells, masked, readable, forms, isOfPeople, isOfStaff } = column;
  if (field === CODE_FIELD) {
    const different = masked.size + readable.size;
    // A class or a group would come again and again.
    const isOwn = isOfPeople && different >= FEWEST && different >= SHARE_OF_CODES * seen.size;
    if (isOwn && (isOfStaff ? ANY_NUMBER : SHORT_NUMBER).test(value)) return 'cert_no';
    const areMasked = masked.size >= FEWEST && masked.size >= readable.size;
    // KS204815360D00218036427 is too long for a number of its own, but stands among shorter ones.
    const areNearlyAll = masked.size >= SHARE_OF_CODES * different;
    const isCode = forms.has(formOf(value)) || (areNearlyAll && LONG_CODE.test(value));
    return areMasked && isCode ? 'cert_no' : undefined;
  }
  const areLogins =
    logins.size >= FEWEST && loginCells >= SHARE_OF_LOGINS * seen.size && 2 * logins.size > loginCells;
  return areLogins && LOGIN.test(value) ? 'wechat_id' : undefined;
}
