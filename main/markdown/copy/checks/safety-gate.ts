// The last look at a Markdown copy before it may leave: it shows no reviewed text that had to go, and nothing of the
// source is missing. One error is enough to refuse it.
import { sha256 } from '#main/base/sha256.ts';
import { countPatternOccurrences } from '#shared/literal-finder.ts';
import type { MarkdownGateError, MarkdownSafetyResult } from '../records/export-request.ts';
import { findSharedPlaces, findTellingMasks, findUnstableOutput } from './applied-masks.ts';
import { type GateSubject, gateSubjectOf, type MarkdownSafetyInput } from './gate-subject.ts';
import { linkTargets } from './hidden-text.ts';
import { countKeptByDesign, findOriginalResidues } from './original-residue.ts';
import { residueForm } from './residue-forms.ts';

/**
 * A check that has nothing to object to answers an empty list, so the results of all of them can
 * simply be joined.
 */
type SafetyCheck = (subject: GateSubject) => MarkdownGateError[];

/**
 * This list is built while the module loads, above the functions that it names. That works because
 * function declarations are hoisted; a check written as a const further down would throw here. The
 * order is also the order of the errors, and decides which of two repeated errors is kept.
 */
const CHECKS: readonly SafetyCheck[] = [
  checkReadable,
  checkEmpty,
  checkTitleShell,
  checkContentCoverage,
  checkMaskedPlaces,
  checkAppliedPlaces,
  checkOperationCoverage,
  findLinkTargetResidues,
  findTellingMasks,
  findOriginalResidues,
  findSharedPlaces,
  checkRepeatedPages,
  checkMissingPages,
  findUnstableOutput,
];

/** "# 合同" and nothing below it */
const ONE_HEADING = /^#{1,6}[^\S\n]+.+$/;
/** The source of a heading that stands alone says hardly more than it. */
const SHELL_RATIO = 1.25;
/** "%E5%BC%A0" */
const PERCENT_ENCODED = /(?:%[0-9a-f]{2})+/gi;

export function evaluateMarkdownSafety(input: MarkdownSafetyInput): MarkdownSafetyResult {
  const subject = gateSubjectOf(input);
  // A failed check doesn't stop the ones after it, so the result names all kinds of trouble at
  // once. Warnings of the candidate are passed on below and don't count against it.
  const errors = withoutRepeats(CHECKS.flatMap((check) => check(subject)));
  return {
    passed: errors.length === 0,
    operationCount: subject.operations.length,
    appliedOperationCount: subject.accountedCount,
    coverage: subject.coverage,
    outputSha256: sha256(subject.markdown),
    deterministicSha256: subject.hashes,
    errors,
    warnings: [...input.candidate.warnings],
    keptByDesignCount: countKeptByDesign(subject),
  };
}

/** One error of a kind for each reviewed text and page. */
function withoutRepeats(errors: readonly MarkdownGateError[]): MarkdownGateError[] {
  const known = new Map<string, MarkdownGateError>();
  for (const error of errors) {
    // A field that is undefined becomes null in the key, so errors of one code without text and
    // page are the same error. If both page numbers and page spans repeat, two errors
    // "duplicate-page" arise and the first message stays.
    const key = JSON.stringify([error.code, error.operationId, error.pageNumber]);
    if (!known.has(key)) known.set(key, error);
  }
  return [...known.values()];
}

const failIf = (fails: boolean, code: string, message: string): MarkdownGateError[] =>
  fails ? [{ code, message }] : [];

const percent = (share: number) => `${(100 * share).toFixed(2)}%`;

function checkReadable({ fault = '' }: GateSubject): MarkdownGateError[] {
  return failIf(fault !== '', 'output-parse-failed', fault);
}

function checkEmpty({ markdown }: GateSubject): MarkdownGateError[] {
  return failIf(markdown.trim() === '', 'empty-output', 'Markdown 输出为空');
}

function checkTitleShell({ markdown, input, reading }: GateSubject): MarkdownGateError[] {
  // The dot matches no line break, so the trimmed Markdown must be a single heading line. The
  // source must also say clearly more: for a heading of 10 characters, a source of 12 passes and
  // one of 13 fails, as the limit is 12.5. A document that is nothing but its title is thus
  // accepted.
  const isShell =
    ONE_HEADING.test(markdown.trim()) &&
    residueForm(input.sourceText).length > SHELL_RATIO * residueForm(reading.text).length;
  return failIf(isShell, 'title-shell', 'Markdown 只有标题壳');
}

function checkContentCoverage({ input }: GateSubject): MarkdownGateError[] {
  const { contentCoverage, minimumContentCoverage } = input;
  // Without a measured share or a required one there is nothing to compare. A share equal to the
  // minimum passes.
  if (contentCoverage === undefined || minimumContentCoverage === undefined) return [];
  return failIf(
    contentCoverage < minimumContentCoverage,
    'content-coverage',
    `Markdown 正文覆盖率为 ${percent(contentCoverage)}，要求至少 ${percent(minimumContentCoverage)}`,
  );
}

function checkMaskedPlaces({ ledger }: GateSubject): MarkdownGateError[] {
  const unresolved = ledger?.entries.filter(({ status }) => status === 'unresolved') ?? [];
  // One entry can stand for several reviewed texts; each gets its own error, so that all of them
  // can be found again by their id.
  return unresolved.flatMap(({ operationIds, reason = '规范化文档锚点无法定位' }) =>
    operationIds.map((operationId) => ({ code: 'mapping-missing', message: reason, operationId })),
  );
}

function checkAppliedPlaces({ applied }: GateSubject): MarkdownGateError[] {
  if (!applied) return [];
  const issues = [
    ['mapping-missing', applied.missing],
    ['mapping-ambiguous', applied.ambiguous],
    ['mapping-conflict', applied.conflicts],
  ] as const;
  return issues.flatMap(([code, found]) =>
    found.map(({ operationId, reason }) => ({ code, message: reason, operationId })),
  );
}

function checkOperationCoverage({ coverage }: GateSubject): MarkdownGateError[] {
  // Compared with exactly 1, not with the rounded text: a share of 0.99999 is refused although the
  // message prints it as 100.00%.
  return failIf(coverage !== 1, 'operation-coverage', `最终态操作覆盖率为 ${percent(coverage)}，要求 100%`);
}

function findLinkTargetResidues({ reading, mustGo }: GateSubject): MarkdownGateError[] {
  // Each target is searched as it is written and with its percent codes decoded, as "%E5%BC%A0"
  // would otherwise hide "张".
  const targets = linkTargets(reading.parsed).flatMap((target) => [target, decodePercent(target)]);
  if (targets.length === 0) return [];
  const formOf = (text: string) => residueForm(text).toLowerCase();
  // The NUL between the targets keeps the end of one and the beginning of the next from meeting in
  // a false match. Patterns and targets must go through the same form, and the lookup below needs
  // that same form as its key.
  const found = countPatternOccurrences(
    targets.map(formOf).join('\0'),
    mustGo.map(({ original }) => formOf(original)),
  );
  return mustGo
    .filter(({ original }) => found.get(formOf(original))! > 0)
    .map(({ operationId }) => ({
      code: 'link-target-residual',
      message: 'Markdown 链接目标中仍有审查原值',
      operationId,
    }));
}

function decodePercent(target: string): string {
  // A whole run is decoded at once because one character can take several bytes: "%E5%BC%A0"
  // becomes the three bytes E5 BC A0, which are "张" only together. Bytes that are no valid UTF-8
  // become replacement characters, where decodeURIComponent would throw.
  return target.replace(PERCENT_ENCODED, (run) => Buffer.from(run.replaceAll('%', ''), 'hex').toString());
}

function checkRepeatedPages({ input }: GateSubject): MarkdownGateError[] {
  const { pageNumbers, pageSpans } = input.candidate;
  const repeats = (pages: readonly number[]) => new Set(pages).size < pages.length;
  return [
    ...failIf(repeats(pageNumbers), 'duplicate-page', '候选输出包含重复页码'),
    ...failIf(
      repeats(pageSpans.map(({ pageNumber }) => pageNumber)),
      'duplicate-page',
      '候选输出包含重复的页面范围',
    ),
  ];
}

function checkMissingPages({ input }: GateSubject): MarkdownGateError[] {
  const { candidate, expectedNonBlankPages, requirePageSpans = false } = input;
  const written = new Set(candidate.nonBlankPageNumbers);
  // An empty span shows nothing of its page and counts as none.
  const spans = candidate.pageSpans.filter(({ start, end }) => end > start);
  const spanned = new Set(spans.map(({ pageNumber }) => pageNumber));
  // Sorted as numbers, since the default order would put page 10 before page 2.
  const expected = [...new Set(expectedNonBlankPages)].sort((a, b) => a - b);
  return expected.flatMap((pageNumber) => {
    // A page gets one message at most: that it wasn't written at all comes before the lack of a
    // span, which matters only where spans are required.
    const message = !written.has(pageNumber)
      ? `非空白第 ${pageNumber} 页没有对应输出`
      : requirePageSpans && !spanned.has(pageNumber)
        ? `非空白第 ${pageNumber} 页缺少可验证的 Markdown 内部范围`
        : undefined;
    return message ? [{ code: 'page-coverage', message, pageNumber }] : [];
  });
}
