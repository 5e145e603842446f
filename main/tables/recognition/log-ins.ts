// CQL_NORTH_KD under 创建人, mzheng under 录入人: systems name whoever has entered a row by the log-in, and a merchant by a
// code. Neither looks like a name, and both lead to somebody.
import type { SheetCell } from '#shared/tables/workbook.ts';

/** In which a cell only answers, or names the machine. */
const NOBODY =
  /^(?:x+|admin(?:istrator)?|system|root|guest|test|user|auto|api|null|none|nan|n\.a|yes|pass|fail|true|false|done)$/i;
const LOG_IN = /^[A-Za-z][A-Za-z\d]*(?:[_.-][A-Za-z\d]+)*$/;
const SHORTEST = 3;
/** CQL_NORTH_KD */
const MERCHANT_CODE = /^[A-Z]{2,}(?:_[A-Z\d]{2,})+$/;

export const isLogIn = (text: string): boolean =>
  text.length >= SHORTEST && LOG_IN.test(text) && !NOBODY.test(text);

export const isMerchantCode = (text: string): boolean => MERCHANT_CODE.test(text);

/** 创建人, 操作员; but not 英文名, under which the names of goods stand as well */
const ENTERS_ROWS = /(?:人|员|者)(?:姓名|名称|账号)?$/;

/** Whether a column of people gives their log-ins in place of their names. */
export const areLogIns = (header: string, values: readonly SheetCell[]): boolean =>
  ENTERS_ROWS.test(header) && values.length > 0 && values.every(({ text }) => isLogIn(text.trim()));
