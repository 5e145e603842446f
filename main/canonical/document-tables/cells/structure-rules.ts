// What the structure of a table says about its cells. Each rule looks at a whole table and hands on what it finds;
// they run in the order of the list, and a value belongs to the rule that reaches it first.

import { isLogInOfKeeper, isNoNameOrPlace, typeInField } from '#main/entities/fields/field-values.ts';
import type { Field } from '#main/entities/fields/field-vocabulary.ts';
import { accountNumberIn } from '#main/entities/fields/form-fields.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { fieldsByColumn } from '../judged-columns.ts';
import { findFinancialAmounts } from '../numbers/numeric-cells.ts';
import { isSequenceNumberCell, type NumericTable } from '../numbers/table-numbers.ts';
import type { TableFindings } from '../table-findings.ts';
import type { GridCell } from '../table-grid.ts';
import {
  asWritten,
  BY_FORM_ALONE,
  extractInlineLabelValues,
  type LabelReader,
  TYPE_OF_FIELD,
  toLabelKey,
} from '../table-labels.ts';
import { cellFields } from './cell-fields.ts';
import { classifyCellValueType, isSignatureName, profileColumnType } from './cell-values.ts';
import {
  aliasFitsFullName,
  extractGlossaryOrgNames,
  isDefinitionMarker,
  isUnusableAlias,
  splitAliasList,
} from './glossary-terms.ts';

type StructureRule = (table: NumericTable, findings: TableFindings, labels: LabelReader) => void;

export const STRUCTURE_RULES: readonly StructureRule[] = [
  emitFinancialAmounts,
  reconstructSignatureFragments,
  readFields,
  readGlossary,
  readInlinePairs,
];

function emitFinancialAmounts(table: NumericTable, findings: TableFindings): void {
  for (const { labelCell, valueCell, original, ...evidence } of findFinancialAmounts(table)) {
    findings.emitLabelValueMatch(labelCell, valueCell, 'contract_amount', 'financial_table_context', {
      source: `table_financial_amount_${findings.sourceKind}`,
      rawValue: original,
      ...evidence,
    });
  }
}

// ---- signatures: 张 | 三 | 李 | 四 ----

const SINGLE_CHARACTER = /^[\u4e00-\u9fa5]$/;
const SHORT_FRAGMENT = /^[\u4e00-\u9fa5]{1,2}$/;
const FRAGMENT = /^[\u4e00-\u9fa5·]{1,4}$/;
/** What the next column says of somebody: 张 | 三 | 男 */
const OF_PERSON = /^[男女汉]$/;
const FEWEST_SINGLE_CHARACTERS = 2;
const LEAST_FRAGMENT_SHARE = 0.7;

function reconstructSignatureFragments({ grid }: NumericTable, findings: TableFindings): void {
  for (const row of grid.rows.values()) {
    const fragments = row
      .filter(({ cell }) => !cell.isMergedContinuation)
      .map(({ cell }) => ({ cell, text: toLabelKey(cell.text) }))
      .filter(({ text }) => text !== '');
    const texts = fragments.map(({ text }) => text);
    if (!isSignatureRow(texts)) continue;
    let position = 0;
    while (position < texts.length) {
      const { name, width } = nameAt(texts, position);
      if (name && isSignatureName(name)) {
        const { cell } = fragments[position];
        const joined = { ...cell, text: name };
        findings.emitLabelValueMatch(joined, joined, 'name_cn', 'signature_fragment_reconstruction', {
          source: `table_signature_${findings.sourceKind}`,
          fragmentColumns: fragments
            .slice(position, position + width)
            .map((fragment) => fragment.cell.colIndex),
        });
      }
      position += width;
    }
  }
}

function isSignatureRow(texts: readonly string[]): boolean {
  const singles = texts.filter((text) => SINGLE_CHARACTER.test(text)).length;
  const fragments = texts.filter((text) => FRAGMENT.test(text)).length;
  return singles >= FEWEST_SINGLE_CHARACTERS && fragments >= LEAST_FRAGMENT_SHARE * texts.length;
}

function nameAt(texts: readonly string[], position: number): { name?: string; width: number } {
  const [first = '', second = '', third = '', fourth = ''] = texts.slice(position, position + 4);
  if (isSignatureName(first)) return { name: first, width: 1 };
  if (second === '·' && SHORT_FRAGMENT.test(first) && SHORT_FRAGMENT.test(third)) {
    return { name: `${first}·${third}`, width: 3 };
  }
  if (!SINGLE_CHARACTER.test(first) || !SINGLE_CHARACTER.test(second)) return { width: 1 };
  const name = first + second;
  const isLonger = SINGLE_CHARACTER.test(third) && !OF_PERSON.test(third) && isSignatureName(name + third);
  // 李 | 少 | 恒 is one, but 张 | 三 | 李 | 四 are two.
  const beginsNext = SINGLE_CHARACTER.test(fourth) && isSignatureName(third + fourth);
  return isLonger && !beginsNext ? { name: name + third, width: 3 } : { name, width: 2 };
}

// ---- fields ----

const NAMES: ReadonlySet<string> = new Set(['name_cn', 'org_name', 'address']);
const PEOPLE: ReadonlySet<Field> = new Set<Field>(['姓名', '当事人']);
/** 首席设计师 | 平米 | 95: how the work is measured, and not who did it */
const MEASURE = /^(?:平[米方]|立方|[平立]方米|延米|工[日时]|台班|人[天月次]|小时)$/;
/** 张三、李四和王五, each on a line of its own or not */
const IS_LIST = /[、，,；;/／\n]|(?<=[\u4e00-\u9fa5]{2})[和与及](?=[\u4e00-\u9fa5]{2})/;

/**
 * 青州市锦绣路18号⏎13812345678 李明: the telephone and who is behind it are found for themselves. But in 李明 13812345678 幸福家园3栋
 * the address itself stands there.
 */
const BEFORE_PHONE =
  /^[^\d].*?\S(?=(?:\s+|[/／、，,;；]\s*)(?:(?:1[3-9]\d{9}|0\d{2,3}-{1,2}\d{7,8})(?!\d)(?:\s*\p{Script=Han}{1,4})?(?:\s*[/／、，,;；]\s*|\s+|$))+$)/su;

/** 沈伯 13812345678 桥头 13912345678: who may be called is named first, and the place behind him. */
const BETWEEN_PHONES = /\d{7}\s+\p{Script=Han}{1,4}\s+[01]\d/u;

function nameBeforePhone(text: string): string | undefined {
  const name = BEFORE_PHONE.exec(text)?.[0];
  return name && isPlausibleShortName(name) && BETWEEN_PHONES.test(text) ? undefined : name;
}

function readFields(table: NumericTable, findings: TableFindings): void {
  const fields = [...cellFields(table.grid).values(), ...fieldsByColumn(table)];
  // Beside passwords 账号 is no bank's, but what somebody logs in with. Only 青州农商行40102233 stays an account.
  const hasPasswords = fields.some(({ field }) => field === '密码');
  for (const { cell: value, field: named, label, isUnderHeader, isFurther } of fields) {
    const { cell, text } = value;
    const isLogIn =
      (hasPasswords && named === '银行账号' && !typeInField(named, text) && !accountNumberIn(text)) ||
      isLogInOfKeeper(toLabelKey(label.text), text);
    const field = isLogIn ? '微信号' : named;
    const byForm = TYPE_OF_FIELD[field] || BY_FORM_ALONE.has(field) ? typeInField(field, text) : undefined;
    // 左右 behind 收货人 is hardly a firm.
    const isPerson = field === '当事人' && isPlausibleShortName(text);
    const type = byForm ?? (isPerson ? 'name_cn' : TYPE_OF_FIELD[field]);
    // 单位：青禾商贸有限公司 复查人：孙涛 has labels of its own.
    if (!type) continue;
    const isMeasure = !isUnderHeader && MEASURE.test(value.compact);
    if (NAMES.has(type) && (/[：:]/.test(text) || isMeasure || isNoNameOrPlace(text))) continue;
    const matchMode = isUnderHeader ? 'label_vertical' : isFurther ? 'label_row_values' : 'label_value';
    const name = type === 'org_name' || type === 'address' ? nameBeforePhone(text) : undefined;
    const own = name ? { ...cell, text: name } : cell;
    if (PEOPLE.has(field) && IS_LIST.test(text)) findings.emitPersonListMatches(label.cell, cell, matchMode);
    // 左右 under 姓名 is a word elsewhere. Whether he is somebody, the others of the column tell.
    const ner = type === 'name_cn' && PEOPLE.has(field) ? { ner: { introduced: true } } : undefined;
    findings.emitLabelValueMatch(label.cell, own, type, matchMode, { field, ...ner });
  }
}

// ---- glossaries ----

function readGlossary({ grid }: NumericTable, findings: TableFindings): void {
  for (const row of grid.rows.values()) readGlossaryRow(row, findings);
}

/** 甲公司 | 指 | 某某科技有限公司 */
function readGlossaryRow(row: readonly GridCell[], findings: TableFindings): void {
  const marker = row.findIndex(({ compact }) => isDefinitionMarker(compact));
  if (marker <= 0 || marker === row.length - 1) return;
  const aliasCell = row[marker - 1];
  const definitionCells = row.slice(marker + 1);
  const fullNames = extractGlossaryOrgNames(definitionCells.map(({ text }) => text).join(''));
  const aliases = splitAliasList(aliasCell.text).filter((alias) => !isUnusableAlias(alias));
  if (aliases.length === 0) return;
  const shared = { label: aliasCell.cell.text, strictGlossaryDefinition: true };
  for (const fullName of fullNames) {
    findings.emitGlossaryOrgMatch(definitionCells[0].cell, fullName, 'glossary_full_org', {
      ...shared,
      definedFullOrg: fullName,
      definedAliases: aliases,
    });
  }
  for (const alias of aliases) {
    const fullName = fullNames.find((name) => aliasFitsFullName(alias, name)) ?? fullNames[0];
    if (!fullName) continue;
    findings.emitGlossaryOrgMatch(aliasCell.cell, alias, 'glossary_alias', {
      ...shared,
      definedFullOrg: fullName,
    });
  }
}

// ---- columns without headers ----

/** For tables without labels: what a column holds is judged by the shape of its values. */
export function readColumnProfiles(table: NumericTable, findings: TableFindings, labels: LabelReader): void {
  if (cellFields(table.grid).size > 0) return;
  for (const [colIndex, column] of table.grid.columns) {
    const values = column
      .filter((value) => !labels.isLabel(value.cell.text) && !isSequenceNumberCell(table, value))
      .map(({ cell }) => cell);
    const profile = profileColumnType(
      values.map(({ text }) => text),
      labels,
    );
    // What headings say of sums has been weighed for all kinds of documents.
    if (!profile || (profile.type === 'contract_amount' && table.columnHeader(colIndex).length > 0)) continue;
    for (const value of values) {
      if (classifyCellValueType(value.text) !== profile.type) continue;
      findings.emitLabelValueMatch(value, value, profile.type, 'column_profile', {
        source: `table_column_profile_${findings.sourceKind}`,
        columnProfile: { ...profile, colIndex },
      });
    }
  }
}

// ---- single cells ----

function readInlinePairs({ grid }: NumericTable, findings: TableFindings): void {
  for (const { cell } of grid.cells) {
    for (const { type, value } of extractInlineLabelValues(cell.text)) {
      const written = type === 'org_name' || type === 'address' ? asWritten(cell.text, value) : value;
      findings.emitLabelValueMatch(cell, { ...cell, text: written }, type, 'inline_label_value');
    }
  }
}
