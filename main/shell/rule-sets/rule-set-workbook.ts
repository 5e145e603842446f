// The user's black and white lists as spreadsheet workbooks: what stands in which column, and in which words.

import type { RuleKind, RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import type { ImportError, ImportRow } from '#shared/user-rules/rule-transfer.ts';
import { readFirstSheet, type SheetRow } from './workbook-reader.ts';
import { createWorkbook } from './workbook-writer.ts';

/** In the order in which the template offers them. */
const ENTITY_LABELS: readonly (readonly [type: string, label: string])[] = [
  ['name_cn', '姓名'],
  ['org_name', '机构'],
  ['id_card', '身份证'],
  ['phone', '手机号/座机'],
  ['bank_card', '银行卡/账号'],
  ['address', '地址'],
  ['email', '邮箱'],
  ['website_url', '网站 URL'],
  ['uscc', '统一社会信用代码'],
  ['wechat_id', '微信号'],
  ['plate_cn', '车牌号'],
  ['securities_account', '证券/资金账户号'],
  ['case_number', '案号/文件号'],
  ['cert_no', '证照/许可证号'],
  ['patent_no', '专利号'],
  ['filing_no', '备案号'],
  ['contract_amount', '金额'],
  ['other', '其他'],
];
const LABEL_OF_TYPE = new Map(ENTITY_LABELS);
const TYPE_OF_LABEL = new Map(ENTITY_LABELS.map(([type, label]) => [label, type]));

const KIND_LABELS: Record<RuleKind, string> = {
  forceDetect: '黑名单（强制脱敏）',
  forceSkip: '白名单（强制跳过）',
};
/** A text that names both lists means the one that leaves the document as it is. */
const KIND_WORDS: readonly (readonly [RuleKind, RegExp])[] = [
  ['forceSkip', /白名单|跳过|forceSkip/i],
  ['forceDetect', /黑名单|脱敏|forceDetect/i],
];
const DISABLED_WORDS = /停用|false|否/i;
/** Workbooks of earlier versions say in column D how a text is compared. */
const MATCH_MODE_HEADER = /匹配方式|match/i;

const COLUMNS = ['敏感信息内容', '实体类型', '名单类型'] as const;
const CHOICE_ROWS = { first: 2, last: 1000 };

const NO_SHEET = '未找到第一个工作表';
const INVALID_ROW = '敏感信息内容、实体类型或名单类型无效';
const LOST_DIGITS = '号码被表格软件存成了数值，末尾数字已丢失，请把单元格格式设为文本后重新填写';

export interface WorkbookRules {
  rows: ImportRow[];
  errors: ImportError[];
}

export async function readRuleWorkbook(filePath: string): Promise<WorkbookRules> {
  const sheet = await readFirstSheet(filePath);
  return sheet ? parseRuleRows(sheet) : { rows: [], errors: [{ row: 0, message: NO_SHEET }] };
}

function parseRuleRows(sheet: readonly SheetRow[]): WorkbookRules {
  const header = sheet.find(({ number }) => number === 1);
  const hasMatchMode = MATCH_MODE_HEADER.test(header?.cells.get('D')?.text ?? '');
  const stateColumn = hasMatchMode ? 'E' : 'D';
  const result: WorkbookRules = { rows: [], errors: [] };
  for (const { number: row, cells } of sheet) {
    if (row <= 1) continue;
    const textIn = (column: string) => cells.get(column)?.text ?? '';
    const pattern = textIn('A');
    const entityType = TYPE_OF_LABEL.get(textIn('B')) ?? textIn('B');
    const kind = KIND_WORDS.find(([, words]) => words.test(textIn('C')))?.[0];
    if (cells.get('A')?.hasLostDigits) result.errors.push({ row, message: LOST_DIGITS });
    else if (!pattern || !entityType || !kind) result.errors.push({ row, message: INVALID_ROW });
    else {
      const enabled = !DISABLED_WORDS.test(textIn(stateColumn));
      result.rows.push({ row, pattern, entityType, kind, matchMode: 'exact', enabled });
    }
  }
  return result;
}

export function createRuleWorkbook({
  name,
  entries,
}: Pick<RuleSetV1, 'name' | 'entries'>): Promise<Uint8Array> {
  const rows = entries.map(({ pattern, entityType, kind, enabled }) => [
    pattern,
    LABEL_OF_TYPE.get(entityType) ?? entityType,
    KIND_LABELS[kind],
    enabled ? '启用' : '停用',
  ]);
  return createWorkbook([
    { name: '黑白名单', rows: [[...COLUMNS, '状态'], ...rows] },
    { name: '名单信息', rows: [['名称', name]] },
  ]);
}

export function createRuleTemplate(): Promise<Uint8Array> {
  const { first, last } = CHOICE_ROWS;
  return createWorkbook([
    {
      name: '黑白名单导入模板',
      rows: [
        COLUMNS,
        ['张三', '姓名', KIND_LABELS.forceDetect],
        ['某某科技有限公司', '机构', KIND_LABELS.forceSkip],
      ],
      choices: [
        { cells: `B${first}:B${last}`, options: ENTITY_LABELS.map(([, label]) => label) },
        { cells: `C${first}:C${last}`, options: Object.values(KIND_LABELS) },
      ],
    },
  ]);
}

/** "a/b:c" can't be the name of a file everywhere. */
export function workbookFileName(listName: string): string {
  const name = listName.replace(/[\u0000-\u001f]/g, '').replace(/[<>:"/\\|?*]/g, '_');
  return `${name || '黑白名单'}.xlsx`;
}
