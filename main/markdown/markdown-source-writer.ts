// Writes reviewed replacements back into the bytes of a Markdown file and proves the result: it is read again and
// must show exactly what was reviewed. A document whose Markdown can't be kept becomes one block of plain text.

import { extname } from 'node:path';
import { sha256 } from '#main/base/sha256.ts';
import type { MarkdownRegion } from '#shared/markdown/source-sidecar.ts';
import type {
  MarkdownRemovedPart,
  MarkdownSourceWriteReport,
  MarkdownWriteIssue,
} from '#shared/markdown/write-report.ts';
import { withDistinctKeys } from './distinct-keys.ts';
import { collectInlineLinks } from './link-labels.ts';
import { commitMarkdownBuffer, type MarkdownCommitOptions } from './markdown-commit.ts';
import { codeBlock } from './markdown-escapes.ts';
import {
  BYTE_ORDER_MARK,
  type MarkdownDocument,
  MarkdownInputAdapter,
  type MarkdownParseResult,
  readTree,
} from './markdown-input-adapter.ts';
import {
  checkPlainOutput,
  checkPreservedOutput,
  type OutputReading,
  type ReviewedResult,
  readOutput,
} from './output-check.ts';
import { writeWithPlainBlocks } from './plain-blocks.ts';
import { applyPatches, type MarkdownSourceOperation, readOperations } from './reviewed-document.ts';
import { planReviewedText } from './reviewed-text.ts';
import { planSourcePatches } from './source-patches.ts';

export interface MarkdownWriteInput extends MarkdownDocument {
  operations: readonly MarkdownSourceOperation[];
  /** Every replaced stretch but an amount becomes as many stars as it has characters. */
  fullStar?: boolean;
  /** Kept with the review. The export removes all embedded content whatever they say. */
  blockerDecisions?: readonly unknown[];
  /** The source as it was just read. An output that is the same need not be read again. */
  reading?: MarkdownParseResult;
}

/**
 * On failure only the report comes back, so a caller can't write out a text that didn't pass.
 * outputPath is set by writeFile alone, after the commit.
 */
export type MarkdownWriteResult =
  | {
      success: true;
      source: string;
      buffer: Uint8Array;
      report: MarkdownSourceWriteReport;
      outputPath?: string;
    }
  | { success: false; report: MarkdownSourceWriteReport };

/**
 * One of the runs that write compares. Its text has no byte order mark, which encode adds. At a
 * plainCount of 0 the report leaves out plainBlockCount.
 */
interface WriterRun {
  text: string;
  issues: MarkdownWriteIssue[];
  appliedCount: number;
  format: MarkdownSourceWriteReport['format'];
  plainCount: number;
}

type ReadAgain = (output: string) => OutputReading;

/**
 * The message for differing hashes speaks of three outputs, so this number and that text have to
 * change together.
 */
const RUNS = 3;

export class MarkdownSourceWriter {
  write(input: MarkdownWriteInput): MarkdownWriteResult {
    const { operations, sidecar } = input;
    const readAgain = createOutputReader(input);
    const runs = Array.from({ length: RUNS }, () => runWriter(input, readAgain));
    const [{ text, issues, appliedCount, format, plainCount }] = runs;
    const buffer = encode(text, sidecar.hasBom);
    const removedParts = removedPartsOf(input);
    const hashes = runs.map((run) => sha256(run.text === text ? buffer : encode(run.text, sidecar.hasBom)));
    // One distinct hash means that the runs agree. The issue goes into the first run's own list,
    // which the report takes over, so it has to be pushed before passed is worked out.
    if (new Set(hashes).size > 1) {
      issues.push({ code: 'nondeterministic-output', message: '同一 Markdown 审查状态的三次输出哈希不一致' });
    }
    const report: MarkdownSourceWriteReport = {
      passed: issues.length === 0 && appliedCount === operations.length,
      operationCount: operations.length,
      appliedOperationCount: appliedCount,
      outputSha256: hashes[0],
      deterministicSha256: hashes,
      issues,
      format,
      ...(plainCount > 0 && { plainBlockCount: plainCount }),
      removedAssetCount: sidecar.blockers.length,
      ...(removedParts.length > 0 && { removedParts }),
    };
    return report.passed ? { success: true, source: text, buffer, report } : { success: false, report };
  }

  /**
   * A wrong extension throws, while a failed write is returned as a result; neither touches the
   * target. The default write is called without its object, so write must not come to use this.
   */
  async writeFile(
    targetPath: string,
    input: MarkdownWriteInput,
    options: MarkdownCommitOptions = {},
    write: (input: MarkdownWriteInput) => MarkdownWriteResult | Promise<MarkdownWriteResult> = this.write,
  ): Promise<MarkdownWriteResult> {
    const result = await write(input);
    if (!result.success) return result;
    const { originalExtension } = input.sidecar;
    // Only the target's side is lowered: with an original extension of .md, a target A.MD passes
    // and A.txt throws.
    if (extname(targetPath).toLowerCase() !== originalExtension) {
      throw new Error(`Markdown 输出必须保留原扩展名 ${originalExtension}`);
    }
    const outputPath = await commitMarkdownBuffer(targetPath, result.buffer, {
      ...options,
      requiredExtension: originalExtension,
    });
    return { ...result, outputPath };
  }
}

/** "[甲](a.md)" becomes "甲", but "https://a.cn" stays readable. */
function removedPartsOf({ source, sidecar }: MarkdownDocument): MarkdownRemovedPart[] {
  const kinds = new Set<MarkdownRemovedPart>(sidecar.blockers.map(({ kind }) => kind));
  // A link that opens the document starts at 0, so the start is compared with undefined and not
  // tested for truth.
  const isHidden = ({ kind, containerSourceStart: start }: MarkdownRegion) =>
    kind === 'link_destination' && start !== undefined && source[start] === '[';
  if (sidecar.regions.some(isHidden)) kinds.add('address');
  return [...kinds];
}

/** A text reads the same each time, so the runs share the reading of their outputs. */
function createOutputReader({ fileName, options, reading }: MarkdownWriteInput): ReadAgain {
  const adapter = new MarkdownInputAdapter();
  // Starts empty without a reading. With one, an output equal to the source is answered at once.
  // Failed readings are kept as well, since readOutput returns its failures.
  const readings = new Map<string, OutputReading>(reading && [[reading.source, { parsed: reading }]]);
  return (output) => {
    const reading = readings.get(output) ?? readOutput(adapter, { fileName, options }, output);
    readings.set(output, reading);
    return reading;
  };
}

function runWriter(input: MarkdownWriteInput, readAgain: ReadAgain): WriterRun {
  const { source, scanText, sidecar, operations } = input;
  // The patches are positions in source, so bytes or a length other than the sidecar's would put
  // replacements in the wrong places. Nothing is planned then.
  if (sha256(input.sourceBuffer) !== sidecar.sourceSha256 || source.length !== sidecar.sourceLength) {
    return stopped([{ code: 'source-hash-mismatch', message: 'Markdown 源码与审查 sidecar 不一致' }]);
  }
  const { replacements, issues: invalid } = readOperations(input, operations, input.fullStar);
  if (invalid.length > 0) return stopped(invalid);

  const document = {
    source,
    scanText,
    sidecar,
    replacements: withDistinctKeys({ source, scanText, sidecar, replacements }),
  };
  const links = collectInlineLinks(document);
  const reviewedPatches = planReviewedText(document, links);
  // The yardstick for all later checks: the scanned text with the reviewed replacements in it.
  // These patches count in scanText, those of plan in source, so the two sets can't be exchanged.
  const reviewed: ReviewedResult = {
    text: applyPatches(scanText, reviewedPatches),
    hasValidFrontMatter: sidecar.frontmatter.valid,
    operations,
  };
  const appliedCount = operations.length;
  const check = (reading: OutputReading) => checkPreservedOutput(reading, reviewed);
  let plan = planSourcePatches(document, links, false);
  let faults = plan.issues;
  // As little as possible is changed; what that turns into other Markdown is guarded against in a second attempt.
  for (const guarded of [false, true]) {
    if (guarded) plan = planSourcePatches(document, links, true);
    faults = plan.issues;
    // A plan with issues isn't applied. Once the loop is over, plan and faults are those of the
    // guarded attempt, and the steps below go on with them.
    if (faults.length > 0) continue;
    const text = applyPatches(source, plan.patches);
    faults = check(readAgain(text));
    if (faults.length === 0) return { text, issues: [], appliedCount, format: 'preserved', plainCount: 0 };
  }
  // Starts from the guarded plan and is given the same check as the attempts above. Without a
  // result the whole document becomes one code block.
  const inPart = writeWithPlainBlocks({
    document,
    tree: readTree(source, input.options),
    reviewedPatches,
    ...plan,
    readAgain,
    check,
  });
  if (inPart) return { ...inPart, issues: [], appliedCount, format: 'preserved' };
  // It carries every replacement too, without the Markdown that got in the way.
  const text = codeBlock(reviewed.text);
  const issues = checkPlainOutput(readAgain(text), reviewed);
  // Why the Markdown couldn't be kept is reported only when the plain text fails too. Faults left
  // in the list after a good plain text would keep the report from passing.
  return {
    text,
    issues: issues.length > 0 ? [...faults, ...issues] : [],
    appliedCount,
    format: 'plain-text',
    plainCount: 0,
  };
}

/**
 * The issues must not be empty: with no operations the applied count of 0 equals the operation
 * count, and the issues alone keep the report from passing.
 */
function stopped(issues: MarkdownWriteIssue[]): WriterRun {
  return { text: '', issues, appliedCount: 0, format: 'preserved', plainCount: 0 };
}

/**
 * The mark must not be in the text already, or the file would begin with two.
 */
function encode(text: string, hasBom: boolean): Uint8Array {
  const bytes = Buffer.from(text);
  return hasBom ? Buffer.concat([BYTE_ORDER_MARK, bytes]) : bytes;
}
