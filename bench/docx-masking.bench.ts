import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { convertWithOffice } from '#tests/helpers/documents/docx-fixtures.ts';
import { runMaskingProgram } from '#tests/helpers/masking-program.ts';
import { makeContract } from './long-contract.ts';
import { medianTime, reportRatio } from './report.ts';
import { nameOf } from './reviewed-contract.ts';

// Masking a long contract must never be what the user waits for: at most half of what a word processor needs to
// open and save the same file, and hardly more for every further name that was found.

const FINDINGS = 2000;

const folder = mkdtempSync(join(tmpdir(), 'docx-masking-bench-'));
try {
  const document = makeContract(200);
  writeFileSync(join(folder, 'contract.docx'), document);

  const maskingTime = (findings: number): Promise<number> => {
    const entities = Array.from({ length: findings }, (_, index) => ({
      text: nameOf(index),
      pseudonym: `【姓名${index}】`,
      type: 'name_cn',
    }));
    return medianTime(5, () => {
      const { status, stderr } = runMaskingProgram({ document, entities }, join(folder, 'masked.docx'));
      if (status !== 0) throw new Error(stderr);
    });
  };

  const half = await maskingTime(FINDINGS / 2);
  const full = await maskingTime(FINDINGS);
  const office = await medianTime(3, () =>
    convertWithOffice(folder, 'contract.docx', 'docx', join(folder, 'saved')),
  );
  reportRatio('masking 200 pages with 2,000 findings, against opening and saving them', full / office, 0.5);
  reportRatio('masking, twice the findings', full / half, 2.2);
} finally {
  rmSync(folder, { recursive: true, force: true });
}
