// 孙 and 吴 in turn beside what was paid say by whom. Alone either may be a unit, a colour or a mark: the column tells.
import { isLoneSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { columnOf, type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { isPersonsName } from './sheet-structure.ts';
import { tableMatch } from './table-match.ts';

/** Neither a word nor a unit by themselves, unlike 高, 黄, 米 and 张. One of them tells what the others are. */
export const SURNAMES =
  '王李刘陈杨赵吴徐孙胡朱郭罗郑梁谢宋唐韩冯邓曹彭肖蒋蔡贾魏薛潘袁卢姜崔谭廖邹陆吕孟丁董沈姚汪龚郝邵';
const ONLY_SURNAME = new RegExp(`^[${SURNAMES}]$`, 'u');
/** 李J, whom somebody doesn't write out */
const WITH_LETTER = new RegExp(`^\\s*[${SURNAMES}][A-Z]\\s*$`, 'u');
const hasLetter = ({ target, field, isGoods, value }: RecognitionSpan): boolean =>
  target === 'value' && (!field || field === '姓名') && !isGoods && WITH_LETTER.test(value);
/** 梁A | 柱A: parts of a building */
const BEAM = /^\s*梁[A-Z]\s*$/;
const PART_OF_BUILDING = /^\s*[梁柱板墙][A-Z]\s*$/;
const ONE_CHARACTER = /^\s*\p{Script=Han}\s*$/u;
const FEWEST_CELLS = 5;
const FEWEST_SURNAMES = 2;
const SHARE = 0.9;
const SAMPLE = 500;
/** 垫付 heads sums and whoever has paid them. */
const FIELDS: readonly (string | undefined)[] = [undefined, '无', '金额'];

interface Column {
  cells: Set<string>;
  ofPeople: number;
  surnames: Set<string>;
  hasSureOne: boolean;
}

export class SurnameColumns {
  readonly #columns = new Map<string, Column>();

  missedIn({ sheetId, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const alone: { span: RecognitionSpan; column: Column }[] = [];
    for (const span of spans) {
      const { target, field, isHeading, heading = '', cellRef, value } = span;
      if (target !== 'value' || isHeading || !FIELDS.includes(field)) continue;
      const text = value.trim();
      const isSurname = text.length < 3 && isLoneSurname(text);
      if (!isSurname && this.#columns.size === 0) continue;
      const key = `${sheetId}:${columnOf(cellRef)}:${heading}`;
      let column = this.#columns.get(key);
      if (!column && !isSurname) continue;
      column ??= { cells: new Set(), ofPeople: 0, surnames: new Set(), hasSureOne: false };
      this.#columns.set(key, column);
      if (isSurname) alone.push({ span, column });
      if (column.cells.size >= SAMPLE || column.cells.has(cellRef)) continue;
      column.cells.add(cellRef);
      if (isSurname || isPersonsName(text)) column.ofPeople += 1;
      if (isSurname) column.surnames.add(text);
      column.hasSureOne ||= ONLY_SURNAME.test(text);
    }
    const missed = alone.filter(
      ({ column: { cells, ofPeople, surnames, hasSureOne } }) =>
        hasSureOne &&
        surnames.size >= FEWEST_SURNAMES &&
        cells.size >= FEWEST_CELLS &&
        // One of them may be the heading.
        ofPeople >= SHARE * (cells.size - 1),
    );
    const inRows = [...surnamesInRows(spans), ...withLetters(spans)];
    if (missed.length + inRows.length === 0) return [];
    const found = new Set(findings.map(({ position }) => spanAround(spans, position)));
    return [...missed.map(({ span }) => span), ...inRows].flatMap((span) => {
      const { value: original, start, end } = span;
      if (found.has(span)) return [];
      return [tableMatch('name_cn', original, { start, end })];
    });
  }
}

/** Whoever is called 梁J is the only one, or stands among others: 李J, 王M. */
function withLetters(spans: readonly RecognitionSpan[]): readonly RecognitionSpan[] {
  const found = spans.filter(hasLetter);
  const columns = new Set(found.flatMap(({ cellRef, value }) => (BEAM.test(value) ? [] : columnOf(cellRef))));
  const isBeam = ({ field, value, cellRef }: RecognitionSpan) =>
    field !== '姓名' && BEAM.test(value) && !columns.has(columnOf(cellRef));
  if (!found.some(isBeam)) return found;
  const parts = new Set(spans.flatMap(({ value }) => (PART_OF_BUILDING.test(value) ? value.trim() : [])));
  return parts.size < 2 ? found : found.filter((span) => !isBeam(span));
}

/** 项目 | 王 | 李 | 高 above what each has paid; 东 | 南 | 西 | 北 and 金 | 木 | 水 have others among them, or none that is sure. */
function surnamesInRows(spans: readonly RecognitionSpan[]): RecognitionSpan[] {
  const alone = spans.filter(({ target, value }) => target === 'value' && ONE_CHARACTER.test(value));
  if (alone.length < FEWEST_SURNAMES) return [];
  return [...groupBy(alone, ({ cellRef }) => rowOf(cellRef)).values()]
    .filter((row) => {
      const texts = new Set(row.map(({ value }) => value.trim()));
      return (
        texts.size >= FEWEST_SURNAMES &&
        [...texts].every(isLoneSurname) &&
        [...texts].some((text) => ONLY_SURNAME.test(text))
      );
    })
    .flat();
}
