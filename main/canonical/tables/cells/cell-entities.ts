// Finds sensitive values in table cells, from the structure of the tables and from the name model.

import { applyMustRedact } from '#main/entities/must-redact/must-redact.ts';
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { numericTable } from '../numbers/table-numbers.ts';
import { TableFindings } from '../table-findings.ts';
import { tableGrids } from '../table-grid.ts';
import { labelReader } from '../table-labels.ts';
import { finishTableMatches } from '../table-match-merge.ts';
import { type TableCell, tableCellKey } from '../word/docx-tables.ts';
import { detectNerTableCellEntities, type NerCellOptions } from './ner-cells.ts';
import { readColumnProfiles, STRUCTURE_RULES } from './structure-rules.ts';

/** Numbers with a format of their own, which need no label. */
const IDENTIFIER_ENTITY_TYPES: ReadonlySet<string> = new Set([
  'mobile',
  'phone',
  'landline',
  'email',
  'website_url',
  'wechat_id',
  'id_card',
  'bank_card',
  'bank_account',
  'securities_account',
  'plate_cn',
  'case_number',
  'cert_no',
  'uscc',
  'patent_no',
  'filing_no',
]);
/**
 * The same for every format match, whatever rule found it.
 */
const FORMAT_CONFIDENCE = 0.95;
const SHORTEST_IDENTIFIER = 3;
/**
 * Both lengths are measured on the normalised, trimmed text and are themselves still allowed.
 * Longer cells are skipped as a whole, not cut.
 */
const LONGEST_SCANNED_CELL = 200;

export interface TableDetectionOptions extends NerCellOptions {
  /** Places each match in the body text and leaves out those without a place. */
  anchorToBodyText?: boolean;
  /** Also judges whole columns by the shape of their values. */
  enableColumnProfile?: boolean;
}

/**
 * Runs three passes: structure rules table by table, a scan for formats, then the name model.
 * finishTableMatches brings their results together, so no pass has to settle conflicts with
 * another beyond the repeats that the scan skips.
 */
export async function detectTableCellEntities(
  cells: readonly TableCell[],
  bodyText: string,
  sourceKind = 'docx',
  { anchorToBodyText = true, enableColumnProfile = false, ...nerOptions }: TableDetectionOptions = {},
): Promise<PIIMatch[]> {
  // When matches must be placed in the body text, an empty body leaves no place for them.
  if (cells.length === 0 || (anchorToBodyText && !bodyText)) return [];
  // One reader serves all tables and the name model.
  const labels = labelReader();
  // Column profiles come last, when the findings of the other rules are already in place.
  const rules = enableColumnProfile ? [...STRUCTURE_RULES, readColumnProfiles] : STRUCTURE_RULES;
  const structural = tableGrids(cells).flatMap((grid) => {
    const table = numericTable(grid);
    const findings = new TableFindings(table, sourceKind, labels);
    // The rules return nothing; they add to the findings of this table, in the order of the list.
    for (const rule of rules) rule(table, findings, labels);
    return [...findings.matches];
  });
  // The scan gets the structural findings before its own are added to them, which is how it knows
  // what to skip.
  structural.push(...scanCellFormats(cells, structural, sourceKind));
  const ner = await detectNerTableCellEntities(cells, sourceKind, labels, nerOptions);
  // Without a body text the matches aren't anchored.
  return finishTableMatches(structural, ner, anchorToBodyText ? bodyText : undefined);
}

/** What a label has announced already as the same type isn't reported again. */
function scanCellFormats(
  cells: readonly TableCell[],
  found: readonly PIIMatch[],
  sourceKind: string,
): PIIMatch[] {
  // Cell, type and text make up the key, so the same number in another cell, or as another type in
  // this one, is still reported.
  const known = new Set(found.map(({ type, original, meta }) => `${tableCellKey(meta)}:${type}:${original}`));
  const matches: PIIMatch[] = [];
  for (const cell of cells) {
    // The offsets stored below as cellTextStart and cellTextEnd count in this text, which can
    // differ from the cell's raw text.
    const text = normalizeForMatch(cell.text).trim();
    if (
      cell.isMergedContinuation ||
      text.length < SHORTEST_IDENTIFIER ||
      text.length > LONGEST_SCANNED_CELL
    ) {
      continue;
    }
    const { tableId, rowIndex, colIndex } = cell;
    for (const { type, original, position, meta } of applyMustRedact(text)) {
      const key = `${tableCellKey(cell)}:${type}:${original.trim()}`;
      // applyMustRedact can return types outside the list; those are left to the other passes.
      if (!IDENTIFIER_ENTITY_TYPES.has(type) || !original.trim() || known.has(key)) continue;
      // Added at once, so a value that occurs twice in the cell is reported once.
      known.add(key);
      // The position is 0 to 0 since the place in the body isn't known here; row, column and cell
      // offsets say where the value stands.
      matches.push({
        type,
        original,
        masked: '*'.repeat(original.length),
        position: { start: 0, end: 0 },
        confidence: FORMAT_CONFIDENCE,
        meta: {
          source: `table_cell_format_${sourceKind}:${meta.source}`,
          region: 'table',
          tableId,
          rowIndex,
          colIndex,
          cellTextStart: position.start,
          cellTextEnd: position.end,
        },
      });
    }
  }
  return matches;
}
