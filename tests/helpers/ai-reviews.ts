// AI jobs on their way: documents under review, exported as the page does it, released, and answered by an assistant.
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, extname } from 'node:path';
import { attachSelectedDocxPathsOnce } from '#main/aicollab/service/access/attach-files.ts';
import { authorizeOnce } from '#main/aicollab/service/access/authorise.ts';
import { prepareExportOnce } from '#main/aicollab/service/release/prepared-export.ts';
import { type ExportRelease, releaseExportOnce } from '#main/aicollab/service/release/release-export.ts';
import { allocateSlotOnce } from '#main/aicollab/service/results/result-slots.ts';
import { submitResultOnce } from '#main/aicollab/service/results/submit-result.ts';
import type { AiCollabStartArgs } from '#main/aicollab/service/start/start-arguments.ts';
import { startSecureReview } from '#main/aicollab/service/start/start-review.ts';
import { sha256 } from '#main/base/sha256.ts';
import type { AiAuthorizationFlags, AiCollabPreparedExport } from '#shared/aicollab/job-view.ts';
import { CALLER, createTestDesk, GRANTED } from './ai-jobs.ts';
import { makeDocx } from './documents/docx-fixtures.ts';

export const TABLE = '/假名表/本批.zir';
/** The names of a table; the documents hold only the first. */
export const TOKENS = ['【姓名001】', '【姓名002】'];
export const MASKED_TEXT = '甲方代表：【姓名001】';

/**
 * Makes a file that begins like its extension says: a real Word file for .docx, a signature before
 * the text for .pdf and .png, and the bare text for anything else. The signature is written as
 * latin1 because \x89 has to be a single byte, and UTF-8 would make two of it.
 */
export function fileOf(path: string, text: string): Uint8Array {
  const starts: Record<string, string> = { '.pdf': '%PDF-1.7\n', '.png': '\x89PNG\r\n\x1a\n' };
  const extension = extname(path);
  if (extension === '.docx') return makeDocx({ body: [text] });
  return Buffer.concat([Buffer.from(starts[extension] ?? '', 'latin1'), Buffer.from(text)]);
}

/**
 * files, tokens and flags are for createReview itself; the other fields are passed on as arguments
 * of the start.
 */
interface ReviewOptions extends Partial<AiCollabStartArgs> {
  files?: string[];
  tokens?: string[];
  flags?: Partial<AiAuthorizationFlags>;
}

/** A job whose documents are under review. */
export async function createReview({
  files = ['张三合同.docx'],
  tokens = TOKENS,
  flags,
  ...args
}: ReviewOptions = {}) {
  const made = await createTestDesk({ readApprovedTokens: async () => tokens });
  const { desk, receipts, write } = made;
  const sourcePaths = await Promise.all(files.map((name) => write(name, fileOf(name, '甲方代表：张三丰'))));
  // args comes last and can replace the purpose or the paths for the start. The attachment below
  // still uses the files written here.
  const { jobId } = await startSecureReview(desk, CALLER, {
    purpose: 'contract_review',
    sourcePaths,
    ...args,
  });
  // The order is that of a real job: started, then authorised, then given its documents.
  await authorizeOnce(desk, jobId, { ...GRANTED, ...flags }, true);
  await attachSelectedDocxPathsOnce(desk, jobId, sourcePaths);
  // Reads the store anew on each call, so a test sees the present state and not the one from the
  // start.
  const job = async (id = jobId) => (await desk.store.get(id))!;

  // The receipt carries the hash of exactly the bytes written, tied to the source of the job. A
  // file that is changed afterwards no longer fits its receipt.
  async function exportFile(id: string, path: string, text: string): Promise<void> {
    const bytes = fileOf(path, text);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, bytes);
    receipts.recordPrepared(path, { source: (await job(id)).sourceIdentity!, hash: sha256(bytes) });
  }

  /** Writes all copies that the job asks for, each with its receipt. */
  async function exportCopies(id = jobId, text = MASKED_TEXT) {
    const places = await prepareExportOnce(desk, id);
    // Places that the job does not name fall back to the main path, and the set then reduces them
    // to one, so no file is written twice.
    const { outputPath, originalOutputPath = outputPath, markdownOutputPath = outputPath } = places;
    for (const path of new Set([outputPath, originalOutputPath, markdownOutputPath])) {
      await exportFile(id, path, text);
    }
    return places;
  }

  async function release(
    id = jobId,
    text = MASKED_TEXT,
    changes: Partial<ExportRelease> = {},
    /** What happens between the export and the release. */
    meddle: (places: AiCollabPreparedExport) => unknown = () => undefined,
  ) {
    // The copies and their receipts exist before meddle runs, so it can change or remove a file
    // that was already recorded, and the release then meets that state.
    const places = await exportCopies(id, text);
    await meddle(places);
    const { outputPath: exportPath, safeName } = places;
    // changes is spread last, so a test can send a wrong path, name or table with an otherwise
    // correct release.
    return releaseExportOnce(desk, id, { exportPath, safeName, mappingPath: TABLE, ...changes });
  }

  /** What an assistant does with a document that it got. */
  async function answer(id = jobId, text = '【姓名001】应付款', params: object = {}) {
    // Without an artifact the id is simply undefined, so a slot can also be asked for before a
    // release. params can replace either id.
    const { artifact } = await job(id);
    const slot = await allocateSlotOnce(desk, CALLER, {
      jobId: id,
      artifactId: artifact?.artifactId,
      ...params,
    });
    // The slot decides the path and with it the extension, so the reply has the format that the
    // job expects.
    await writeFile(slot.slotPath, fileOf(slot.slotPath, text));
    return slot;
  }

  async function submit(id = jobId, text?: string) {
    // The slot is handed over as it came, since it already carries what the submission asks for.
    return submitResultOnce(desk, CALLER, await answer(id, text));
  }

  return { ...made, sourcePaths, jobId, job, exportFile, exportCopies, release, answer, submit };
}
