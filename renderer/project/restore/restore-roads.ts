// The members of the bridge that restore each kind of document, and the one form in which the panel reads them.
import type { TableRestoreAnswer } from '#bridge/contract/excel.ts';
import type { BatchRestoreOutcome, RestoreFailure } from '#bridge/contract/pseudonym.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import type { RestoreKind } from './restore-inputs.ts';

/**
 * `success` is the literal true, so checking it separates these from the failed rows of a batch
 * and makes outputPath and stats readable.
 */
export interface RestoredFile {
  success: true;
  outputPath: string;
  stats: {
    total_replacements: number;
    residual_tokens: string[];
    is_unchecked?: true;
    has_others_tokens?: true;
    restore_fallbacks: { token: string; documentCount?: number }[];
    content_removed?: string[];
  };
}

export interface RestoredBatch {
  outputDir: string;
  results: ((RestoredFile | { success: false; error?: string; error_type?: string }) & {
    /**
     * Ties each row to its source, failed rows included; a retry builds its new list of documents
     * from this.
     */
    inputPath: string;
  })[];
  stats: Pick<
    BatchRestoreOutcome['stats'],
    'total_files' | 'successful_files' | 'failed_files' | 'total_replacements'
  >;
}

/**
 * A refusal concerns the request as a whole and has neither `results` nor `canceled`. The flow
 * tells the answers apart by the presence of these keys.
 */
type Refusal = Omit<RestoreFailure, 'outputPath'> & { inputPath?: string };
type OneAnswer = RestoredFile | Refusal | { success: false; canceled: true };
type BatchAnswer = (RestoredBatch & ({ success: true } | { success: false; partial: boolean })) | Refusal;
export type RoadAnswer = OneAnswer | BatchAnswer;

interface Access {
  mappingPath: string;
  authToken: string;
}

/**
 * Both members of a road take the same table and token, so the flow can pick a road by kind and
 * need not know which channel is behind it.
 */
interface RestoreRoad {
  /** Without an output path the user is asked. */
  one(
    request: Access & {
      inputPath: string;
      outputPath?: string;
      preserveExistingOutput: boolean;
      isReport?: boolean;
      documentName?: string;
    },
  ): Promise<OneAnswer>;
  batch(
    request: Access & { inputPaths: string[]; outputDir: string; isReport?: boolean },
  ): Promise<BatchAnswer>;
}

/** The channel for tables answers one file as a batch of one. */
function onlyTableOf(answer: TableRestoreAnswer): OneAnswer {
  // Without results the whole request was refused, and the answer already has the right form.
  if (!('results' in answer)) return answer;
  const [result] = answer.results;
  if (result.success) return result;
  const { canceled, error = '', error_type, inputPath } = result;
  // `canceled` is left out of a plain failure altogether, because judge asks whether the key
  // exists, not whether it is true. inputPath is passed on so that restoreErrorText can choose the
  // wording for an XLSX.
  return canceled ? { success: false, canceled } : { success: false, error, error_type, inputPath };
}

/**
 * The folder comes from the request, since RestoredBatch needs it for opening the output later.
 * `partial` is kept only on failure, where judge uses it to choose between 'partial' and 'error'.
 */
function tableBatchOf(answer: TableRestoreAnswer, outputDir: string): BatchAnswer {
  if (!('results' in answer)) return answer;
  const { success, partial, results, stats } = answer;
  return success ? { success, outputDir, results, stats } : { success, partial, outputDir, results, stats };
}

export const RESTORE_ROADS: Record<RestoreKind, RestoreRoad> = {
  office: {
    one: (request) => pelno().pseudonym.restoreDocx(request),
    batch: (request) => pelno().pseudonym.restoreDocxBatch(request),
  },
  markdown: {
    one: (request) => pelno().pseudonym.restoreMarkdown(request),
    batch: (request) => pelno().pseudonym.restoreMarkdownBatch(request),
  },
  spreadsheet: {
    // Tables need their answers reshaped, while the other two roads hand theirs through as they
    // are.
    one: async (request) => onlyTableOf(await pelno().pseudonym.restoreExcel(request)),
    batch: async (request) =>
      tableBatchOf(await pelno().pseudonym.restoreExcelBatch(request), request.outputDir),
  },
};
