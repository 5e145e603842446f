// A formula that reads a masked cell would compute something else after the export, or show what was masked.
import { sha256 } from '#main/base/sha256.ts';
import { excelPosition, rangeArea, tableCellKey } from '#shared/tables/cell-address.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import { selectedExcelEntities, type TableEntity } from '#shared/tables/table-entities.ts';
import { inTenThousands } from '#shared/tables/table-limits.ts';
import { type FormulaPlan, type SheetCell, type TableSheet, TEXT_SHEET } from '#shared/tables/workbook.ts';
import { TABLE_STREAM_LIMITS, tableLimit } from '../table-limits.ts';
import { isStreamed, type TableSource, withoutTextSheet } from '../table-source.ts';
import { createFormulaReferenceResolver, rangeOrNothing } from './formula-references.ts';
import { liveFormulaTest } from './live-formulas.ts';
import { SparseCellIndex } from './sparse-cell-index.ts';

/** A pass over cells on disk is dear. */
const OTHER_FORMATS = '可改用仅值 XLSX 或 Markdown；需要保留公式时，请先在 Excel/WPS 整理副本。';
const ARRAY_TEXT = '数组公式与本次脱敏范围关联。请改用仅值 XLSX 或 Markdown，或先在 Excel/WPS 整理副本。';
/** After the cell's name; and without it, for a workbook that may have a million such cells. */
const BLOCKERS = {
  simulation: [
    `的模拟运算表无法转为当前值。${OTHER_FORMATS}`,
    `存在无法转为当前值的模拟运算表。${OTHER_FORMATS}`,
  ],
  array: [`的${ARRAY_TEXT}`, ARRAY_TEXT],
  unsaved: [
    '缺少可用的已保存计算结果，请先在 Excel/WPS 计算并保存。',
    '受影响公式缺少可用的已保存结果，请先在 Excel/WPS 中计算并保存',
  ],
};

interface SheetMarks {
  sheet: TableSheet;
  order: number;
  /** Cells whose value changes. */
  dirty: SparseCellIndex<true>;
  /** Marked cells that no formula was yet seen to read. */
  unread: SparseCellIndex<TableEntity>;
}

interface Formula {
  marks: SheetMarks;
  cell: SheetCell;
  reads: { marks: SheetMarks; range: CellRange }[];
  /** Nobody can say what it reads. */
  isUnknown: boolean;
}

/** The check before an export and its writer ask for the same plan. */
const lastPlans = new WeakMap<TableSource, { digest: string; plan: FormulaPlan }>();

/** An error is a result like any other, and gives nothing away. */
export function lacksSavedResult(cell: SheetCell): boolean {
  return cell.formula !== undefined && !cell.hasCachedResult;
}

/** Only of the array's first cell, which holds its formula. */
function arrayFormulaRange({ formulaKind, formulaRange, row, col }: SheetCell): CellRange | undefined {
  const range = formulaKind === 'array' && formulaRange ? rangeOrNothing(formulaRange) : undefined;
  return range?.r1 === row && range.c1 === col ? range : undefined;
}

export async function formulaPlan(
  opened: TableSource,
  entities: readonly TableEntity[],
  signal?: AbortSignal,
): Promise<FormulaPlan> {
  const source = withoutTextSheet(opened);
  // No formula reads a comment.
  const live = selectedExcelEntities(entities).filter(({ sheetId }) => sheetId !== TEXT_SHEET.id);
  if (live.length === 0 || !source.book.hasFormulas) return { affected: [], sources: [], blockers: [] };
  const places = live.map(({ sheetId, cellRef, target, range }) =>
    JSON.stringify([sheetId, cellRef, target, range]),
  );
  const digest = sha256(places.sort().join('\n'));
  const last = lastPlans.get(source);
  if (last?.digest === digest) return last.plan;
  const plan = await workOutPlan(source, live, signal);
  lastPlans.set(source, { digest, plan });
  return plan;
}

async function workOutPlan(
  source: TableSource,
  live: TableEntity[],
  signal?: AbortSignal,
): Promise<FormulaPlan> {
  const streamed = isStreamed(source);
  const marksById = markedSheets(source.book.sheets, live);
  const affected = new Map<string, Pick<Formula, 'marks' | 'cell'>>();
  const read = new Set<TableEntity>();
  const blockers = new Set<string>();
  let missingResult: string | undefined;
  const block = (kind: keyof typeof BLOCKERS, { marks, cell }: Formula) => {
    const text = streamed ? BLOCKERS[kind][1] : `${marks.sheet.name}!${cell.ref}${BLOCKERS[kind][0]}`;
    blockers.add(text);
    if (kind === 'unsaved') missingResult ??= text;
  };

  const examine = (formula: Formula): void => {
    const { marks, cell, reads } = formula;
    const key = tableCellKey(marks.sheet.id, cell.ref);
    if (affected.has(key)) return;
    for (const { marks, range } of reads) {
      marks.unread.visit(range, true, (entities) => {
        for (const entity of entities) read.add(entity);
        return false;
      });
    }
    const own = { marks, range: { r1: cell.row, r2: cell.row, c1: cell.col, c2: cell.col } };
    const isTouched = [own, ...reads].some(({ marks, range }) => marks.dirty.visit(range, false, () => true));
    // As its saved result, a formula that may read anything tells no more than what is masked there too.
    if (!isTouched && !formula.isUnknown) return;
    affected.set(key, { marks, cell });
    marks.dirty.add(cell.row, cell.col, true);
    const array = arrayFormulaRange(cell);
    if (cell.formulaKind === 'dataTable') block('simulation', formula);
    // The other cells of an array have no formula of their own that would show where their values come from.
    if (cell.formulaKind === 'array' && (!array || rangeArea(array) > 1)) block('array', formula);
    if (lacksSavedResult(cell)) block('unsaved', formula);
  };
  const answer = (formulas: Pick<Formula, 'marks' | 'cell'>[]): FormulaPlan => {
    const sources = live
      .filter((entity) => read.has(entity))
      .map(({ sheetId, cellRef }) => [tableCellKey(sheetId, cellRef), { sheetId, cellRef }] as const);
    return {
      affected: formulas
        .sort((a, b) => a.marks.order - b.marks.order || a.cell.row - b.cell.row || a.cell.col - b.cell.col)
        .map(({ marks, cell }) => ({ sheetId: marks.sheet.id, cellRef: cell.ref, result: cell.display })),
      sources: [...new Map(sources).values()],
      blockers: [...blockers],
      ...(missingResult && { missingResult }),
    };
  };

  const kept: Formula[] = [];
  for (let pass = 0, before = -1; affected.size > Math.max(before, 0) || pass === 0; pass++) {
    before = affected.size;
    if (!streamed && pass > 0) {
      // To and fro, so that a chain that runs upwards takes one pass too.
      kept.reverse().forEach(examine);
      continue;
    }
    if (pass === TABLE_STREAM_LIMITS.formulaPasses) {
      blockers.add(`公式依赖层级超过 ${pass} 层，请使用仅值 XLSX 导出或整理副本后重试`);
      break;
    }
    for await (const formulas of formulaBlocks(source, marksById, signal)) {
      formulas.forEach(examine);
      if (!streamed) kept.push(...formulas);
      else if (affected.size > TABLE_STREAM_LIMITS.matches) {
        blockers.add(`受影响公式超过 ${inTenThousands(TABLE_STREAM_LIMITS.matches)}处，请使用仅值 XLSX 导出`);
        return answer([]);
      }
    }
  }
  return answer([...affected.values()]);
}

function markedSheets(sheets: readonly TableSheet[], live: readonly TableEntity[]): Map<string, SheetMarks> {
  const marksById = new Map<string, SheetMarks>(
    sheets.map((sheet, order) => [
      sheet.id,
      { sheet, order, dirty: new SparseCellIndex(), unread: new SparseCellIndex() },
    ]),
  );
  demandFewCovers(live);
  for (const entity of live) {
    const { row, col } = excelPosition(entity.cellRef);
    const { r1, c1, r2, c2 } = (entity.target === 'image' && entity.range) || {
      r1: row,
      r2: row,
      c1: col,
      c2: col,
    };
    const marks = marksById.get(entity.sheetId);
    for (let r = r1; marks && r <= r2; r++) {
      for (let c = c1; c <= c2; c++) {
        marks.dirty.add(r, c, true);
        marks.unread.add(r, c, entity);
      }
    }
  }
  return marksById;
}

export function demandFewCovers(live: readonly TableEntity[]): void {
  const covered = live.reduce(
    (sum, { target, range }) => sum + (target === 'image' && range ? Math.abs(rangeArea(range)) : 0),
    0,
  );
  const { coveredCells } = TABLE_STREAM_LIMITS;
  if (covered > coveredCells) tableLimit(`图片覆盖总量超过 ${inTenThousands(coveredCells)}格，请拆分文件`);
}

async function* formulaBlocks(
  source: TableSource,
  marksById: ReadonlyMap<string, SheetMarks>,
  signal?: AbortSignal,
): AsyncGenerator<Formula[]> {
  const resolve = createFormulaReferenceResolver(
    source.formulaNames,
    source.book.sheets.map(({ name }) => name),
  );
  const isLive = liveFormulaTest(source.formulaNames);
  const marksByName = new Map(
    [...marksById.values()].map((marks) => [marks.sheet.name.toLowerCase(), marks]),
  );
  for (const [sheetId, marks] of marksById) {
    for await (const { cells } of source.iterate(sheetId, signal)) {
      yield cells
        .filter(({ formula }) => formula !== undefined)
        .map((cell) => {
          const { refs, unsupported } = resolve(cell.formula ?? '', marks.sheet.name);
          const reads = refs.flatMap(({ sheet, range }) => {
            const named = marksByName.get(sheet.toLowerCase());
            return named ? [{ marks: named, range }] : [];
          });
          const array = arrayFormulaRange(cell);
          if (array) reads.push({ marks, range: array });
          const isUnclear =
            unsupported || cell.formulaKind === 'dataTable' || (cell.formulaKind === 'array' && !array);
          // No export keeps such a formula, whatever it reads.
          const isUnknown = isUnclear && !isLive(cell.formula ?? '');
          return { marks, cell, reads, isUnknown };
        });
    }
  }
}
