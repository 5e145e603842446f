// The user's black and white lists as spreadsheet workbooks: what stands in which column, and in which words.

import {
  ENTITY_TYPE_IDS,
  ENTITY_TYPE_OPTIONS,
  entityTypeLabel,
  entityTypeRecord,
  isTextType,
  normalizeEntityType,
  type TextEntityType,
} from '#shared/entities/entity-type.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import type { RuleKind, RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import {
  asOneText,
  type ImportError,
  type ImportRow,
  listedTexts,
} from '#shared/user-rules/rule-transfer.ts';
import { readFirstSheet, type SheetRow } from './workbook-reader.ts';
import { createWorkbook } from './workbook-writer.ts';

/** Other versions read the lists too, and know these types only by the words that they were first written with. */
const FIRST_LABELS: Partial<Record<TextEntityType, string>> = {
  org_name: '机构',
  id_card: '身份证',
  website_url: '网站 URL',
};
/**
 * These words are written into lists and offered in the template. A first label wins over the
 * current one, so org_name is written as 机构.
 */
const LABEL_OF_TYPE: ReadonlyMap<string, string> = new Map(
  ENTITY_TYPE_IDS.filter(isTextType).map((type) => [type, FIRST_LABELS[type] ?? entityTypeLabel(type)]),
);
/** "银行卡/账号" is understood as a whole and by either word. */
const TYPE_OF_LABEL = new Map(
  ENTITY_TYPE_OPTIONS.flatMap(({ value, label }) =>
    [label, ...label.split('/'), ...(entityTypeRecord(value).otherLabels ?? [])].map(
      (word) => [normalizeRuleMatchText(word), value] as const,
    ),
  ),
);

/**
 * The patterns below have to keep accepting both labels, or a workbook written here could not be
 * read back.
 */
const KIND_LABELS: Record<RuleKind, string> = {
  forceDetect: '黑名单（强制脱敏）',
  forceSkip: '白名单（强制跳过）',
};
/** 黑名单（不得跳过）, 黑名单 · 强制脱敏 */
const BLACK_LIST = /^(?:黑名单(?:\s*[（(·].*)?|(?:强制)?脱敏|forceDetect)$/i;
/** What leaves a text readable has to say so plainly. */
const WHITE_LIST = /^(?:白名单(?:\s*[（(·]\s*(?:强制跳过|跳过|不脱敏)\s*[）)]?)?|(?:强制)?跳过|forceSkip)$/i;
/**
 * The empty alternative makes a rule without a state an enabled one.
 */
const ENABLED_WORDS = /^(?:|启用|已启用|使用中?|有效|是|true|yes|1)$/i;
/**
 * Both patterns match whole texts, so 不启用 counts as disabled although it contains 启用.
 */
const DISABLED_WORDS = /^(?:停用|已停用|禁用|已禁用|不启用|未启用|不使用|无效|否|false|no|0)$/i;
/** Workbooks of earlier versions say in column D how a text is compared. */
const MATCH_MODE_HEADER = /匹配方式|match/i;
/** 内容 | 类型 | 黑名单 would read as a rule. */
const TYPE_HEADER = /类[型别]|[分种]类|type/i;
/** 黑名单 stands in a rule, 黑白名单 over a column. */
const ONE_LIST = /^(?:黑[^白]*|白[^黑]*)$/;

/**
 * The order is that of columns A to C. Rows are read by position, whatever the heading calls a
 * column.
 */
const COLUMNS = ['敏感信息内容', '实体类型', '名单类型'] as const;
/**
 * Row 1 holds the heading. The range only bounds the template's choice lists; reading goes on past
 * row 1000.
 */
const CHOICE_ROWS = { first: 2, last: 1000 };

const NO_SHEET = '未找到第一个工作表';
const MISSING_CELL = '请填写敏感信息内容、实体类型和名单类型';
const unclearType = (text: string) => `实体类型“${text}”无法识别，请改用模板中的类型`;
const unclearKind = (text: string) =>
  `名单类型“${text}”不明确，请填写“${KIND_LABELS.forceDetect}”或“${KIND_LABELS.forceSkip}”`;
const unclearState = (text: string) => `状态“${text}”不明确，请填写“启用”或“停用”`;
const LOST_DIGITS = '号码被表格软件存成了数值，末尾数字已丢失，请把单元格格式设为文本后重新填写';

export interface WorkbookRules {
  rows: ImportRow[];
  errors: ImportError[];
}

/**
 * A workbook without a first sheet gives an error for row 0, while a file that can't be read
 * rejects.
 */
export async function readRuleWorkbook(filePath: string): Promise<WorkbookRules> {
  const sheet = await readFirstSheet(filePath);
  return sheet ? parseRuleRows(sheet) : { rows: [], errors: [{ row: 0, message: NO_SHEET }] };
}

/**
 * The list of labels is asked before the general normalisation. Under forceDetect 项目名称 becomes
 * "other"; under forceSkip it gives undefined, which the caller reports.
 */
function typeOf(text: string, kind: RuleKind): string | undefined {
  const label = normalizeRuleMatchText(text);
  const type = TYPE_OF_LABEL.get(label) ?? (label === 'other' ? label : normalizeEntityType(text));
  // 项目名称: a text is masked under any type, but only left alone under its own.
  const isKnown = type !== 'other' || TYPE_OF_LABEL.has(label) || label === type;
  return isKnown || kind === 'forceDetect' ? type : undefined;
}

function kindOf(text: string): RuleKind | undefined {
  if (BLACK_LIST.test(text)) return 'forceDetect';
  return WHITE_LIST.test(text) ? 'forceSkip' : undefined;
}

/**
 * Has three answers: undefined means unclear, so a caller must not treat it like false, which
 * means disabled.
 */
function stateOf(text: string): boolean | undefined {
  if (DISABLED_WORDS.test(text)) return false;
  return ENABLED_WORDS.test(text) || undefined;
}

/**
 * Reports the first fault only. The kind is settled before the type because typeOf depends on it.
 * The pattern returned is still the whole cell, which parseRuleRows splits.
 */
function readRow(row: number, cells: SheetRow['cells'], stateColumn: string): ImportRow | ImportError {
  const textIn = (column: string) => cells.get(column)?.text ?? '';
  const [pattern, typeText, kindText, stateText] = ['A', 'B', 'C', stateColumn].map(textIn);
  // Comes first because such a number would otherwise pass as a valid pattern with wrong digits.
  if (cells.get('A')?.hasLostDigits) return { row, message: LOST_DIGITS };
  if (listedTexts(pattern).length === 0 || !typeText || !kindText) return { row, message: MISSING_CELL };
  const kind = kindOf(kindText);
  if (!kind) return { row, message: unclearKind(kindText) };
  const entityType = typeOf(typeText, kind);
  if (!entityType) return { row, message: unclearType(typeText) };
  const enabled = stateOf(stateText);
  if (enabled === undefined) return { row, message: unclearState(stateText) };
  return { row, pattern, entityType, kind, matchMode: 'exact', enabled };
}

function parseRuleRows(sheet: readonly SheetRow[]): WorkbookRules {
  const header = sheet.find(({ number }) => number === 1);
  // The first row decides the state column for the whole sheet. If it is empty, the state is
  // looked for in D.
  const hasMatchMode = MATCH_MODE_HEADER.test(header?.cells.get('D')?.text ?? '');
  const stateColumn = hasMatchMode ? 'E' : 'D';
  const result: WorkbookRules = { rows: [], errors: [] };
  for (const { number: row, cells } of sheet) {
    // Row 1 has to be read before it can be judged, since failing as a rule is one sign of a
    // heading.
    const read = readRow(row, cells, stateColumn);
    // Some lists begin without a heading.
    const [typeText, kindText] = ['B', 'C'].map((column) => cells.get(column)?.text ?? '');
    // 名称 | 单位 | 名单 fails as a rule and names no single list, so it is a heading. A first row with
    // an empty type and 白名单 stays an error that the user gets to see.
    const isHeading =
      row === 1 && (TYPE_HEADER.test(typeText) || ('message' in read && !ONE_LIST.test(kindText)));
    // Rows without a number are passed over silently, as an error could not say where they are.
    if (row < 1 || isHeading) continue;
    if ('message' in read) result.errors.push(read);
    else result.rows.push(...listedTexts(read.pattern).map((pattern) => ({ ...read, pattern })));
  }
  return result;
}

export function createRuleWorkbook({
  name,
  entries,
}: Pick<RuleSetV1, 'name' | 'entries'>): Promise<Uint8Array> {
  // An entry takes exactly one row, which is why line ends inside a pattern have to go. A type
  // without a label is written as its id.
  const rows = entries.map(({ pattern, entityType, kind, enabled }) => [
    asOneText(pattern),
    LABEL_OF_TYPE.get(entityType) ?? entityType,
    KIND_LABELS[kind],
    enabled ? '启用' : '停用',
  ]);
  // The rules must stay on the first sheet, the only one that is read back. The list's name on the
  // second is not restored from there.
  return createWorkbook([
    { name: '黑白名单', rows: [[...COLUMNS, '状态'], ...rows] },
    { name: '名单信息', rows: [['名称', name]] },
  ]);
}

export function createRuleTemplate(): Promise<Uint8Array> {
  const { first, last } = CHOICE_ROWS;
  // The options of a choice list are joined with commas in the sheet, so a label must not contain
  // one.
  return createWorkbook([
    {
      name: '黑白名单导入模板',
      rows: [
        COLUMNS,
        ['张三', '姓名', KIND_LABELS.forceDetect],
        ['某某科技有限公司', LABEL_OF_TYPE.get('org_name')!, KIND_LABELS.forceSkip],
      ],
      choices: [
        { cells: `B${first}:B${last}`, options: [...LABEL_OF_TYPE.values()] },
        { cells: `C${first}:C${last}`, options: Object.values(KIND_LABELS) },
      ],
    },
  ]);
}

/** "a/b:c" can't be the name of a file everywhere. */
export function workbookFileName(listName: string): string {
  // Control characters vanish while the others become "_", so only a name that is empty or made of
  // control characters gets the default.
  const name = listName.replace(/[\u0000-\u001f]/g, '').replace(/[<>:"/\\|?*]/g, '_');
  return `${name || '黑白名单'}.xlsx`;
}
