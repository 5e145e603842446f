// The back end says where the files for the assistant are written. Their extensions say what they are.

import { type BatchItem, findingsDraftOf, isSpreadsheet } from '#renderer/workbench/documents/batch-item.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import type { AiCollabJobView, AiCollabPreparedExport } from '#shared/aicollab/job-view.ts';
import type { Version } from '../settings/versions.ts';
import { splitOutputPath } from '../write/output-names.ts';
import type { OutputPlace } from '../write/output-target.ts';

/** A document with the job that asked for it. */
export interface HandedDocument {
  item: BatchItem;
  job: AiCollabJobView;
  places: AiCollabPreparedExport;
}

const extensionOf = (path: string) => splitOutputPath(path).extension.slice(1).toLowerCase();

/** One file may be asked for under two names. The document's own format comes first: without it there is no copy. */
function wantedPathsOf({ originalOutputPath, outputPath, markdownOutputPath }: AiCollabPreparedExport) {
  const paths = [originalOutputPath, outputPath, markdownOutputPath].filter((path) => path !== undefined);
  return [...new Set(paths)];
}

const isCopy = (item: BatchItem, path: string) => extensionOf(path) === 'md' && !!kindOf(item).asMarkdown;

/** A spreadsheet is one version, whatever its formats. */
export function versionsFor({ item, places }: HandedDocument): Version[] {
  const draft = findingsDraftOf(item);
  if (!draft) return [{ draft }];
  return wantedPathsOf(places).map((path) => (isCopy(item, path) ? { draft, copy: 'markdown' } : { draft }));
}

/** `extension`, without its dot, is that of a copy or a table; a document's own format has none. */
export function placeFor({ item, places }: HandedDocument, extension?: string): OutputPlace {
  const { visualFallbackOutputPath } = places;
  const paths = [...wantedPathsOf(places), ...(visualFallbackOutputPath ? [visualFallbackOutputPath] : [])];
  const outputPath = paths.find((path) =>
    extension ? extensionOf(path) === extension : !isCopy(item, path),
  );
  // The old formats of Word cannot be checked, so the assistant gets none.
  const isOldWord = item.fileKind === 'docx' && item.file.type !== '.docx' && !extension;
  return {
    outputPath,
    ...(isSpreadsheet(item) ? { recordReceipt: true } : { _nonInteractiveSave: true }),
    ...(isOldWord && { _exportAsDocx: true }),
  };
}
