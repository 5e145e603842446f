// Collects what the structure of the tables says. Several rules reach the same value; the first one counts.

import { isLatinNickname, typeInField } from '#main/entities/fields/field-values.ts';
import type { Field } from '#main/entities/fields/field-vocabulary.ts';
import { accountNumberIn } from '#main/entities/fields/form-fields.ts';
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';
import {
  isDottedPersonName,
  isPersonNamePiece,
  isPlausibleCellValueForType,
  personNameIn,
  phoneNumberIn,
} from './cells/cell-values.ts';
import { isDocumentNumber } from './cells/identity-documents.ts';
import { isInNonAmountPlace } from './numbers/numeric-cells.ts';
import type { NumericTable } from './numbers/table-numbers.ts';
import { isTableHeaderWord } from './table-labels.ts';
import { type TableCell, tableCellKey } from './word/docx-tables.ts';

const STRUCTURE_CONFIDENCE = 0.96;
const GLOSSARY_CONFIDENCE = 0.97;
/** 2600元(按去年的数据估算), but not 2600元(两千六百元) */
const WORDS_BEHIND_SUM =
  /(?<=.)\((?![^()]*[\d元圆])(?=[^()]*[^()零一二两三四五六七八九十百千万亿壹贰叁肆伍陆柒捌玖拾佰仟整])[^()]*\)$/;
const SHORT_LATIN_ALIAS = /^[A-Za-z\d][A-Za-z\d .&-]{1,15}$/; // ABC Co.

/** Emits the findings of one table. */
export class TableFindings {
  readonly sourceKind: string;
  readonly #table: NumericTable;
  readonly #matches = new Map<string, PIIMatch>();

  constructor(table: NumericTable, sourceKind: string) {
    this.#table = table;
    this.sourceKind = sourceKind;
  }

  get matches(): Iterable<PIIMatch> {
    return this.#matches.values();
  }

  emitLabelValueMatch(
    labelCell: TableCell,
    valueCell: TableCell,
    type: string,
    matchMode: string,
    extra: PIIMatchMeta = {},
  ): void {
    if (valueCell.isMergedContinuation) return;
    const isAmount = type === 'contract_amount';
    const text = normalizeForMatch(valueCell.text).trim();
    // 冻结存款账户6217857300012345676 says more than the account.
    const account = type === 'bank_card' && /[\u4e00-\u9fff]/.test(text) ? accountNumberIn(text) : undefined;
    // 13812345678（工作日）
    const phone = type === 'phone' && /[\u4e00-\u9fff]/.test(text) ? phoneNumberIn(text) : undefined;
    // 任 重: a narrow cell or a signature sets the characters of a name apart.
    const isSpread = type === 'name_cn' && !/[A-Za-z]/.test(text);
    const name = type === 'name_cn' ? personNameIn(text) : undefined;
    const sum = isAmount ? withoutSpace(text).replace(WORDS_BEHIND_SUM, '') : undefined;
    const value = name ?? sum ?? (isSpread ? withoutSpace(text) : (account ?? phone ?? text));
    const isSignature = extra.source?.startsWith('table_signature_');
    const isPlausible =
      isPlausibleCellValueForType(type, value) ||
      (extra.field !== undefined && typeInField(extra.field as Field, value) === type) ||
      (isSignature && type === 'name_cn' && isDottedPersonName(value)) ||
      (extra.field === '姓名' && matchMode === 'label_vertical' && isLatinNickname(value)) ||
      (type === 'id_card' && isDocumentNumber(value));
    if (!isPlausible || isTableHeaderWord(type, value)) return;
    if (isAmount && isInNonAmountPlace(this.#table, valueCell)) return;
    this.#add([type, value], valueCell, STRUCTURE_CONFIDENCE, type, value, {
      source: `table_engine_${this.sourceKind}`,
      label: labelCell.text,
      matchMode,
      ...extra,
    });
  }

  emitPersonListMatches(labelCell: TableCell, valueCell: TableCell, matchMode: string): void {
    const pieces = normalizeForMatch(valueCell.text)
      .replace(/[()【】[\]《》]/g, ' ')
      .replace(/\s+/g, ' ')
      .split(/[、，,；;/／\n\r\t]|(?<=[\u4e00-\u9fa5]{2})[和与及](?=[\u4e00-\u9fa5]{2})/) // 张和平 is one person
      .map((piece) => withoutSpace(piece));
    const names = pieces.filter(isPersonNamePiece);
    // 确认数据格式及信息 is no list of people.
    if (2 * names.length < pieces.filter(Boolean).length) return;
    for (const name of new Set(names)) {
      this.emitLabelValueMatch(labelCell, { ...valueCell, text: name }, 'name_cn', matchMode);
    }
  }

  emitGlossaryOrgMatch(cell: TableCell, orgName: string, matchMode: string, extra: PIIMatchMeta): void {
    const name = normalizeForMatch(orgName).trim();
    const isShortAlias = matchMode === 'glossary_alias' && SHORT_LATIN_ALIAS.test(name);
    if (!isShortAlias && !isPlausibleCellValueForType('org_name', name)) return;
    if (isTableHeaderWord('org_name', name)) return;
    this.#add(['glossary', matchMode, name], cell, GLOSSARY_CONFIDENCE, 'org_name', name, {
      source: `table_glossary_${this.sourceKind}`,
      matchMode,
      ...extra,
    });
  }

  #add(
    key: readonly unknown[],
    cell: TableCell,
    confidence: number,
    type: string,
    original: string,
    meta: PIIMatchMeta,
  ): void {
    const fullKey = [tableCellKey(cell), ...key].join(':');
    if (this.#matches.has(fullKey)) return;
    const { tableId, rowIndex, colIndex } = cell;
    this.#matches.set(fullKey, {
      type,
      original,
      position: { start: 0, end: 0 },
      confidence,
      meta: { region: 'table', tableId, rowIndex, colIndex, ...meta },
    });
  }
}
