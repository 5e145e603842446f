// What the indexes of a review file cost a save, in time and in bytes. Of two documents with the same findings only a PDF has
// one.
import { mkdtemp, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { sha256 } from '#main/base/sha256.ts';
import { writeQavV3 } from '#main/storage/workspace/v3/writer.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { FIXED_KEY, projectOf, scanDocument, streamedSources } from '#tests/helpers/review-files.ts';
import { reportAgainst, reportRatio } from './report.ts';

const ROUNDS = 7;
const PAGES = 300;

/** As large as a real one, and no more like the next. */
function ordinaryFinding(index: number) {
  const digest = sha256(String(index));
  const digits = (start: number, end: number) => Number.parseInt(digest.slice(start, end), 16);
  const characters = (count: number) =>
    String.fromCharCode(...Array.from({ length: count }, (_, place) => 0x4e00 + digits(place, place + 3)));
  const pageNumber = 1 + (index % PAGES);
  const [x, y, width] = [digits(0, 5) / 2000, digits(5, 10) / 1500, digits(10, 14) / 999];
  const bbox = { pageNumber, x, y, width, height: 10.56 };
  return {
    id: digest.slice(0, 32),
    type: 'name',
    text: characters(3),
    startOffset: 20 * index,
    endOffset: 20 * index + 3,
    masked: '***',
    score: 0.97,
    source: 'ner',
    pageNumber,
    bbox,
    bboxes: [bbox],
    meta: { pageNumber, bbox, context: characters(20), confidence: 0.97 },
  };
}

const folder = await mkdtemp(join(tmpdir(), 'tavrin-bench-'));

function saving(document: { id: string }, fileKind: string) {
  const filePath = join(folder, `${fileKind}.qav`);
  const snapshot = projectOf([Object.assign({ ...document }, { fileKind })]) as WorkspaceSnapshotV2;
  const sources = streamedSources(snapshot);
  return {
    save: () =>
      writeQavV3({ filePath, snapshot, sources, dek: FIXED_KEY, keySlots: [], appVersion: '1.0.0' }),
    size: async () => (await stat(filePath)).size,
  };
}

async function report(name: string, document: { id: string }, aims: { time: number; size: number }) {
  const [indexed, plain] = [saving(document, 'pdf'), saving(document, 'docx')];
  await reportAgainst(
    `Saving ${name} with an index against without`,
    { rounds: ROUNDS, aim: aims.time },
    indexed.save,
    plain.save,
  );
  const ratio = (await indexed.size()) / (await plain.size());
  reportRatio(`Size of the file of ${name} with an index against without`, ratio, aims.size);
}

try {
  const document = scanDocument('a');
  const entities = Array.from({ length: 50_000 }, (_, index) => ordinaryFinding(index));
  Object.assign(document.detection, { entities });
  Object.assign(document.review, { entities });
  await report('50000 ordinary findings', document, { time: 1.9, size: 1.75 });
  await report('250000 very small ones', scanDocument('a', { findings: 250_000 }), { time: 5, size: 2.5 });
} finally {
  await rm(folder, { recursive: true, force: true });
}
