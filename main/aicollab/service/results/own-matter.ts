// Each job has a pseudonym table of its own, and 【联系001】 stands for somebody in most of them. A result that also tells
// of another job's document would come back with the wrong people in it. Only what clearly comes from there is refused:
// assistants shorten, translate and calculate, and write down dates that no document has.
import { readdir } from 'node:fs/promises';
import { extname, join, parse } from 'node:path';
import { isSameCaller } from '#main/aicollab/jobs/callers.ts';
import type { AiCollabJob } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { AI_COLLAB_VISUAL_EXTENSIONS, isVisualArtifact } from '#main/aicollab/jobs/job-views.ts';
import { sourceIdentityOf } from '#main/service/export/output/output-receipts.ts';
import { readDocumentText } from '#main/service/restore/document-text.ts';
import { readFigures } from '#main/storage/pseudonym-tables/copy-notes.ts';
import { ARTIFACT_ID } from '#shared/aicollab/job-ids.ts';
import { removeEntityTextSpaces } from '#shared/entities/identity-text.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import type { JobDesk } from '../job-desk.ts';

const TOKEN = /【[^【】\n]{1,40}】/g;
/** Of 【原告张某】 it is 张某, which is what an assistant may make of it, and the other way round. */
const PERSON = /(?!某)\p{Script=Han}某\d*(?=】$)/u;
const personOf = (token: string): string => PERSON.exec(token)?.[0] ?? token;
/** A person's name says it alone. One date or number may stand in both by chance, and 【金额003】 may be made up. */
const WEIGHT_OF_PERSON = 2;
const CLEAR = 2;
const NAMED = 5;

const DATE = /^\d+-(\d+-\d+)$/;
/** Terms and accounts begin and end with the year. */
const ENDS_OF_YEAR = ['1-1', '12-31'];
/** On these the legal rate of interest changed, so that claims for loans have them in common. */
const CHANGES_OF_RATE = ['2019-8-20', '2020-8-20'];
/** Whatever is written now has today's date, and the next hearing or deadline. */
const AROUND_TODAY_MS = 31 * 24 * 3600 * 1000;

/**
 * So long an assistant may still quote what another conversation got. With more, the pseudonyms of each new document
 * would get longer numbers, and its review a longer list.
 */
const AT_HAND_MS = 7 * 24 * 3600 * 1000;

/** 【公司001】 or 【原告张某】. What the user has typed himself, as 【甲方】, he may want in each of his matters. */
const GIVEN_OUT = /[\d某]/;

type Figures = ReadonlyMap<string, boolean>;

/** An analysis may speak of several matters: nothing is restored in it until somebody asks for the names. */
export async function checkSubmittedMatter(
  desk: JobDesk,
  job: AiCollabJob,
  resultPath: string,
): Promise<void> {
  if (job.redactionOptions?.taskMode !== 'ai_process') await assertOwnMatter(desk, job, resultPath);
}

export async function assertOwnMatter(desk: JobDesk, job: AiCollabJob, resultPath: string): Promise<void> {
  const others = await otherCopies(desk, job);
  if (others.length === 0) return;
  // What can't be read is judged where the result is taken.
  const result = await readDocumentText(resultPath).catch(() => undefined);
  if (result === undefined) return;

  const known = await desk.dependencies.readApprovedTokens(job.mappingPath!).catch(() => []);
  const own = [...known, ...(job.approvedTokens ?? [])].join('\n');
  const written = [...new Set(result.match(TOKEN)?.map(removeEntityTextSpaces))];
  const tokens = written.filter((token) => !own.includes(personOf(token)));
  const ownFigures = await figuresOf(desk, job);
  const figures = ownFigures
    ? [...readFigures(result)].flatMap(([figure, isOwn]) =>
        isOwn && !ownFigures.has(figure) && !isCommonDate(figure) ? figure : [],
      )
    : [];
  if (tokens.length + figures.length === 0) return;

  for (const other of others) {
    const itsTokens = new Set(other.approvedTokens);
    const itsPeople = new Set(other.approvedTokens?.map(personOf));
    const shared = written.filter((token) => itsPeople.has(personOf(token)));
    const itsFigures = figures.length * shared.length > 0 ? await figuresOf(desk, other) : undefined;
    const foreign = [
      ...tokens.filter((token) => itsTokens.has(token)),
      ...figures.filter((figure) => itsFigures?.get(figure)),
    ];
    const weight = foreign.reduce((sum, one) => sum + (PERSON.test(one) ? WEIGHT_OF_PERSON : 1), 0);
    if (weight < CLEAR) continue;
    // A review of the complaint quotes the dates of the answer. Without a pseudonym that stands for somebody else there,
    // nobody is restored wrongly.
    if (await areSameInBoth(desk, [job, other], shared)) continue;
    throw new AiCollabError(
      'RESULT_NOT_AVAILABLE',
      `成果中有另一任务文档的内容（${foreign.slice(0, NAMED).join('、')}）。各任务的假名互不相通，混写会还原成错误的姓名和金额。请核对 job_id，或删去这些内容后重新提交。用户需要把这些文档写进同一份成果时，请调用 start_morvek_redaction，用 source_paths 把它们作为一批重新交付，再用该批次的 jobId 和 result_kind=derived_report 领取`,
    );
  }
}

async function areSameInBoth(
  desk: JobDesk,
  jobs: readonly AiCollabJob[],
  tokens: readonly string[],
): Promise<boolean> {
  const tables = jobs.map(({ mappingPath }) =>
    desk.dependencies.readOriginals(mappingPath!).catch(() => ({})),
  );
  const [own, its] = (await Promise.all(tables)).map(
    (originals) =>
      new Map(
        Object.entries(originals).map(([token, original]) => [
          personOf(removeEntityTextSpaces(token)),
          removeEntityTextSpaces(original),
        ]),
      ),
  );
  return tokens.map(personOf).every((person) => own!.has(person) && own!.get(person) === its!.get(person));
}

const isAtHand = ({ caller, updatedAt }: AiCollabJob, job: AiCollabJob): boolean =>
  isSameCaller(caller, job.caller) || Date.now() - Date.parse(updatedAt) < AT_HAND_MS;

/** The same pseudonym for somebody else would put him into a result that is handed in under the wrong job. */
export async function takenPseudonyms(desk: JobDesk, job: AiCollabJob): Promise<string[]> {
  const batchOf = ({ jobId, parentJobId = jobId }: AiCollabJob) => parentJobId;
  const tokensOf = (jobs: readonly AiCollabJob[]) =>
    jobs.flatMap(({ approvedTokens = [] }) => approvedTokens);
  const isOwn = ({ caller }: AiCollabJob) => isSameCaller(caller, job.caller);
  const others = (await desk.store.listForRenderer()).filter((other) => batchOf(other) !== batchOf(job));
  // A batch has no source itself.
  const elsewhere = others.filter((other) => !isOwn(other) && other.sourceIdentity && isAtHand(other, job));
  const sources = new Set(job.requestedSourcePaths?.map(sourceIdentityOf));
  // A new conversation about the same document may go on with a text from the one before, also from a whole batch.
  const known = new Set(tokensOf(elsewhere.filter(({ sourceIdentity }) => sources.has(sourceIdentity!))));
  const taken = tokensOf(elsewhere).filter((token) => GIVEN_OUT.test(token) && !known.has(token));
  return [...new Set([...tokensOf(others.filter(isOwn)), ...taken])];
}

/** Those that assistants got under another table. */
async function otherCopies(desk: JobDesk, job: AiCollabJob): Promise<AiCollabJob[]> {
  if (!job.mappingPath) return [];
  return (await desk.store.listForRenderer()).filter(
    (other) =>
      other.artifact &&
      other.mappingPath &&
      other.mappingPath !== job.mappingPath &&
      isAtHand(other, job) &&
      // The same document, handed over once more.
      (other.sourceIdentity === undefined || other.sourceIdentity !== job.sourceIdentity),
  );
}

/** Of all that the assistant had from this job, round after round. Undefined when it had pictures. */
async function figuresOf(desk: JobDesk, { jobId, artifact }: AiCollabJob): Promise<Figures | undefined> {
  const folder = desk.exchangeFolder(jobId);
  const names = (await readdir(folder).catch(() => [])).filter((name) => ARTIFACT_ID.test(parse(name).name));
  const isVisual = names.some((name) => isOneOf(extname(name), AI_COLLAB_VISUAL_EXTENSIONS));
  if (isVisual || isVisualArtifact(artifact)) return undefined;
  const copies: Figures[] = [];
  for (const name of names) {
    const known = desk.copyFigures.get(name);
    const text = known ? '' : await readDocumentText(join(folder, name)).catch(() => undefined);
    if (text === undefined) return undefined;
    const figures = known ?? readFigures(text);
    desk.copyFigures.set(name, figures);
    copies.push(figures);
  }
  return new Map(copies.flatMap((figures) => [...figures]));
}

function isCommonDate(figure: string): boolean {
  const [, monthAndDay] = DATE.exec(figure) ?? [];
  if (!monthAndDay) return false;
  const [year, month, day] = figure.split('-').map(Number);
  return (
    ENDS_OF_YEAR.includes(monthAndDay) ||
    CHANGES_OF_RATE.includes(figure) ||
    Math.abs(Date.now() - Date.UTC(year!, month! - 1, day)) < AROUND_TODAY_MS
  );
}
