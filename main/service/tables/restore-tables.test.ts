import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { TableExportResult } from '#bridge/contract/excel.ts';
import { savePseudonymMapping } from '#main/storage/pseudonym-tables/save-mapping.ts';
import { openTablePackage } from '#main/tables/table-package.ts';
import type { AppPage } from '#platform/types.ts';
import { buildReviewedPseudonymPlan } from '#shared/entities/reviewed-plan.ts';
import { tablePseudonymMatches } from '#shared/tables/pseudonym-matches.ts';
import { createTestTables } from '#tests/helpers/documents/pseudonym-tables.ts';
import { markOn, workbookOf } from '#tests/helpers/documents/xlsx-fixtures.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { AuthSessions } from '../auth/auth-sessions.ts';
import { exportTable } from './export-table.ts';
import { restoreTables } from './restore-tables.ts';
import type { TableTask } from './table-operations.ts';
import { TableSessions } from './table-sessions.ts';

const page = { id: 1, send: () => undefined, onGone: () => () => undefined } as unknown as AppPage;
const NAME = '付款.xlsx';
/** The last two have the format of a date. */
const CELLS: [type: string, text: string, token: string][] = [
  ['n', '5000', '【金额001】'],
  ['inlineStr', '5000', '【金额001】'],
  ['n', '13812345678', '【电话001】'],
  ['inlineStr', '0012', '【账号001】'],
  ['n', '45964', '【其他001】'],
  ['inlineStr', '2025-11-03', '【其他001】'],
];

test.each(['single', 'project'] as const)(
  'numbers come back as numbers, and texts as texts, with the table of a %s',
  async (scope) => {
    const folder = await temporaryFolder();
    const cells = CELLS.map(([type, text], at) => {
      const start = `<c r="${'ABCDEF'[at]}1" s="${at > 3 ? 1 : 0}" t="${type}">`;
      return `${start}${type === 'n' ? `<v>${text}</v>` : `<is><t>${text}</t></is>`}</c>`;
    });
    const source = workbookOf({ rows: `<row r="1">${cells.join('')}</row>` });
    const filePath = join(folder, NAME);
    await writeFile(filePath, source);
    const { book } = await openTablePackage(NAME, source);
    const entities = book.sheets[0].cells.map(({ ref, text, display }, at) => ({
      ...markOn(book, ref, text, CELLS[at][2]),
      text: display,
    }));
    const matches = tablePseudonymMatches(entities);

    const { tables } = await createTestTables();
    const tableName = '付款假名表';
    if (scope === 'project') {
      const inProject = matches.map((match) => ({
        ...match,
        meta: { ...match.meta, sourceFile: `${NAME}:${match.meta.sourceFile}` },
      }));
      await savePseudonymMapping(tables, { matches: inProject, sourceFiles: [NAME], tableName, scope });
    }
    const state = serviceStateWith();
    const sessions = new TableSessions(state);
    const { signal } = new AbortController();
    const task: TableTask = { signal, onProgress: () => undefined, committed: false };
    const { id: sessionId } = await sessions.openFile(page, { filePath }, { task });
    const reviewedPseudonymPlan = buildReviewedPseudonymPlan(matches, false);
    const exported = await exportTable(
      page,
      { sessionId, entities, reviewedPseudonymPlan, outputDir: folder, tableName },
      task,
      { ...state, sessions, tables },
    );
    expect(await tables.list()).toHaveLength(1);

    const { outputPath: inputPath, mappingPath = '' } = exported as TableExportResult;
    const auth = new AuthSessions();
    const outputPath = join(folder, '还原.xlsx');
    const authToken = auth.issueAuthSessionToken(page.id);
    await restoreTables(page, { inputPath, mappingPath, outputPath, authToken }, task, {
      sessions,
      passwords: { tables, sessions: auth },
    });
    const restored = await openTablePackage(NAME, await readFile(outputPath));
    expect(restored.book.sheets[0].cells.map(({ type, text }) => [type, text])).toEqual(
      CELLS.map(([type, text]) => [type, text]),
    );
  },
);
