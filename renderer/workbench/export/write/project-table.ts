// In unified mode one table leads the pseudonyms of all documents back to their originals. It is saved before the first
// file is written: a document that left without its table could never be restored.

import { pelno } from '#renderer/shell/back-end.ts';
import { exportModeFlags } from '#renderer/workbench/documents/export-modes.ts';
import type { MaskedMatch } from '#shared/entities/pii-match.ts';
import { isFuzzedAmount, leavesAsPseudonym } from '#shared/entities/pseudonym-marks.ts';
import { groupBy } from '#shared/group-by.ts';
import { tablePseudonymMatches } from '#shared/tables/pseudonym-matches.ts';
import { createOutputFileNamer } from './output-names.ts';
import type { PartyFreeNames } from './party-free-names.ts';
import type { ConfirmedDocument, ProjectTable } from './write-documents.ts';

/** Null when no pseudonym leaves. */
export async function saveProjectTable(
  confirmed: readonly ConfirmedDocument[],
  tableName: string,
  names?: PartyFreeNames,
): Promise<ProjectTable | null> {
  const pseudonymous = confirmed.filter(({ plan }) => exportModeFlags(plan.mode).pseudonym);
  const versions = [...groupBy(pseudonymous, ({ item }) => item)];
  const sameName = groupBy(versions, ([{ file }]) => file.name);
  const distinctNameOf = createOutputFileNamer('tree');
  const documents = versions.map(([item, own]) => {
    const { name, relativePath } = item.file;
    const isUnique = sameName.get(name)?.length === 1;
    const sourceFile = distinctNameOf(isUnique ? name : (relativePath ?? name), '');
    const outputName = names?.pathOf(relativePath ?? name);
    const text = item.documentText;
    return { item, sourceFile, outputName, text, matches: matchesOf(own, sourceFile) };
  });
  const matches = documents.flatMap((document) => document.matches);
  if (!matches.some(leavesAsPseudonym)) return null;

  const renamed = documents.flatMap(({ item, sourceFile, outputName }) =>
    outputName && outputName !== (item.file.relativePath ?? item.file.name) ? [[sourceFile, outputName]] : [],
  );
  const texts = documents.flatMap(({ sourceFile, text }) => (text ? [[sourceFile, text]] : []));
  const answer = await pelno().pseudonym.saveMapping({
    matches,
    texts: Object.fromEntries(texts),
    ...(renamed.length > 0 && { outputNames: Object.fromEntries(renamed) }),
    sourceFiles: [...new Set(documents.map(({ sourceFile }) => sourceFile))],
    tableName: tableName.trim(),
    scope: 'project',
  });
  if (!answer.success) throw new Error(answer.error || '项目假名表保存失败，尚未导出文档');
  // The writing of a Word file knows better how its originals were typed, and has the table corrected.
  const settled = documents.filter(({ item }) => item.fileKind !== 'docx');
  return {
    tableName: answer.tableName,
    filePath: answer.filePath,
    sourceNames: new Map(documents.map(({ item, sourceFile }) => [item, sourceFile])),
    savedTokens: new Map(
      settled.map(({ item, matches }) => [
        item,
        matches.filter(leavesAsPseudonym).map(({ masked }) => masked),
      ]),
    ),
  };
}

/** After an export of which nothing has left: the back end knows. Whoever restores would look for its copies. */
export function withdrawUnusedTable(table: ProjectTable | null): void {
  if (table)
    pelno()
      .pseudonym.withdrawMapping({ filePath: table.filePath })
      .catch(() => {});
}

/** Of the versions of a document, those of the one that can come back: painted pages never do, their text does. */
function matchesOf(versions: readonly ConfirmedDocument[], sourceFile: string): MaskedMatch[] {
  const { plan } = versions.find((version) => !version.plan.paintsMasks) ?? versions[0];
  if ('tableRequest' in plan) {
    return tablePseudonymMatches(plan.tableRequest.entities).map((match) => ({
      ...match,
      meta: { ...match.meta, sourceFile: `${sourceFile}:${match.meta.sourceFile}` },
    }));
  }
  // The vague amounts are only counted, and kept apart from the tokens.
  return plan.matches
    .filter((match) => leavesAsPseudonym(match) || isFuzzedAmount(match))
    .map((match) => ({ ...match, meta: { ...match.meta, sourceFile } }));
}
