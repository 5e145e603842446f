// A company stands on tabs mostly in short: 恒锐8月工资. They lose what the name of the file loses.
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import type { TablePlan } from '#renderer/workbench/kinds/tables/table-plan.ts';
import { type SheetNameMarks, TEXT_SHEET } from '#shared/tables/workbook.ts';
import { createPartyFreeNames, type PartyFreeNames, STARS } from '../write/party-free-names.ts';

/** The date that one document masks is the month of another's tab: 8月, 2024-08 */
const MERE_DIGITS = /^(?:(?=.*\d)(?!.*(?:\p{L}{2}|\d{6}))|(?:19|20)\d\d(?:0[1-9]|1[0-2])$)/u;

/** `sharesPseudonyms`: one table leads those of all documents back. */
export function sheetNameMarksOf(
  { excelDocument, keptReadable }: BatchItem,
  { matches }: TablePlan,
  names: PartyFreeNames,
  sharesPseudonyms: boolean,
): SheetNameMarks {
  const { sheets = [], otherSheets = [] } = excelDocument?.book ?? {};
  const own = createPartyFreeNames(matches);
  const leftReadable = new Set([...keptReadable].map((place) => place.slice(place.indexOf(' ') + 1)));
  const ofCells = sheets.filter(({ id }) => id !== TEXT_SHEET.id).map(({ name }) => name);
  const marks = [...ofCells, ...otherSheets].map((name) => {
    const ownPlaces = own.placesIn(name);
    const places = names
      .placesIn(name)
      .filter(({ start, end }) => !MERE_DIGITS.test(name.slice(start, end).replace(/[\s.-]/g, '')))
      .flatMap(({ start, end, replacement, isPseudonym, isRestorable }) => {
        const known = ownPlaces.find((place) => place.start === start && place.end === end);
        // The user leaves it readable in the cells, where only other documents mask it.
        if (!known && leftReadable.has(name.slice(start, end))) return [];
        // In the table of this workbook, the pseudonym of another document may be somebody else's.
        const isForeign = isPseudonym && !sharesPseudonyms;
        return {
          ...{ start, end, replacement: known?.replacement ?? (isForeign ? STARS : replacement) },
          isRestorable: (known ?? { isRestorable }).isRestorable,
        };
      });
    return [name, places] as const;
  });
  return Object.fromEntries(marks.filter(([, places]) => places.length > 0));
}
