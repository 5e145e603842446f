// A Markdown copy of a long Word file, from the confirmed review to the written file, must not be what the user waits for:
// it takes no longer than a word processor needs to open and save the same file.
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setUserDataPath } from '#main/base/paths.ts';
import { prepareMasking } from '#main/office/masking/script-bridge.ts';
import { applyDocument } from '#main/service/export/apply-request.ts';
import { exportRoads } from '#main/service/export/export-roads.ts';
import type { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import type { AppPage } from '#platform/types.ts';
import { median } from '#shared/numbers.ts';
import { convertWithOffice } from '#tests/helpers/documents/docx-fixtures.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import { makeContract, reviewContract } from './long-contract.ts';
import { reportRatio, timeOf } from './report.ts';

const PAGES = 200;
const ROUNDS = 5;

const folder = await mkdtemp(join(tmpdir(), 'tavrin-bench-'));
const filePath = join(folder, '合同.docx');
setUserDataPath(folder);
const state = serviceStateWith();
const page = { id: 1, send: () => undefined } as unknown as AppPage;
// Plain masks need no table.
const roads = exportRoads(state, {} as PseudonymMappingStore);
const resave = () => convertWithOffice(folder, '合同.docx', 'docx', join(folder, 'saved'));

try {
  await writeFile(filePath, makeContract(PAGES));
  const { matches, originalText, canonicalDocument } = await reviewContract(PAGES);
  const { sourceRef } = await state.registry.register({ filePath });
  const exportCopy = async (round: number) => {
    const request = {
      sourceRef,
      outputPath: join(folder, `${round}.md`),
      matches,
      reviewDocumentText: originalText,
      reviewCanonicalDocument: canonicalDocument,
      _exportAsMarkdown: true,
      _nonInteractiveSave: true,
    };
    const answer = await applyDocument(page, request, state, roads);
    if (!answer.success) throw new Error(answer.error);
  };
  // As the detection does, before the user reviews what it has found.
  prepareMasking();
  // Its first start builds the profile.
  await resave();
  // Side by side in every round, so that what else the machine does falls on both.
  const ratios: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const office = await timeOf(resave);
    ratios.push((await timeOf(() => exportCopy(round))) / office);
  }
  reportRatio(`Markdown copy of ${PAGES} pages in Word, against opening and saving them`, median(ratios), 1);
} finally {
  await rm(folder, { recursive: true, force: true });
}
