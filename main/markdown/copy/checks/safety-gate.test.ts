/*
 * Runs evaluateMarkdownSafety on small Markdown texts and compares the codes, messages and
 * coverage it gives back. masked builds a source with its operations and ledger, candidateOf wraps
 * the output to judge, and evaluate and codesOf join the two. The last test leaves the ledger out
 * and passes appliedResults, so the gate holds masked Markdown against the candidate's unmasked
 * text. Most error lists are compared whole, so an additional error or another order fails a test
 * too.
 */
import { expect, test } from 'vitest';
import type { MarkdownRenderCandidate } from '../records/render-candidate.ts';
import type { SanitizationLedger } from '../records/sanitization.ts';
import type { ReviewedOperation } from '../review/reviewed-operations.ts';
import type { MarkdownSafetyInput } from './gate-subject.ts';
import { evaluateMarkdownSafety } from './safety-gate.ts';

/**
 * One page whose span covers the whole text. The fields come last, so a test can replace the pages
 * or spans.
 */
const candidateOf = (markdown: string, fields: Partial<MarkdownRenderCandidate> = {}) => ({
  renderer: 'canonical-v2' as const,
  sourceKind: 'docx' as const,
  markdown,
  pageNumbers: [1],
  nonBlankPageNumbers: [1],
  pageSpans: [{ pageNumber: 1, start: 0, end: markdown.length }],
  warnings: [],
  durationMs: 0,
  ...fields,
});

/** Every place of the originals is masked, but for the last `kept` ones. */
function masked(sourceText: string, originals: string[], kept = 0) {
  const operations: ReviewedOperation[] = originals.flatMap((original, order) => {
    // Splitting at n places gives n + 1 parts, so this leaves n - kept of them, one for each
    // operation. Three places with one kept make four parts and two operations.
    const places = sourceText.split(original).slice(kept + 1);
    // The search goes on at start + 1, so -1 lets the first one begin at 0.
    let start = -1;
    return places.map((_, index) => {
      start = sourceText.indexOf(original, start + 1);
      return {
        operationId: `${original}:${index}`,
        original,
        masked: '某',
        occurrenceOrder: order,
        sourceStart: start,
        sourceEnd: start + original.length,
      };
    });
  });
  // One applied entry for each operation, which gives full coverage. Tests that need a gap replace
  // entries.
  const sanitization: SanitizationLedger = {
    operationCount: operations.length,
    accountedOperationCount: operations.length,
    appliedOperationCount: operations.length,
    overRedactedOperationCount: 0,
    durationMs: 0,
    entries: operations.map(({ operationId }) => ({
      operationIds: [operationId],
      status: 'applied',
      anchors: [],
      replacementText: '某',
      resolvedOccurrences: [{ operationId, count: 1 }],
    })),
  };
  // No pages are expected, so that codes about pages don't mix with those under test.
  return { sourceText, operations, sanitization, expectedNonBlankPages: [] };
}

const evaluate = (markdown: string, input: Omit<MarkdownSafetyInput, 'candidate'>) =>
  evaluateMarkdownSafety({ candidate: candidateOf(markdown), ...input });
const codesOf = (markdown: string, input: Omit<MarkdownSafetyInput, 'candidate'>) =>
  evaluate(markdown, input).errors.map(({ code }) => code);

/**
 * Each original stands here once and is masked once, so 1 - 1 = 0 places may remain and a single
 * find is an error.
 */
const contract = masked('甲方：张三丰，电话13800138000，法定代表人ＡＢ-12。', [
  '张三丰',
  '13800138000',
  'ＡＢ-12',
]);

// A name of three characters has to be found within one block or one hidden text. The phone number
// has 11, at least CLEAR_LENGTH, so it is also looked for across blocks joined without a
// separator, which is how the three table cells give it away.
test.each([
  ['an entity', '甲方：张&#19977;丰'],
  ['emphasis', '甲方：张**三**丰'],
  ['an escape', '甲方：AB\\-12'],
  ['full-width forms', '电话１３８００１３８０００'],
  ['another dash', '代表人AB–12'],
  ['a zero-width character', '甲方：张\u200b三丰'],
  ['a soft hyphen', '甲方：张&shy;三丰'],
  ['a soft break', '甲方：张\n三丰'],
  ['an ideographic blank', '甲方：张　三　丰'],
  ['a link over half of it', '甲方：[张](https://a.cn)三丰'],
  ['a picture in the middle', '甲方：张![图](a.png)三丰'],
  ['a table cell', '| 甲方 |\n|---|\n| 张<br/>三丰 |'],
  ['several table cells', '| 1380 | 0138 | 000 |\n|---|---|---|\n| 某 | 某 | 某 |'],
  ['a cell of an HTML table', '<table><tr><td>张&#x4e09;丰</td></tr></table>'],
  ['beside the cells of an HTML table', '<table>张三丰<tr><td title="x">某</td></tr></table>'],
  ['raw HTML', '<div>张<b>三</b>丰</div>'],
  ['an attribute', '甲方：<span title="张三丰">某</span>'],
  ['a comment', '甲方：某\n\n<!-- 张三丰 -->'],
  ['the description of a picture', '甲方：某![张三丰](a.png)'],
  ['the title of a link', '甲方：[某](https://a.cn "张三丰")'],
  ['a definition that nothing uses', '甲方：某\n\n[//]: # (张三丰)'],
  ['the name of a note', '甲方：某[^张三丰]\n\n[^张三丰]: 注'],
  ['the language of a code block', '```张三丰\n某\n```'],
  ['a comment of a front matter', '---\n甲方: | # 张三丰\n  某\n---'],
  ['a code block', '```text\n甲方：张三丰\n```'],
])('finds a reviewed text in %s', (_, markdown) => {
  expect(codesOf(markdown, contract)).toEqual(['original-residual']);
});

test.each([
  '[某](mailto:13800138000@a.cn)',
  '[某](https://a.cn/%E5%BC%A0%E4%B8%89%E4%B8%B0.pdf)',
  '![图](<张 三丰.png>)',
  '某[1]\n\n[1]: https://a.cn/ab-12',
])('finds a reviewed text in where %s leads', (markdown) => {
  // The target is reported under its own code and not as a residue of the text as well.
  expect(codesOf(markdown, contract)).toEqual(['link-target-residual']);
});

test('what the review left alone may stay, and no more', () => {
  const input = masked('张三和李四。张三与王五。见张三。', ['张三'], 1);
  expect(input.operations).toHaveLength(2);
  expect(evaluate('某和李四。某与王五。见张三。', input)).toMatchObject({ passed: true, coverage: 1 });
  // The source has three places and two are masked, so one may stay. Here two are found, and the
  // error names the first operation of the group.
  expect(evaluate('某和李四。张三与王五。见张三。', input).errors).toEqual([
    {
      code: 'original-residual',
      message: '同一审查原值最终残留 2 处，允许最多 1 处',
      operationId: '张三:0',
    },
  ]);
  // In the source, the next cell stands between the lines of the second one.
  const torn = {
    ...masked('住文三路188号。文三路乙方188号', ['文三路188号']),
    // In source order the address is whole only once, and that place is masked: 1 - 1 = 0 allowed.
    // As told it is whole twice, so 2 - 1 = 1 may stay, and the second output below exceeds that.
    sourceAsTold: () => '住文三路188号。文三路188号乙方',
  };
  expect(codesOf('住某。文三路188号乙方', torn)).toEqual([]);
  expect(codesOf('住文三路188号。文三路188号乙方', torn)).toEqual(['original-residual']);
  // The blank drops out of the compared form, so this exempts 张三 as well. All three places then
  // count as kept by design.
  const exempted = { ...input, exemptedOriginals: ['张 三'] };
  expect(evaluate('张三，张三，张三', exempted)).toMatchObject({ passed: true, keptByDesignCount: 3 });
});

test('a short name can’t stay in place of a full name that went', () => {
  const text = '北京远航科技有限公司（远航科技）。北京远航科技有限公司。';
  const input = masked(text, ['北京远航科技有限公司', '远航科技']);
  const full = input.operations.filter(({ original }) => original.length > 4);
  // The short name is found three times, twice inside the full one. Index 3 is the place where it
  // stands alone, after two full names and the first short one inside them.
  const operations = [...full, input.operations[3]];
  expect(codesOf('某（某）。某。', { ...input, operations })).toEqual([]);
  // The source holds the short name three times. Two went inside full names and one by itself, so
  // none may stay. Counting its own operation alone would allow two.
  expect(codesOf('某（远航科技）。某。', { ...input, operations })).toContain('original-residual');
});

test('texts that only neighbours make up are no residue', () => {
  // 34 is a short number, looked for in the text as read, and 张三 is too short for the search
  // across joined blocks.
  const input = masked('编号12，金额34万，张三。', ['34', '张三']);
  expect(codesOf('| 3 | 4 |\n|---|---|\n| 张 | 三 |', input)).toEqual([]);
});

test('an output without the text of its source is refused', () => {
  const source = {
    ...masked('合同\n第一条 双方约定如下。', []),
    contentCoverage: 0.5,
    minimumContentCoverage: 1,
  };
  expect(evaluate('# 合同', source).errors.map(({ message }) => message)).toEqual([
    'Markdown 只有标题壳',
    'Markdown 正文覆盖率为 50.00%，要求至少 100.00%',
  ]);
  expect(codesOf(' \n', source)).toEqual(['empty-output', 'content-coverage']);
  // Coverage is raised to 1 so that the parse failure stands alone.
  expect(codesOf('合同\0', { ...source, contentCoverage: 1 })).toEqual(['output-parse-failed']);
});

test('every operation is accounted for', () => {
  const { sanitization, ...input } = masked('张三，李四', ['张三', '李四']);
  const [first, second] = sanitization.entries;
  // An unresolved entry doesn't count as accounted for, so coverage is 1 of 2, even though the
  // output shows neither name.
  const unresolved = { ...second, status: 'unresolved' as const, resolvedOccurrences: [] };
  expect(
    evaluate('某，某', { ...input, sanitization: { ...sanitization, entries: [first, unresolved] } }),
  ).toMatchObject({
    coverage: 0.5,
    errors: [
      { code: 'mapping-missing', message: '规范化文档锚点无法定位', operationId: '李四:0' },
      { code: 'operation-coverage', message: '最终态操作覆盖率为 50.00%，要求 100%' },
    ],
  });
});

test('each page has its output once', () => {
  // Page 1 has two spans, page 2 counts as non-blank but has no span, and page 3 is listed only
  // among the page numbers. Each gives one error.
  const pages = {
    pageNumbers: [1, 2, 3],
    nonBlankPageNumbers: [1, 2],
    pageSpans: [1, 1].map((pageNumber) => ({ pageNumber, start: 0, end: 2 })),
  };
  const { errors } = evaluateMarkdownSafety({
    ...masked('正文', []),
    candidate: candidateOf('正文', pages),
    expectedNonBlankPages: [3, 2, 1],
    requirePageSpans: true,
  });
  expect(errors.map(({ message }) => message)).toEqual([
    '候选输出包含重复的页面范围',
    '非空白第 2 页缺少可验证的 Markdown 内部范围',
    '非空白第 3 页没有对应输出',
  ]);
});

test('masks put into the Markdown are held against the Markdown without them', () => {
  const { operations, sourceText } = masked('张三和张三', ['张三']);
  // Offsets refer to the Markdown before masking, where the second name begins at 3. Both names
  // are two characters long.
  const edit = (index: number, start: number, replacement: string) => ({
    operationId: operations[index].operationId,
    operationIds: [operations[index].operationId],
    start,
    end: start + 2,
    replacement,
  });
  const result = (markdown: string, applied: ReturnType<typeof edit>[]) => ({
    markdown,
    operations,
    applied,
    missing: [],
    ambiguous: [],
    conflicts: [],
  });
  const judge = (...appliedResults: ReturnType<typeof result>[]) =>
    evaluateMarkdownSafety({
      candidate: candidateOf('张三和张三'),
      appliedResults,
      sourceText,
      expectedNonBlankPages: [],
    }).errors.map(({ code }) => code);
  const good = result('某和某', [edit(0, 0, '某'), edit(1, 3, '某')]);
  expect(judge(good, good, good)).toEqual([]);
  // Two equal results aren't enough: the output has to be there three times.
  expect(judge(good, good)).toEqual(['nondeterministic-output']);
  // Both edits claim the range from 0 to 2, which is the conflict, while the second name stays,
  // torn by a line break. Both operations count as applied, so coverage raises no error.
  const shared = result('某和张\n三', [edit(0, 0, '某'), edit(1, 0, '某')]);
  expect(judge(shared, shared, shared)).toEqual(['original-residual', 'mapping-conflict']);
  // With its entity decoded, the second replacement spells the name itself, though in the Markdown
  // an asterisk stands between the characters.
  const telling = result('某和张\\*三', [edit(0, 0, '某'), edit(1, 3, '张&#19977;')]);
  expect(judge(telling, telling, telling)).toEqual(['original-residual']);
});
