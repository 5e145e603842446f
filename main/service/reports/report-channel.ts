// The papers of a finished run: a record for programs, a page for people, and a short proof that the documents
// were processed on this machine.
import { mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { DesensitizationReport, FileResult, ReportMeta } from '#bridge/contract/reports.ts';
import { getNetworkStats } from '#main/base/network-stats.ts';
import { hashFile } from '#main/base/sha256.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import { getQrReaderVersion } from '#main/visual/qr-code-detector.ts';
import { app } from '#platform/app.ts';
import { assertFolderStays, writeFileWithFallbackName } from '../export/output/output-file.ts';
import { answerFailure } from '../failures/failure-answer.ts';
import { handleLongTask } from '../tasks/long-tasks.ts';
import { generateHtmlReport } from './html-report.ts';
import { generateProcessingProof } from './processing-proof.ts';
import { generateReport, withoutDocumentTexts } from './report-record.ts';
import { appendValidationLog } from './validation-log.ts';

function runFacts(results: readonly FileResult[]): ReportMeta {
  const milliseconds = results
    .flatMap(({ processingTime, recognitionTime }) => [processingTime, recognitionTime])
    .reduce((sum: number, time) => sum + (Number(time) || 0), 0);
  const similarities = results
    .map(({ ocr_similarity: value }) => Number(value ?? Number.NaN))
    .filter(Number.isFinite);
  const sum = similarities.reduce((total, value) => total + value, 0);
  return {
    elapsed_seconds: Math.round(milliseconds / 1000),
    ...(similarities.length > 0 ? { ocr_similarity_measured: sum / similarities.length } : {}),
  };
}

/**
 * So that a paper can be held against the files of which it speaks. Not against their originals: a digest lies beside the
 * masked copy, and who tries all numbers that may stand under a mask would know the right one by it.
 */
async function withDigests({ outputPaths, ...result }: FileResult): Promise<FileResult> {
  if (!outputPaths) return result;
  const outputs: FileResult['outputs'] = [];
  for (const path of outputPaths) {
    // The user may have moved it since.
    const digest = await hashFile(path).catch(() => undefined);
    if (digest) outputs.push({ name: basename(path), sha256: digest });
  }
  return { ...result, outputs };
}

export async function writeReports(
  given: FileResult[],
  outputDir: string,
  enabledRules: readonly string[] = [],
): Promise<DesensitizationReport> {
  await mkdir(outputDir, { recursive: true });
  const results: FileResult[] = [];
  for (const result of given) results.push(await withDigests(result));
  const engine = await new EngineFactory(null).forTask();
  const network = getNetworkStats();
  const facts = {
    engine_version: app.version,
    ruleset_hash: engine.computeRulesetHash(),
    qr_detector_version: getQrReaderVersion(),
    network_out_bytes: network.bytesOut,
    network_requests: network.requests - network.blocked,
    network_requests_blocked: network.blocked,
    ...runFacts(results),
  };
  const report = generateReport(results, facts, enabledRules);
  const write = (name: string, content: string) => writeFileWithFallbackName(join(outputDir, name), content);
  const record = await write('脱敏报告.json', JSON.stringify(withoutDocumentTexts(report), null, 2));
  await write('脱敏报告.html', generateHtmlReport(report));
  await write('本地处理证明.md', generateProcessingProof(report, basename(record.finalPath)));
  // The log serves support; a report stands without it.
  await appendValidationLog(report).catch(() => undefined);
  return report;
}

export function registerReportChannels(): void {
  handleLongTask('desensitization:generate-reports', (_page, request) =>
    answerFailure(async () => {
      const { results, outputDir, enabledRules } = request;
      await assertFolderStays(outputDir);
      const report = await writeReports(Array.isArray(results) ? results : [], outputDir, enabledRules);
      return { success: true, report, outputDir };
    }),
  );
}
