// What the page asks of an opened table, and what it hears while a long operation runs.
import type { CellRange } from './recognition-progress.ts';
import type { CellAddress, TableBook } from './workbook.ts';

/** Without a field, the whole workbook. */
export interface TableScope {
  sheetId?: string;
  ranges?: CellRange[];
}

export interface TableReadQuery extends TableScope {
  col?: number;
  refs?: CellAddress[];
  /** Cells that contain one of them. */
  texts?: string[];
  /** 1 to 4000 cells. */
  pageSize?: number;
  /** The `nextCursor` of the page before, as it came. */
  cursor?: unknown;
}

export interface TableBookPage extends TableBook {
  /** There while more cells remain. */
  nextCursor?: unknown;
}

export interface TableOperationProgress {
  /** For the user: "正在生成文件". */
  stage: string;
  processed?: number;
  total?: number;
}
