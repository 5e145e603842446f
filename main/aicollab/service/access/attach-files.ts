// Takes the documents of an authorised job in: one job for one file, or a parent with a child for each.
import { basename, extname } from 'node:path';
import { extractDocxText } from '#main/aicollab/jobs/docx-text.ts';
import { AI_COLLAB_SOURCE_MAX_BYTES, type AiCollabJob, MAX_DOCUMENTS } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { newJobId } from '#main/aicollab/jobs/new-ids.ts';
import { scanQuickEntities } from '#main/aicollab/jobs/quick-entities.ts';
import { isCompoundFile } from '#main/office/reading/compound-file.ts';
import { sourceIdentityOf } from '#main/service/export/output/output-receipts.ts';
import type { AiCollabJobView, AiQuickEntity } from '#shared/aicollab/job-view.ts';
import type { JobDesk } from '../job-desk.ts';
import { readRegularFile } from '../named-paths.ts';
import { optionsForSource } from '../start/redaction-options.ts';
import { assertSupportedDocument } from '../start/requested-inputs.ts';
import { assertSettingsInScope, preferUnifiedForBatch } from './authorise.ts';

/** What a job remembers of its document. */
type AttachedFile = Required<
  Pick<AiCollabJob, 'originalPath' | 'originalName' | 'sourceFormat' | 'sourceIdentity'>
> & { entities?: AiQuickEntity[] };

const STORED_FORMATS: Record<string, string> = { '.doc': '.docx', '.wps': '.docx', '.markdown': '.md' };

export async function attachSelectedDocxPathsOnce(
  desk: JobDesk,
  jobId: string,
  paths: unknown,
): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  if (!job) throw new AiCollabError('JOB_NOT_AVAILABLE', '任务不存在');
  if (job.state !== 'waiting_for_user_file_selection') {
    throw new AiCollabError('INVALID_STATE', '任务不在文档导入阶段');
  }
  if (!arePaths(paths)) throw new AiCollabError('INVALID_ARGUMENTS', '请选择 1 到 100 份 DOCX');
  const files: AttachedFile[] = [];
  // One after another: a hundred documents of 50 MB don't fit into memory together.
  for (const path of paths) files.push(await takeIn(desk, path, { isOnly: paths.length === 1 }));

  job.scope = files.length === 1 ? 'single' : 'batch';
  preferUnifiedForBatch(job);
  const originals = files.map(({ originalPath }) => originalPath);
  assertSettingsInScope(job, originals, '逐文件设置包含本批未导入的文档');
  job.requestedSourcePaths = originals;
  const [only] = files;
  if (files.length === 1) {
    Object.assign(job, only, { redactionOptions: optionsForSource(job, only!.originalPath) });
  } else {
    await addChildren(desk, job, files);
  }
  job.documentNames = files.map(({ originalName }) => originalName);
  job.state = 'waiting_for_human_review';
  await desk.save(job);
  return desk.projectWithDocuments(job, { renderer: true });
}

function arePaths(paths: unknown): paths is string[] {
  return (
    Array.isArray(paths) &&
    paths.length > 0 &&
    paths.length <= MAX_DOCUMENTS &&
    paths.every((path) => typeof path === 'string')
  );
}

async function takeIn(desk: JobDesk, path: string, { isOnly }: { isOnly: boolean }): Promise<AttachedFile> {
  assertSupportedDocument(path);
  const extension = extname(path).toLowerCase();
  const file = await readRegularFile(path, {
    extension,
    maxBytes: AI_COLLAB_SOURCE_MAX_BYTES,
    label: '待脱敏文档',
  });
  await desk.dependencies.captureSourceSnapshot(file.path, file.bytes);
  const sourceFormat = STORED_FORMATS[extension] ?? extension;
  const text = isOnly ? textOf(file.bytes, extension) : undefined;
  return {
    originalPath: file.path,
    originalName: basename(file.path),
    sourceFormat,
    sourceIdentity: sourceIdentityOf(file.path),
    ...(text !== undefined && { entities: scanQuickEntities(text) }),
  };
}

/** Only of what can be read at once. */
function textOf(bytes: Buffer, extension: string): string | undefined {
  // A Word document with a password, which the user opens in the application.
  if (isCompoundFile(bytes)) return undefined;
  if (extension === '.docx') return extractDocxText(bytes);
  return extension === '.md' || extension === '.markdown' ? bytes.toString('utf8') : undefined;
}

async function addChildren(desk: JobDesk, job: AiCollabJob, files: readonly AttachedFile[]): Promise<void> {
  delete job.originalPath;
  delete job.originalName;
  delete job.entities;
  const { fileSettings: _, ...shared } = job;
  // The options of all are computed before the first is stored, since any of them can refuse.
  const children = files.map((file): AiCollabJob => {
    const { childJobIds: __, ...child } = structuredClone(shared);
    return {
      ...child,
      ...file,
      jobId: newJobId(),
      parentJobId: job.jobId,
      scope: 'single',
      state: 'waiting_for_human_review',
      redactionOptions: optionsForSource(job, file.originalPath),
      requestedSourcePath: file.originalPath,
      requestedSourcePaths: [file.originalPath],
      rounds: [],
    };
  });
  await desk.add(children);
  job.childJobIds = children.map(({ jobId }) => jobId);
}
