/*
 * Stores the pseudonym table of an export, either as a table of its own or as part of a project.
 * Both entry points ask for the password before anything else, note the copies and settle a table
 * name. The spreadsheet one first looks for a project that knows the table, and falls back on the
 * general one.
 */
import type { SaveMappingRequest } from '#bridge/contract/pseudonym.ts';
import { compactTimestamp } from '#main/base/compact-timestamp.ts';
import type { PseudonymTableScope, SavedPseudonymTable } from '#shared/pseudonym-table.ts';
import { textOf, trimmedTextOf } from '#shared/unknown-values.ts';
import { buildPseudonymTable, noteCopies } from './build-table.ts';
import type { PseudonymMappingStore } from './pseudonym-mapping-store.ts';
import type { FormPlace, PseudonymMappingTable } from './table.ts';

const NOT_IN_FILE_NAMES = /[<>:"/\\|?*\u0000-\u001f]/g;
const MAX_NAME_LENGTH = 80;

/** `formPlaces`: beside those that the texts of the request tell. `built`: from the same matches. */
export async function savePseudonymMapping(
  store: PseudonymMappingStore,
  request: SaveMappingRequest,
  formPlaces: readonly FormPlace[] = [],
  built?: PseudonymMappingTable,
): Promise<SavedPseudonymTable> {
  await store.requirePassword();
  const { matches, sourceFile, sourceFiles, outputNames, texts } = request;
  // Any value other than 'project' counts as single.
  const scope = request.scope === 'project' ? 'project' : 'single';
  const notes = await noteCopies(matches, sourceFile, texts);
  const table = {
    ...(built ?? buildPseudonymTable(matches, sourceFile)),
    copies: notes.copies,
    formPlaces: [...notes.formPlaces, ...formPlaces],
  };
  const tableName = tableNameOf(request, scope);
  // Without a source file, or when the store joins nothing, the table is saved below as a new one.
  const joined = scope === 'project' && sourceFile && (await store.joinProject(tableName, sourceFile, table));
  if (joined) return joined;
  return store.save({
    ...table,
    _meta: {
      ...table._meta,
      scope,
      tableName,
      ...(Array.isArray(sourceFiles) && { sourceFiles: sourceFiles.filter(textOf) }),
      ...(outputNames && { outputNames }),
    },
  });
}

/** For a spreadsheet, whose export names its table and not the scope of it. */
export async function saveSpreadsheetMapping(
  store: PseudonymMappingStore,
  request: SaveMappingRequest,
  formPlaces: readonly FormPlace[] = [],
  built = buildPseudonymTable(request.matches, request.sourceFile),
): Promise<SavedPseudonymTable> {
  await store.requirePassword();
  const { matches, sourceFile = '', texts } = request;
  const { copies } = await noteCopies(matches, sourceFile, texts);
  const table = { ...built, copies, formPlaces: [...formPlaces] };
  // 'single' matters just for a request without a name: the default then starts with the source
  // file and not with 项目1.
  const known = await store.findProjectWith(tableNameOf(request, 'single'), sourceFile, table);
  // Passing built on spares a second build from the matches.
  return known ?? savePseudonymMapping(store, request, formPlaces, built);
}

function tableNameOf({ tableName, sourceFile }: SaveMappingRequest, scope: PseudonymTableScope): string {
  const subject = scope === 'project' ? '项目1' : sourceFile || 'document';
  // Control characters become underscores before blanks are collapsed, so "a/b\nc" gives "a_b_c".
  // Trimming comes last because the cut at 80 can leave a blank at the end.
  return (trimmedTextOf(tableName) || `${subject}_假名表_${compactTimestamp()}`)
    .replace(NOT_IN_FILE_NAMES, '_')
    .replace(/\s+/g, ' ')
    .slice(0, MAX_NAME_LENGTH)
    .trimEnd();
}
