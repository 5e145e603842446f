// Entities that the structure of rebuilt tables proves: names under a name column, defined short names, registered numbers.

import { BlacklistManager } from '#main/entities/word-lists.ts';
import { words } from '#main/entities/word-matching.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { extractOrgNamesFromCellText, isGenericReference } from '../cells/cell-org-names.ts';
import { isDefinitionMarker } from '../cells/glossary-terms.ts';
import { compactCellText, type GridCell } from '../table-grid.ts';
import { tableCellKey } from '../word/docx-tables.ts';
import {
  headerPathOf,
  holdsInOrder,
  type LabelledTable,
  labelledTables,
  nearestRowLabel,
  registrationColumnKind,
} from './visual-table-context.ts';
import type { VisualTableCell } from './visual-table-records.ts';

export type EvidenceType = 'org_name' | 'address' | 'patent_no' | 'cert_no';

type EvidenceMode =
  | 'complete_legal_name'
  | 'document_glossary_occurrence'
  | 'explicit_address_field'
  | 'explicit_patent_column'
  | 'explicit_cert_column'
  | 'cross_page_legal_name';

interface Evidence {
  type: EvidenceType;
  text: string;
  matchMode: EvidenceMode;
  /** Where the text begins in the cell's text without white space. */
  cellCompactStart?: number;
  definedFullOrg?: string;
}

const CONFIDENCE = 0.98;

/** The evidence of the cells, by `tableCellKey`. */
export function collectVisualTableEvidence(cells: readonly VisualTableCell[]): Map<string, PIIMatch[]> {
  const tables = labelledTables(cells);
  const glossary = readGlossary(tables);
  const found = new EvidenceList();
  for (const table of tables) {
    for (const cell of table.grid.cells) {
      if (cell.cell.isMergedContinuation) continue;
      const names = extractOrgNamesFromCellText(cell.cell.text);
      found.add(cell, completeNames(table, cell, names, glossary));
      found.add(cell, glossaryOccurrences(cell, names, glossary));
      found.add(cell, addressEvidence(table, cell));
      found.add(cell, registrationEvidence(table, cell));
    }
  }
  addNamesSplitByPages(tables, found);
  return found.byCell;
}

class EvidenceList {
  readonly byCell = new Map<string, PIIMatch[]>();
  readonly #known = new Set<string>();

  add({ cell }: GridCell, evidence: readonly Evidence[]): void {
    const cellKey = tableCellKey(cell);
    for (const item of evidence) {
      const { type, text, cellCompactStart, matchMode, definedFullOrg } = item;
      const key = `${cellKey}:${type}:${cellCompactStart}:${text}`;
      if (!text || this.#known.has(key)) continue;
      // Half a name, 股份有限公司, may well be listed where the whole is not.
      const organisation = matchMode === 'cross_page_legal_name' ? definedFullOrg! : text;
      if (type === 'org_name' && BlacklistManager.getInstance().isOrgBlacklisted(organisation)) continue;
      this.#known.add(key);
      const matches = this.byCell.get(cellKey);
      const match = evidenceMatch(cell as VisualTableCell, item);
      if (matches) matches.push(match);
      else this.byCell.set(cellKey, [match]);
    }
  }
}

function evidenceMatch(
  { source, tableId, rowIndex, colIndex }: VisualTableCell,
  { type, text, matchMode, cellCompactStart, definedFullOrg }: Evidence,
): PIIMatch {
  return {
    type,
    original: text,
    position: { start: 0, end: 0 },
    confidence: CONFIDENCE,
    meta: {
      source: `table_evidence_${source}`,
      region: 'table',
      tableId,
      rowIndex,
      colIndex,
      matchMode,
      ...(cellCompactStart !== undefined && { cellCompactStart }),
      ...(definedFullOrg && {
        definedFullOrg,
        strictGlossaryDefinition: true,
        glossaryEvidence: { confirmedByDefinition: true, strictDefinition: true, definedFullOrg },
      }),
    },
  };
}

interface Definition {
  /** As it is looked for, without white space. */
  alias: string;
  /** As it is reported. */
  text: string;
  fullName: string;
}

interface Glossary {
  definitions: ReadonlyMap<string, Definition>;
  /** By their first two characters, so that a text is compared with few of them. */
  byBeginning: ReadonlyMap<string, Definition[]>;
}

const SHORTEST_ALIAS = 2;
const LONGEST_ALIAS = 16;

/** Reads the rows that define a short name: 甲公司、甲科技 | 指 | 深圳市甲科技有限公司 */
function readGlossary(tables: readonly LabelledTable[]): Glossary {
  const definitions = new Map<string, Definition>();
  for (const { grid } of tables) {
    for (const rowIndex of grid.rowIndexes) {
      const row = grid.rows.get(rowIndex)!;
      const marker = row.findIndex(({ compact }) => isDefinitionMarker(compact));
      if (marker < 1 || marker === row.length - 1) continue;
      const names = row.slice(marker + 1).flatMap(({ cell }) => extractOrgNamesFromCellText(cell.text));
      if (names.length === 0) continue;
      for (const alias of row[marker - 1].compact.split(/[、，,/／;；或]/)) {
        if (alias.length < SHORTEST_ALIAS || alias.length > LONGEST_ALIAS || isGenericReference(alias))
          continue;
        definitions.set(alias, { alias, text: alias, fullName: names[0] });
      }
      for (const name of names) {
        const alias = compactCellText(name);
        definitions.set(alias, { alias, text: name, fullName: name });
      }
    }
  }
  const byBeginning = new Map<string, Definition[]>();
  for (const definition of definitions.values()) {
    const beginning = definition.alias.slice(0, SHORTEST_ALIAS);
    const group = byBeginning.get(beginning);
    if (group) group.push(definition);
    else byBeginning.set(beginning, [definition]);
  }
  return { definitions, byBeginning };
}

const NAME_ROW_LABELS: ReadonlySet<string> = new Set(
  words('企业名称 公司名称 机构名称 主体名称 名称 股东名称 股东 出租方 出租人 承租方 承租人'),
);
const NAME_HEADERS: ReadonlySet<string> = new Set(words('名称 股东 出租方 出租人 承租方 承租人'));

function isInNameColumn(table: LabelledTable, { cell }: GridCell): boolean {
  const header = headerPathOf(table, cell);
  return (
    NAME_ROW_LABELS.has(nearestRowLabel(table, cell) ?? '') ||
    NAME_HEADERS.has(header) ||
    holdsInOrder(header, /股东|主体|公司|企业|机构|出租|承租/, /名称/)
  );
}

function completeNames(
  table: LabelledTable,
  cell: GridCell,
  names: readonly string[],
  { definitions }: Glossary,
): Evidence[] {
  if (names.length === 0) return [];
  const isNameColumn = isInNameColumn(table, cell);
  return names.flatMap((name): Evidence[] => {
    const compact = compactCellText(name);
    if (!isNameColumn && compact !== cell.compact && !definitions.has(compact)) return [];
    return [
      {
        type: 'org_name',
        text: name,
        matchMode: 'complete_legal_name',
        cellCompactStart: cell.compact.indexOf(compact),
        definedFullOrg: name,
      },
    ];
  });
}

const ITEM_EDGE = /^[、，,/;；:：()（）]?$/;

function glossaryOccurrences(
  { compact: text }: GridCell,
  names: readonly string[],
  { byBeginning }: Glossary,
): Evidence[] {
  const occurrences: { definition: Definition; start: number; end: number }[] = [];
  for (let start = 0; start < text.length - 1; start++) {
    for (const definition of byBeginning.get(text.slice(start, start + SHORTEST_ALIAS)) ?? []) {
      const end = start + definition.alias.length;
      if (text.startsWith(definition.alias, start)) occurrences.push({ definition, start, end });
    }
  }
  if (occurrences.length === 0) return [];
  const longerNames = names.map(compactCellText);
  const taken: typeof occurrences = [];
  // Longest first: 甲集团 is not an occurrence of 甲 as well.
  for (const occurrence of occurrences.sort((a, b) => b.end - b.start - (a.end - a.start))) {
    const { start, end, definition } = occurrence;
    const { alias } = definition;
    if (taken.some((other) => other.start <= start && other.end >= end)) continue;
    if (longerNames.some((name) => name.length > alias.length && name.includes(alias))) continue;
    const before = text.charAt(start - 1);
    const after = text.charAt(end);
    if (alias.length <= SHORTEST_ALIAS && !(ITEM_EDGE.test(before) && ITEM_EDGE.test(after))) continue;
    if (/^[A-Za-z0-9]+$/.test(alias) && /[A-Za-z0-9]/.test(before + after)) continue;
    taken.push(occurrence);
  }
  return taken.map(({ definition: { text: original, fullName }, start }) => ({
    type: 'org_name',
    text: original,
    matchMode: 'document_glossary_occurrence',
    cellCompactStart: start,
    definedFullOrg: fullName,
  }));
}

const ADDRESS_LABELS: ReadonlySet<string> = new Set(
  words('注册地址 住所 地址 坐落 座落 物业地址 房屋地址 主要经营场所 办公地址'),
);
const SHORTEST_ADDRESS = 8;
const LONGEST_ADDRESS = 200;

function addressEvidence(table: LabelledTable, { cell, text, compact }: GridCell): Evidence[] {
  const labels = [nearestRowLabel(table, cell) ?? '', ...headerPathOf(table, cell).split('/')];
  if (!labels.some((label) => ADDRESS_LABELS.has(label))) return [];
  if (compact.length < SHORTEST_ADDRESS || compact.length > LONGEST_ADDRESS) return [];
  const isForeign = /[A-Za-z]{3}/.test(text) && !/[\u4e00-\u9fff]/.test(text);
  const isChinese =
    /[省市区县镇路街号栋幢室]/.test(compact) && !/经营范围|经营期限|法定代表人|注册资本/.test(compact);
  if (!isForeign && !isChinese) return [];
  const address = text.replace(/[(（](?:集群注册|集中办公区)[)）]$/, '').trim();
  return [{ type: 'address', text: address, matchMode: 'explicit_address_field', cellCompactStart: 0 }];
}

const PATENT_NUMBER = /^(?:ZL)?\d{12}(?:[.．]?[\dX])?$/i; // ZL201810123456.7
const CERTIFICATE_NUMBER = /^[A-Za-z0-9()（）－-]{5,30}$/;

function registrationEvidence(table: LabelledTable, { cell, text, compact }: GridCell): Evidence[] {
  const kind = registrationColumnKind(table, cell);
  if (kind === 'patent' && PATENT_NUMBER.test(compact)) {
    return [{ type: 'patent_no', text, matchMode: 'explicit_patent_column', cellCompactStart: 0 }];
  }
  if (kind === 'land_cert' && CERTIFICATE_NUMBER.test(compact)) {
    return [{ type: 'cert_no', text, matchMode: 'explicit_cert_column', cellCompactStart: 0 }];
  }
  return [];
}

const SAME_EDGE = 2;
const SHORTEST_SPLIT_NAME = 6;
const LONGEST_SPLIT_NAME = 100;
const NAME_LIKE_HEADER = /公司|企业|机构|股东|出租|承租|主体|名称/;
const COMPLETE_ENDING = /(?:公司|企业|中心|基金)(?:\(有限合伙\))?$|(?:Limited|Ltd\.?|LLC|Inc\.?)$/i;

/** A name whose first half ends a page and whose second half begins the next one. */
function addNamesSplitByPages(tables: readonly LabelledTable[], found: EvidenceList): void {
  const firstCell = ({ grid }: LabelledTable) => grid.cells[0].cell as VisualTableCell;
  const sorted = [...tables].sort((a, b) => {
    const [first, second] = [firstCell(a), firstCell(b)];
    return first.pageNumber - second.pageNumber || first.bbox.y - second.bbox.y;
  });
  const lastOfPage = new Map(sorted.map((table) => [firstCell(table).pageNumber, table]));
  for (const table of sorted) {
    const above = lastOfPage.get(firstCell(table).pageNumber - 1);
    const firstRow = table.grid.rows.get(table.grid.rowIndexes.find((index) => index >= 0)!)!;
    if (!above || firstRow.some(({ cell, compact }) => cell.colIndex === 0 && compact)) continue;
    const lastRow = above.grid.rows.get(above.grid.rowIndexes.at(-1)!)!;
    for (const lower of firstRow) {
      const upper = lastRow.find(({ cell }) => cell.colIndex === lower.cell.colIndex);
      const fullName = upper && joinedName(above, upper, lower);
      if (!fullName) continue;
      for (const half of [upper, lower]) found.add(half, [halfOfName(half, fullName)]);
    }
  }
}

function halfOfName({ compact }: GridCell, definedFullOrg: string): Evidence {
  return {
    type: 'org_name',
    text: compact,
    matchMode: 'cross_page_legal_name',
    cellCompactStart: 0,
    definedFullOrg,
  };
}

function joinedName(table: LabelledTable, upper: GridCell, lower: GridCell): string | undefined {
  const [first, second] = [upper, lower].map(({ cell }) => (cell as VisualTableCell).bbox);
  const joined = upper.compact + lower.compact;
  const isOneName =
    Math.abs(first!.x - second!.x) <= SAME_EDGE &&
    Math.abs(first!.width - second!.width) <= SAME_EDGE &&
    NAME_LIKE_HEADER.test(headerPathOf(table, upper.cell)) &&
    joined.length >= SHORTEST_SPLIT_NAME &&
    joined.length <= LONGEST_SPLIT_NAME &&
    COMPLETE_ENDING.test(joined) &&
    extractOrgNamesFromCellText(upper.cell.text).length === 0 &&
    extractOrgNamesFromCellText(joined).some((name) => compactCellText(name) === joined);
  return isOneName ? joined : undefined;
}
