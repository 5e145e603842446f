// The gate between the user's masked documents and the assistant. What passes is an export that this run of the
// application wrote from the job's own source, as it wrote it, with pseudonyms that a protected table leads back.

import { extname, resolve } from 'node:path';
import { AI_COLLAB_SOURCE_MAX_BYTES, type AiCollabJob } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { hasReversibleEntities } from '#main/aicollab/jobs/job-views.ts';
import { nameWithResultExtension } from '#main/aicollab/jobs/result-names.ts';
import { countTokensIn, presentTokens } from '#main/aicollab/jobs/token-counts.ts';
import { sha256 } from '#main/base/sha256.ts';
import { openZip } from '#main/base/zip/memory-zip.ts';
import { PICTURE_PART } from '#main/tables/xlsx/package-parts.ts';
import type {
  AiCollabJobView,
  AiCollabPreparedExport,
  AiSanitizedExports,
} from '#shared/aicollab/job-view.ts';
import { masksMore } from '#shared/aicollab/review-print.ts';
import { factsOf, type JobDesk } from '../job-desk.ts';
import { readRegularFile } from '../named-paths.ts';
import { preparedExport, releasableJob } from './prepared-export.ts';
import { protectedTablePath, tokensOfTable } from './table-tokens.ts';
import { artifactFormatOf, releaseBuffer } from './write-artifact.ts';

/**
 * What the caller claims about a finished export. Nothing here is taken at its word: the path is
 * compared with the prepared one, the name is checked, and the bytes are read from disk.
 */
export interface ExportRelease {
  exportPath: string;
  /** Of the protected pseudonym table, when the document holds pseudonyms. */
  mappingPath?: string;
  /**
   * An extension may be left out and is then added. The visual fallback ignores this field.
   */
  safeName: string;
  /** The file is the masked PDF or picture, because no text could be made of it. */
  visualFallback?: boolean;
  /** Of what the review masks in it. */
  reviewPrint?: string;
}

/**
 * Matches the last extension only, so "a.b.docx" is cut to "a.b".
 */
const ANY_EXTENSION = /\.[^.]+$/;
const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
const JPEG_START = Buffer.from([0xff, 0xd8, 0xff]);
const PDF_START = Buffer.from('%PDF-');

/**
 * The checks go from the request to the files: state, path, name, table, receipt, pictures,
 * pseudonyms, and last the user's copies. The artifact is made only by the final call to
 * releaseBuffer, so a refusal before it hands nothing over.
 */
export async function releaseExportOnce(
  desk: JobDesk,
  jobId: string,
  release: ExportRelease,
): Promise<AiCollabJobView> {
  const job = await releasableJob(desk, jobId);
  const { reviewPrint } = release;
  // Its answer came while the copies were written. The next round goes on from there, unless there is a correction.
  if (
    job.state === 'round_completed' &&
    reviewPrint !== undefined &&
    !masksMore(reviewPrint, job.reviewPrint)
  ) {
    throw new AiCollabError('INVALID_STATE', 'AI 已返回本文件的成果，未重新交付');
  }
  // The places are worked out again from the job, so that the request cannot choose where a file
  // is read from.
  const places = await preparedExport(desk, job);
  if (release.visualFallback) {
    desk.record({
      stage: 'export',
      outcome: 'fallback',
      code: 'MARKDOWN_UNAVAILABLE',
      ...factsOf(job),
      details: { visualFallback: true },
    });
    return releaseVisualFallback(desk, job, places, release);
  }

  const { outputPath } = places;
  // Both sides are resolved, so that two spellings of the same path are equal and any other file
  // is refused before it is opened.
  if (resolve(release.exportPath) !== resolve(outputPath)) {
    throw new AiCollabError('UNCONTROLLED_EXPORT_PATH', 'AI 协作中间稿必须写入Tavrin受控交换区');
  }
  const name = checkedName(release.safeName, outputPath);
  // Undefined means that no pseudonyms are expected. A table that is named all the same is then
  // ignored and not bound to the artifact.
  const mappingPath = expectsTokens(job)
    ? protectedTablePath(release.mappingPath, '仅接受受保护的 .zir 假名表')
    : undefined;
  // The file is read once, and these same bytes are checked and handed over. A change on disk in
  // between therefore cannot slip past the receipt.
  const { bytes } = await readExport(outputPath, '脱敏导出稿');
  // Word sources, and jobs without a recorded format, pass without statistics. For a PDF or a
  // spreadsheet, their absence means that nobody has reported what was found, so the export is
  // refused.
  const isMeasured = job.statistics || !job.sourceFormat || job.sourceFormat === '.docx';
  if (!isMeasured || !hasReceipt(desk, job, outputPath, bytes)) {
    throw new AiCollabError('UNVERIFIED_EXPORT', '本轮缺少软件成功脱敏的导出凭据，不能交付 AI');
  }
  if (job.redactionOptions?.executionMode === 'automatic') assertNoUnseenPictures(outputPath, bytes);
  const tokens = mappingPath ? await restorableTokens(desk, mappingPath) : [];
  // The prepared name is made without a look at the source; a document called "文档" has to pass with it.
  if (name !== places.safeName) assertRevealsNothing(name, job);
  // Only the pseudonyms that occur are kept. With a table of 5,000 entries and one of them in the
  // text, a single count is stored.
  const present = presentTokens(await countTokensIn(artifactFormatOf(outputPath), bytes, tokens));
  // With a table bound, a text without any of its pseudonyms suggests that the masking did not
  // take effect or that the table belongs elsewhere.
  if (mappingPath && Object.keys(present).length === 0) {
    throw new AiCollabError('NO_PSEUDONYM_TOKENS', '导出稿没有出现可还原的假名，请返回审查页确认假名化设置');
  }
  // Even if the assistant's copy is in order, a copy for the user that is missing or altered stops
  // the release.
  const copyHashes = await savedCopies(desk, job, places);

  const binding = { mappingPath, sanitizedExports: copiesOf(places), copyHashes, reviewPrint };
  return releaseBuffer(desk, job, name, bytes, present, {}, binding);
}

/** Nothing reads the pictures of a spreadsheet, and in an automatic run nobody looks at them. */
function assertNoUnseenPictures(outputPath: string, bytes: Buffer): void {
  // Returns before openZip, which could not read a Markdown or CSV export.
  if (extname(outputPath).toLowerCase() !== '.xlsx') return;
  if (![...openZip(bytes).entries.keys()].some((name) => PICTURE_PART.test(name))) return;
  throw new AiCollabError(
    'RECOGNITION_INCOMPLETE',
    '表格中的图片未经检查，不能自动交付 AI；请改为先人工复核，或只要求 Markdown',
  );
}

function checkedName(safeName: string, outputPath: string): string {
  // Replaces what a file name must not hold and adds a missing extension, so the comparison below
  // works on the final name.
  const name = nameWithResultExtension(safeName, '安全交换件支持 DOCX、Markdown、XLSX 和 CSV');
  // Under another one the assistant couldn't open the file.
  if (extname(name).toLowerCase() !== extname(outputPath).toLowerCase()) {
    throw new AiCollabError('UNSUPPORTED_FORMAT', '安全文档名的格式必须与脱敏导出稿一致');
  }
  return name;
}

function expectsTokens({ redactionOptions, statistics }: AiCollabJob): boolean {
  // A job without options counts as pseudonymised, so a missing setting leads to the stricter path
  // that asks for a table.
  return (redactionOptions?.maskingMode ?? 'pseudonym') === 'pseudonym' && hasReversibleEntities(statistics);
}

function readExport(path: string, label: string) {
  const extension = extname(path).toLowerCase();
  return readRegularFile(path, { extension, maxBytes: AI_COLLAB_SOURCE_MAX_BYTES, label });
}

/** Whether these bytes are what the application itself exported there from the job's own source. */
export function hasReceipt(desk: JobDesk, job: AiCollabJob, path: string, bytes: Uint8Array): boolean {
  return desk.dependencies.verifyExportReceipt(path, job.sourceIdentity ?? '', bytes);
}

async function restorableTokens(desk: JobDesk, mappingPath: string): Promise<string[]> {
  const tokens = await tokensOfTable(desk, mappingPath, {
    unreadable: '本次受保护假名表无法读取 Token 索引',
    tooMany: '本次假名索引超过 5,000 个，请分批处理，或使用普通导出与本机假名回填。',
  });
  // An empty table is refused here, because tokensOfTable itself lets it through.
  if (tokens.length > 0) return tokens;
  throw new AiCollabError('INVALID_MAPPING', '本次假名表没有可校验的假名 Token');
}

function assertRevealsNothing(name: string, { originalName = '', entities = [] }: AiCollabJob): void {
  // The title of the source without its extension, and each original text that was found. With
  // 张三合同.docx as the source, the name 关于张三合同的稿.docx is refused.
  const secrets = [originalName.replace(ANY_EXTENSION, ''), ...entities.map(({ original }) => original)];
  // Both sides are put in lower case, so that "ACME" is also found in "acme-draft.docx". Secrets
  // of a single character are skipped below, as they would turn up in harmless names.
  const shown = name.toLocaleLowerCase();
  const isRevealing = secrets
    .map((secret) => secret.trim().toLocaleLowerCase())
    .some((secret) => secret.length >= 2 && shown.includes(secret));
  if (!isRevealing) return;
  throw new AiCollabError('UNSAFE_NAME', '文档名包含原文件名或敏感信息，请改用不含姓名、机构等信息的名称');
}

/** Their hashes, by path. */
async function savedCopies(
  desk: JobDesk,
  job: AiCollabJob,
  { markdownOutputPath, originalOutputPath }: AiCollabPreparedExport,
): Promise<Record<string, string>> {
  const hashes: Record<string, string> = {};
  const copies = [
    {
      path: markdownOutputPath,
      missing: '本次要求的脱敏 Markdown 尚未成功保存，请完成导出后再交付',
      unverified: '脱敏 Markdown 缺少本轮成功导出的凭据，不能交付 AI',
    },
    {
      path: originalOutputPath,
      missing: '要求的原格式脱敏文件尚未成功保存',
      unverified: '原格式脱敏文件缺少本轮成功导出的凭据，不能交付 AI',
    },
  ];
  for (const { path, missing, unverified } of copies) {
    // A copy that was not asked for has no path and needs no check.
    if (!path) continue;
    // The user's copies have no size limit, unlike the file for the assistant. The label can stay
    // empty because any error is replaced by the message for this copy.
    const file = await readRegularFile(path, {
      extension: extname(path).toLowerCase(),
      maxBytes: Number.POSITIVE_INFINITY,
      label: '',
    }).catch((cause) => {
      throw new AiCollabError('SANITIZED_EXPORT_INCOMPLETE', missing, { cause });
    });
    if (!hasReceipt(desk, job, path, file.bytes)) throw new AiCollabError('UNVERIFIED_EXPORT', unverified);
    // The hash records the state at release, so that a later comparison can tell an untouched copy
    // from an edited one.
    hashes[path] = sha256(file.bytes);
  }
  return hashes;
}

function copiesOf(places: AiCollabPreparedExport): AiSanitizedExports {
  const { originalOutputPath, markdownOutputPath, outputPath } = places;
  // Spreading an undefined value adds nothing, so a place that was not prepared leaves no key
  // behind.
  return {
    ...(originalOutputPath && { originalOutputPath }),
    ...(originalOutputPath && outputPath.endsWith('.docx') && { docxOutputPath: originalOutputPath }),
    ...(markdownOutputPath && { markdownOutputPath }),
  };
}

/**
 * The counterpart of the text path for a masked PDF or picture. It asks for statistics whatever
 * the source format is, and it chooses the display name itself.
 */
async function releaseVisualFallback(
  desk: JobDesk,
  job: AiCollabJob,
  { visualFallbackOutputPath, originalOutputPath }: AiCollabPreparedExport,
  release: ExportRelease,
): Promise<AiCollabJobView> {
  if (!visualFallbackOutputPath || resolve(release.exportPath) !== resolve(visualFallbackOutputPath)) {
    throw new AiCollabError('UNCONTROLLED_EXPORT_PATH', '备用稿必须是本轮受控的假名 PDF 或图片');
  }
  const { bytes } = await readExport(visualFallbackOutputPath, '假名视觉稿');
  if (!job.statistics || !hasReceipt(desk, job, visualFallbackOutputPath, bytes)) {
    throw new AiCollabError('UNVERIFIED_EXPORT', '备用稿缺少本轮成功脱敏凭据，不能交付 AI');
  }
  // The extension of the path is not relied on. The format found here decides how pseudonyms are
  // counted and what the artifact is called.
  const format = visualFormatOf(bytes, job.sourceFormat === '.pdf');
  const mappingPath = hasReversibleEntities(job.statistics)
    ? protectedTablePath(release.mappingPath, '备用稿须绑定本轮受保护假名表')
    : undefined;
  // The second text serves for a table with too many entries as well as for an empty one.
  const refusals = { unreadable: '备用稿的假名表不可用', tooMany: '备用稿缺少有效假名索引' };
  const tokens = mappingPath ? await tokensOfTable(desk, mappingPath, refusals) : [];
  if (mappingPath && tokens.length === 0) throw new AiCollabError('INVALID_MAPPING', refusals.tooMany);

  // The hash is that of the fallback file itself. The copy in the original format is listed for
  // the user but not read here.
  const binding = {
    mappingPath,
    sanitizedExports: originalOutputPath ? { originalOutputPath } : {},
    copyHashes: { [visualFallbackOutputPath]: sha256(bytes) },
    reviewPrint: release.reviewPrint,
  };
  // Unlike in the text path, a fallback in which no pseudonym is counted is not refused.
  const tokenCounts = await countTokensIn(format, bytes, tokens);
  const extras = { fallbackReason: 'markdown_unavailable' } as const;
  return releaseBuffer(desk, job, `待审查文档_假名备用稿.${format}`, bytes, tokenCounts, extras, binding);
}

/** By the content: a masked picture may have been written in another format than its source. */
function visualFormatOf(bytes: Buffer, isPdf: boolean): 'pdf' | 'png' | 'jpg' {
  // A file shorter than the signature gives a shorter slice, which is simply unequal, so an empty
  // file ends in the refusal below.
  const startsWith = (start: Buffer) => bytes.subarray(0, start.length).equals(start);
  // A PDF source must give a PDF, and any other source a picture. For a PNG source, bytes that
  // start with %PDF- are therefore refused.
  if (isPdf && startsWith(PDF_START)) return 'pdf';
  if (!isPdf && startsWith(PNG_SIGNATURE)) return 'png';
  if (!isPdf && startsWith(JPEG_START)) return 'jpg';
  throw new AiCollabError('UNVERIFIED_EXPORT', '假名视觉稿格式校验失败，不能交付 AI');
}
