// What the heading of a column says about its cells. In a picture many of them are misread, so that their text doesn't show any more
// what it is: 沅朴 for a name in a sign-in sheet, +62. 0 for a sum, and the codes below 地区 look like sums.
import type { LayoutToken } from '#main/canonical/document-tables/layout/layout-tokens.ts';
import { type GridCell, tableGrids } from '#main/canonical/document-tables/table-grid.ts';
import type { VisualTableCell } from '#main/canonical/document-tables/visual/visual-table-records.ts';
import type { TableCell } from '#main/canonical/document-tables/word/docx-tables.ts';
import { placesOf } from '#main/engine/text/span-index.ts';
import { isNoValue } from '#main/entities/fields/field-values.ts';
import type { Field } from '#main/entities/fields/field-vocabulary.ts';
import { fieldOfLabel } from '#main/entities/fields/labelled-fields.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { bottomOf, holdsCentre } from '#shared/geometry/box-math.ts';

const NUMBER = /^[[|+±-]{0,2}(?=.*[1-9])\d[\d.,，\s]*\|?$/;
const VALUES: Partial<Record<Field, { type: string; form: RegExp }>> = {
  姓名: { type: 'name_cn', form: /^\p{Script=Han}{1,4}$/u },
  银行账号: { type: 'bank_card', form: /^(?=(?:\D*\d){7})[\d\s]+$/ },
  金额: { type: 'contract_amount', form: NUMBER },
};
/** Other words of this field may also head departments, as 负责人 does. */
const HEADS_NAMES = /姓名|签[名字到]/;
/** Other words that announce no sum may do so in some table: 收费标准 */
const HEADS_CODES = /^(?:地区|序号|行次|币种|网点|柜员|地区号|网点号|柜员号|交易代码)$/;
/** For what a code is taken */
const NUMBERS: readonly string[] = ['contract_amount', 'bank_card'];
const CODE = /^\d{1,6}$/;
const CONFIDENCE = 0.86;
/** What only its column shows to be one. */
export const findingInColumn = (type: string, original: string, position: TextSpan): PIIMatch => ({
  ...{ type, original, position, confidence: CONFIDENCE },
  meta: { source: 'table_column_profile_image' },
});

/** A row of a form has as many values as labels. */
const FEWEST_COLUMNS = 3;

/** A heading has no figures, and says little. */
const HEADING = /^[^\d:：]{1,10}$/;
const isHeading = ({ compact }: GridCell): boolean =>
  HEADING.test(compact) && fieldOfLabel(compact) !== undefined;

/** The nearest first. Strokes that look like borders count as columns too, so that a cell may begin beside its heading. */
function headingsOf({ cell }: GridCell, headings: readonly GridCell[]): string[] {
  const endOf = ({ colIndex, colSpan }: TableCell) => colIndex + Math.max(1, colSpan);
  const shared = ({ cell: heading }: GridCell) =>
    Math.min(endOf(cell), endOf(heading)) - Math.max(cell.colIndex, heading.colIndex);
  const above = headings.filter((heading) => shared(heading) > 0).sort((a, b) => shared(b) - shared(a));
  return above.map(({ compact }) => compact);
}

export function withHeadedCells(
  matches: readonly PIIMatch[],
  cells: readonly VisualTableCell[],
  tokens: readonly LayoutToken[],
): PIIMatch[] {
  const tokenOf = new Map(tokens.map((token) => [token.id, token]));
  const codes: { position: TextSpan }[] = [];
  const values: PIIMatch[] = [];
  const readCell = ({ cell }: GridCell, above: readonly string[]) => {
    const [id, ...others] = (cell as VisualTableCell).tokenIds;
    const token = tokenOf.get(id);
    if (others.length === 0 && token?.vectorTableCell) read(token, above);
  };
  const read = (token: LayoutToken, above: readonly string[]) => {
    const [heading = ''] = above;
    const field = fieldOfLabel(heading);
    if (!field || fieldOfLabel(token.text)) return;
    const original = token.text.trim();
    const start = token.globalTextStart! + token.text.indexOf(original);
    const position = { start, end: start + original.length };
    // A total may stand below 币种 and 金额.
    if (above.every((text) => HEADS_CODES.test(text)) && CODE.test(original)) codes.push({ position });
    const value = VALUES[field];
    if (!value?.form.test(original) || isNoValue(original)) return;
    if (field === '姓名' && !HEADS_NAMES.test(heading)) return;
    values.push(findingInColumn(value.type, original, position));
  };
  for (const { rows, rowIndexes } of tableGrids(cells)) {
    let headings: readonly GridCell[] = [];
    for (const row of rowIndexes.map((index) => rows.get(index)!)) {
      if (row.length >= FEWEST_COLUMNS && 2 * row.filter(isHeading).length > row.length) headings = row;
      else for (const cell of row) readCell(cell, headingsOf(cell, headings));
    }
    // Large handwriting may look like borders, and then stands in no cell.
    const { tableBBox } =
      tokenOf.get((headings[0]?.cell as VisualTableCell)?.tokenIds[0])?.vectorTableCell ?? {};
    for (const token of tableBBox ? tokens : []) {
      if (token.vectorTableCell || !holdsCentre(tableBBox!, token.bbox)) continue;
      const isAbove = ({ cell }: GridCell) => {
        const { x, y, width } = (cell as VisualTableCell).bbox;
        return holdsCentre({ x, y, width, height: bottomOf(tableBBox!) - y }, token.bbox);
      };
      read(
        token,
        headings.filter(isAbove).map(({ compact }) => compact),
      );
    }
  }
  const places = placesOf(codes);
  const sound = matches.filter(
    ({ type, position }) => !NUMBERS.includes(type) || !places.firstContaining(position),
  );
  const known = placesOf(sound);
  return [...sound, ...values.filter(({ position }) => !known.firstContaining(position))];
}
