// The whole way of a Word document through the application as its user runs it, against the two things that have to
// take time on it: reading it for findings, and writing the masked copy.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import { disposeNerService, getSharedNerService } from '#main/engine/ner/ner-service.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import type { DocxMaskEntity } from '#shared/docx/masking-run.ts';
import { median } from '#shared/numbers.ts';
import { loadDocuments } from '#tests/documents/corpus.ts';
import { makeDocx, paragraph, run } from '#tests/helpers/documents/docx-fixtures.ts';
import { runMaskingProgram } from '#tests/helpers/masking-program.ts';
import { startUsersRun } from '#tests/helpers/users-run.ts';
import { reportRatio, timeOf } from './report.ts';

const AIM = 1.15;
const ROUNDS = 9;
const PAGES = 50;
const judgment = loadDocuments().find(({ name }) => name === 'judgment')!.text;
let copies = 0;

/** A document that nothing has read before, or the name model would answer from memory. */
function freshDocument(): Buffer {
  copies += 1;
  const body = Array.from({ length: PAGES }, (_, page) => [
    `第${copies}卷第${page + 1}页`,
    ...judgment.split('\n').map((line) => paragraph(run(line.slice(0, 9)), run(line.slice(9)))),
  ]).flat();
  return makeDocx({ body, headers: { default: ['民事判决书'] } });
}

const folder = mkdtempSync(join(tmpdir(), 'road-bench-'));
const filePath = join(folder, '判决书.docx');
const masked = join(folder, '判决书_已脱敏.docx');
const app = await startUsersRun(folder);
if (!(await getSharedNerService())) throw new Error('The name model did not start');

async function detect(): Promise<DocxMaskEntity[]> {
  const engine = await new EngineFactory(null).forTask();
  const result = await engine.processDocx(freshDocument(), '判决书.docx', {
    mode: 'detect-only',
    skipImageOcr: true,
  });
  if (!result.success) throw new Error(result.error);
  return result.matches;
}

async function takeWholeRoad(): Promise<void> {
  writeFileSync(filePath, freshDocument());
  const answer = await app.page.evaluate(
    async (paths) => {
      const { registerSource, detectOnly, apply } = window.pelno!.desensitization;
      const source = await registerSource({ filePath: paths.filePath });
      if (!source.success) return { success: false, error: source.error };
      const { sourceRef } = source;
      const detection = (await detectOnly({ sourceRef, enabledRules: [] })) as DetectOnlyResult;
      const { matches } = detection;
      const answer = await apply({ sourceRef, matches, outputPath: paths.masked });
      // The rest of the answer is long, and the page has it already.
      return answer.success ? { success: true } : { success: false, error: answer.error };
    },
    { filePath, masked },
  );
  if (!answer.success) throw new Error(answer.error);
}

try {
  const entities = await detect();
  const mask = () => {
    const { status, stderr } = runMaskingProgram({ document: readFileSync(filePath), entities }, masked);
    if (status !== 0) throw new Error(stderr);
  };
  await takeWholeRoad();

  // Side by side in every round, so that what else the machine does falls on both.
  const ratios: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const road = await timeOf(takeWholeRoad);
    ratios.push(road / ((await timeOf(detect)) + (await timeOf(mask))));
  }
  reportRatio(`the way of a ${PAGES}-page document against its detection and masking`, median(ratios), AIM);
} finally {
  await app.stop();
  disposeNerService();
  rmSync(folder, { recursive: true, force: true });
}
