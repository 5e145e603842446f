/*
 * Fixes how the outcome of an export is put to the user: error codes of the renderers, or the
 * state of the format, go in, and a status, an issue code and a message come out. The tables of
 * cases mainly settle which code wins when several problems meet.
 */
import { expect, test } from 'vitest';
import { markdownFailureReport, markdownSuccessReport, markdownWriteFailureReport } from './reports.ts';

const failure = (...codes: string[]) => [
  { renderer: 'canonical-v2' as const, errors: codes.map((code) => ({ code, message: '' })) },
];

// The order of the codes given doesn't decide. An empty output is MD-E106 only if the source is
// known to have no text; `undefined` gives MD-E102, and a privacy problem beside it gives MD-E101.
test.each([
  [['original-residual', 'page-coverage'], undefined, 'MD-E102', ['privacy', 'content']],
  [['nondeterministic-output', 'mapping-missing'], undefined, 'MD-E107', ['privacy', 'stability']],
  [['mapping-conflict', 'original-residual'], undefined, 'MD-E103', ['privacy']],
  [['link-target-residual'], undefined, 'MD-E101', ['privacy']],
  [['empty-output'], false, 'MD-E106', ['content']],
  [['empty-output'], undefined, 'MD-E102', ['content']],
  [['empty-output', 'operation-coverage'], false, 'MD-E101', ['privacy', 'content']],
  [[], false, 'MD-E104', []],
])('%j with text in the source: %s gives %s', (codes, sourceHasText, issueCode, failedChecks) => {
  expect(markdownFailureReport(failure(...codes), { sourceHasText })).toMatchObject({
    status: 'failed',
    title: 'Markdown 未导出',
    issueCode,
    failedChecks,
  });
});

// Even an empty list of terminal errors replaces the renderers' errors: the residual is no longer
// reported, and the code is the one for no known cause.
test('what ended the export counts in place of what went wrong before', () => {
  const report = markdownFailureReport(failure('original-residual'), { terminalErrors: [] });
  expect(report).toMatchObject({ issueCode: 'MD-E104', failedChecks: [] });
  expect(markdownWriteFailureReport().issueCode).toBe('MD-E105');
  expect(markdownWriteFailureReport().diagnosticId).not.toBe(report.diagnosticId);
});

const NOTE = '原文档中的图片未选择文字识别，图片内文字不包含在 Markdown 中。';

// An unread picture alone leaves the export a success, with a notice as its code. Next to a real
// loss it only adds its note to the end of the message.
test.each([
  ['preserved', [], 'success', undefined, /已通过检查。$/],
  ['preserved', ['image-not-reviewed'], 'success', 'MD-N101', new RegExp(`^${NOTE}$`)],
  ['plain-text', ['table', 'safe-flat'], 'degraded', 'MD-W103', /版式已拍平。$/],
  ['simplified', ['table', 'image-not-reviewed'], 'degraded', 'MD-W101', new RegExp(`表格区域。 ${NOTE}$`)],
  ['simplified', ['hard-wrap', 'local-layout'], 'degraded', 'MD-W102', /层级有所简化。$/],
  ['simplified', ['legacy'], 'degraded', 'MD-W103', /可能比原文件简单。$/],
] as const)('a %s format with the issues %j is a %s', (status, issues, verdict, issueCode, message) => {
  const format = { status, issues: [...issues] };
  const report = markdownSuccessReport(format);
  expect(report).toMatchObject({ status: verdict, format, message: expect.stringMatching(message) });
  // Compared apart from the rest, because `toMatchObject` with an undefined value would insist on
  // the key being there.
  expect(report.issueCode).toBe(issueCode);
});
