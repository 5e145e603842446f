// The columns of marked tables with all that speaks for what they hold, for tools/fit-columns.mjs.
import { setUserDataPath } from '#main/base/paths.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import { signsOfReadings } from '#main/tables/recognition/columns/evidence.ts';
import { columnsIn, type SeenColumn } from '#main/tables/recognition/columns/explain-columns.ts';
import { SPAN_SEPARATOR } from '#main/tables/recognition/recognition-text.ts';
import { openTablePackage } from '#main/tables/table-package.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';

const SAMPLE_VALUES = 12;
const MOSTLY = 0.7;
const ROWS_READ = 200;

/** Where the engine may keep what it notes. */
export const useFolder = setUserDataPath;
const engine = new EngineFactory(null).forTask();

/** As what the engine reads the words of a column. Numbers tell by themselves. */
async function readingsOf({ column }: SeenColumn): Promise<string[] | undefined> {
  const values = [...new Set(column.cells.map(({ text }) => text.trim()))].slice(0, SAMPLE_VALUES);
  const words = values.filter((text) => /\p{L}/u.test(text));
  if (2 * words.length < values.length) return undefined;
  const { matches } = await (await engine).processTextInput(words.join(SPAN_SEPARATOR), 'a.xlsx', {
    isTable: true,
  });
  let start = 0;
  const types = words.map((text) => {
    const end = start + text.length;
    const own = matches.filter(({ position }) => position.start < end && start < position.end);
    start = end + SPAN_SEPARATOR.length;
    const whole = own.find(({ original }) => original.length >= MOSTLY * text.length);
    return whole ? normalizeEntityType(whole.type) : own.length > 0 ? 'part' : '';
  });
  return signsOfReadings(types);
}

export async function columnsOfTable(name: string, bytes: Uint8Array, place: number) {
  const { book } = await openTablePackage(name, bytes);
  const sheet = book.sheets[place];
  if (!sheet) return [];
  const columns = columnsIn({ ...sheet, cells: sheet.cells.filter(({ row }) => row < ROWS_READ) });
  const read: (SeenColumn & { readings?: string[] })[] = [];
  for (const column of columns) read.push({ ...column, readings: await readingsOf(column) });
  return read;
}
