// Judges an output by reading it again: it must show what was reviewed and hold nothing that was masked.

import { messageOf } from '#shared/errors.ts';
import type { MarkdownWriteIssue } from '#shared/markdown/write-report.ts';
import { withoutSpace } from '#shared/without-space.ts';
import type {
  MarkdownDocument,
  MarkdownInputAdapter,
  MarkdownParseResult,
} from './markdown-input-adapter.ts';
import type { MarkdownSourceOperation } from './reviewed-document.ts';
import { countLiteralOccurrences } from './source-mapping.ts';
import { collectUnscannedText } from './unscanned-text.ts';

/** An output read again, or why it can't be. */
export type OutputReading = { parsed: MarkdownParseResult } | { parsed?: undefined; reason: string };

export interface ReviewedResult {
  text: string;
  hasValidFrontMatter: boolean;
  operations: readonly MarkdownSourceOperation[];
}

/**
 * A parser error becomes a reason instead of a throw, so the writer can report it or go on to its
 * next attempt. An error without a message gets a fixed one.
 */
export function readOutput(
  adapter: MarkdownInputAdapter,
  { fileName, options }: Pick<MarkdownDocument, 'fileName' | 'options'>,
  output: string,
): OutputReading {
  try {
    return { parsed: adapter.parse(fileName, Buffer.from(output), options) };
  } catch (error) {
    const reason = messageOf(error, '');
    return { reason: reason || 'Markdown 输出重新解析失败' };
  }
}

export function checkPreservedOutput(reading: OutputReading, reviewed: ReviewedResult): MarkdownWriteIssue[] {
  if (!reading.parsed) return [{ code: 'output-parse-failed', message: reading.reason }];
  const { parsed } = reading;
  const issues = checkText(parsed, reviewed, 'Markdown 输出');
  // Front matter that was already invalid in the source is not held against the output.
  if (reviewed.hasValidFrontMatter && !parsed.sidecar.frontmatter.valid) {
    issues.push({ code: 'frontmatter-invalid', message: 'Markdown 输出的 YAML frontmatter 已失效' });
  }
  // Nobody was shown these places, so nothing that was masked may stand there. A digit of a number in boxes tells nothing
  // in "[^1]".
  const operations = reviewed.operations.filter(({ original }) => original.length > 1);
  // The empty text allows no occurrence at all: a masked name found once in an unscanned place is
  // already an issue.
  issues.push(...findResidues(collectUnscannedText(parsed), { ...reviewed, operations, text: '' }));
  return issues;
}

/**
 * Unlike checkPreservedOutput, this doesn't look at front matter or unscanned places.
 */
export function checkPlainOutput(reading: OutputReading, reviewed: ReviewedResult): MarkdownWriteIssue[] {
  if (!reading.parsed) return [{ code: 'output-parse-failed', message: '简化输出无法重新解析' }];
  return checkText(reading.parsed, reviewed, '简化输出');
}

function checkText(
  { scanText, sidecar }: MarkdownParseResult,
  reviewed: ReviewedResult,
  form: string,
): MarkdownWriteIssue[] {
  const issues: MarkdownWriteIssue[] = [];
  if (sidecar.blockers.length > 0) {
    issues.push({ code: 'output-blocker-residual', message: 'Markdown 输出仍包含图片或原始 HTML' });
  }
  // Differences in white space alone are let through. The first comparison spares stripping both
  // texts when they are equal.
  if (scanText !== reviewed.text && withoutSpace(scanText) !== withoutSpace(reviewed.text)) {
    issues.push({ code: 'output-parse-failed', message: `${form}与已审查正文不一致` });
  }
  issues.push(...findResidues(scanText, reviewed));
  // The separator keeps an original from being found across the seam of two targets: "ab" is not
  // found when one ends in "a" and the next begins with "b".
  const targets = sidecar.regions
    .filter(({ kind }) => kind === 'link_destination')
    .map(({ scanStart, scanEnd }) => scanText.slice(scanStart, scanEnd))
    .join('\0');
  // Link targets have no allowance: the original of a link operation may stand in none of them,
  // even if the reviewed text still holds it elsewhere. Only the first such operation is reported.
  const exposed = reviewed.operations.find(
    ({ region, original }) => region === 'link_destination' && targets.includes(original),
  );
  if (exposed) {
    const { operationId } = exposed;
    issues.push({ code: 'link-target-residual', message: '链接目标仍包含已审核原值', operationId });
  }
  return issues;
}

/** Masked texts that stand in a text more often than the review left them. */
function findResidues(
  text: string,
  { operations, text: reviewedText }: ReviewedResult,
): MarkdownWriteIssue[] {
  const firsts = new Map<string, string>();
  // Several operations may share an original; it is counted once and reported under the id of the
  // first.
  for (const { original, operationId } of operations) {
    if (!firsts.has(original)) firsts.set(original, operationId);
  }
  const allowed = countLiteralOccurrences(reviewedText, [...firsts.keys()]);
  const found = countLiteralOccurrences(text, [...firsts.keys()]);
  // If a name stands twice in the scanned text and one place was masked, the reviewed text holds
  // it once: one occurrence in the output passes, two are reported.
  return [...firsts].flatMap(([original, operationId]) => {
    const count = found.get(original) ?? 0;
    const most = allowed.get(original) ?? 0;
    if (count <= most) return [];
    const message = `已审核原值仍残留 ${count} 处，允许最多 ${most} 处`;
    return [{ code: 'original-residual', message, operationId }];
  });
}
