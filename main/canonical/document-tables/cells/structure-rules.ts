// What the structure of a table says about its cells. Each rule looks at a whole table and hands on what it finds;
// they run in the order of the list, and a value belongs to the rule that reaches it first.

import { findFinancialAmounts } from '../numbers/numeric-cells.ts';
import { isSequenceNumberCell, type NumericTable } from '../numbers/table-numbers.ts';
import type { TableFindings } from '../table-findings.ts';
import type { GridCell } from '../table-grid.ts';
import {
  extractInlineLabelValues,
  isPersonListLabel,
  type LabelReader,
  toLabelKey,
} from '../table-labels.ts';
import type { TableCell } from '../word/docx-tables.ts';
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
  readRows,
  readColumns,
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
  const [first = '', second = '', third = ''] = texts.slice(position, position + 3);
  if (isSignatureName(first)) return { name: first, width: 1 };
  if (second === '·' && SHORT_FRAGMENT.test(first) && SHORT_FRAGMENT.test(third)) {
    return { name: `${first}·${third}`, width: 3 };
  }
  if (SINGLE_CHARACTER.test(first) && SINGLE_CHARACTER.test(second))
    return { name: first + second, width: 2 };
  return { width: 1 };
}

// ---- rows ----

const FEWEST_HEADER_LABELS = 3;

function readRows({ grid }: NumericTable, findings: TableFindings, labels: LabelReader): void {
  for (const row of grid.rows.values()) {
    const cells = row.map(({ cell }) => cell);
    readGlossaryRow(row, findings);
    const labelCells = cells.filter(({ text }) => labels.isLabel(text));
    if (cells[0].rowIndex === 0 && labelCells.length >= FEWEST_HEADER_LABELS) continue;
    if (labelCells.length === 1 && readLabelledRow(cells, labelCells[0], findings, labels)) continue;
    readPersonRow(row, findings, labels);
    readNeighbours(cells, findings, labels);
  }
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

/** 联系电话 | 13800138000 | 13900139000 */
function readLabelledRow(
  cells: readonly TableCell[],
  label: TableCell,
  findings: TableFindings,
  labels: LabelReader,
): boolean {
  const rule = labels.ruleOf(label.text);
  const values = rule ? cells.slice(cells.indexOf(label) + 1) : [];
  const matchMode = values.length > 1 ? 'label_row_values' : 'label_value';
  for (const value of values) findings.emitLabelValueMatch(label, value, rule!.type, matchMode);
  return values.length > 0;
}

/** 项目经理 | 张三、李四 */
function readPersonRow(row: readonly GridCell[], findings: TableFindings, labels: LabelReader): void {
  for (const [position, label] of row.entries()) {
    if (!isPersonListLabel(label.compact)) continue;
    for (const { cell } of row.slice(position + 1)) {
      if (labels.isLabel(cell.text)) continue;
      findings.emitPersonListMatches(label.cell, cell, 'transaction_person_label_row');
    }
  }
}

/** 姓名 | 张三 | 联系电话 | 13800138000 */
function readNeighbours(cells: readonly TableCell[], findings: TableFindings, labels: LabelReader): void {
  for (const [position, value] of cells.slice(1).entries()) {
    const label = cells[position];
    const rule = labels.ruleOf(label.text);
    if (!rule || labels.isLabel(value.text)) continue;
    findings.emitLabelValueMatch(label, value, rule.type, 'label_value');
  }
}

// ---- columns ----

function readColumns({ grid }: NumericTable, findings: TableFindings, labels: LabelReader): void {
  const columns = [...grid.columns.values()].map(([top, ...below]) => {
    return { top: top!, values: below.map(({ cell }) => cell).filter(({ text }) => !labels.isLabel(text)) };
  });
  for (const { top, values } of columns) {
    const rule = labels.ruleOf(top.cell.text);
    if (!rule) continue;
    for (const value of values) findings.emitLabelValueMatch(top.cell, value, rule.type, 'label_vertical');
  }
  for (const { top, values } of columns) {
    if (!isPersonListLabel(top.compact)) continue;
    for (const value of values) {
      findings.emitPersonListMatches(top.cell, value, 'transaction_person_label_vertical');
    }
  }
}

/** For tables without labels: what a column holds is judged by the shape of its values. */
export function readColumnProfiles(table: NumericTable, findings: TableFindings, labels: LabelReader): void {
  for (const [colIndex, column] of table.grid.columns) {
    const values = column
      .filter((value) => !labels.isLabel(value.cell.text) && !isSequenceNumberCell(table, value))
      .map(({ cell }) => cell);
    const profile = profileColumnType(
      values.map(({ text }) => text),
      labels,
    );
    if (!profile) continue;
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
      findings.emitLabelValueMatch(cell, { ...cell, text: value }, type, 'inline_label_value');
    }
  }
}
