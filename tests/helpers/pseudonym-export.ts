import type { Page } from 'puppeteer-core';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import type { ApplyAnswer } from '#bridge/contract/export.ts';
import { assignPseudonyms } from '#main/service/export/writers/pseudonyms.ts';
import { buildReviewedPseudonymPlan } from '#shared/entities/reviewed-plan.ts';
import { registerFile } from './page-calls.ts';

/** Exports a file with a pseudonym for all that is found in it, as the workbench does. */
export async function exportFileWithPseudonyms(
  page: Page,
  filePath: string,
  outputDir: string,
): Promise<ApplyAnswer> {
  const sourceRef = await registerFile(page, filePath);
  const found = await page.evaluate(
    (request) => window.pelno!.desensitization.detectOnly(request) as Promise<DetectOnlyResult>,
    { sourceRef, enabledRules: [] },
  );
  // As the matches reach the back end, which checks the plan against them.
  const matches = JSON.parse(JSON.stringify(assignPseudonyms(found.matches)));
  return page.evaluate((request) => window.pelno!.desensitization.apply(request), {
    sourceRef,
    matches,
    outputDir,
    pseudonymExportMode: 'default_pseudonym' as const,
    reviewedPseudonymPlan: buildReviewedPseudonymPlan(matches, true),
  });
}
