/*
 * Runs whole exports on small documents built in memory and compares the Markdown, the renderer
 * that won and the report. The helpers build a request with one reviewed name, and a test
 * overrides just the fields it is about. Word files are tried with stand-alone converters defined
 * in the tests, which record or fix what a converter sees and returns. The last test replaces the
 * final writer, so that an export fails after its rendering.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { MarkdownSourceWriter } from '#main/markdown/markdown-source-writer.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { documentOfLines } from '#tests/helpers/documents/canonical-lines.ts';
import { makeDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';
import type { MarkdownRenderer } from '../records/render-candidate.ts';
import { MarkdownExporter } from './markdown-exporter.ts';

// The tests change process-wide state: an environment variable and a method on a shared prototype.
// Left in place, the failing writer or the switch would leak into later exports.
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

/** A page for each text. */
const documentOf = (...texts: string[]) =>
  documentOfLines(texts.map((text, index) => ({ text, page: index + 1 })));

/**
 * Takes the first occurrence: 张三 in 甲方张三与乙方 gets start 2 and end 4. A text that isn't there gets
 * start -1, so the caller must pass one that occurs or override the position through the last
 * argument.
 */
function matchOf(text: string, original: string, more: Partial<PIIMatch> = {}): PIIMatch {
  const start = text.indexOf(original);
  const position = { start, end: start + original.length };
  return { type: 'name_cn', original, masked: '某人', position, confidence: 1, meta: {}, ...more };
}

/**
 * The default match looks for 张三, so a document without that name needs matches of its own.
 */
function requestOf(
  canonicalDocument: CanonicalDocumentSidecar,
  more: Partial<MarkdownExportRequest> = {},
): MarkdownExportRequest {
  return {
    sourceKind: 'text-pdf',
    fileName: '合同.pdf',
    canonicalDocument,
    originalText: canonicalDocument.text,
    matches: [matchOf(canonicalDocument.text, '张三')],
    preserveSourcePages: true,
    fullStar: false,
    allowExpandedRedaction: true,
    exemptedOriginals: [],
    ...more,
  };
}

/**
 * The reviewed name stands on the first of two pages, so a test can check both the mask and the
 * labels of the pages.
 */
const CONTRACT = documentOf('甲方张三与乙方签订本合同。', '本合同一式两份。');

// Picture and switch together give the legacy mode; taking away either one gives anchor-first.
it('masks a picture in its Markdown only behind the switch for developers, and other documents never', async () => {
  const masked = expect.stringMatching(/^甲方某人与乙方签订本合同。\s+本合同一式两份。\s*$/);
  // Anchored at both ends, so additional text would fail the test, while the white space between
  // the pages is left open.
  for (const [isOn, sourceKind, mode] of [
    ['1', 'image', 'legacy'],
    ['', 'image', 'anchor-first'],
    ['1', 'text-pdf', 'anchor-first'],
  ] as const) {
    // Set before the exporter is created, so it holds whether the variable is read on construction
    // or on export.
    vi.stubEnv('MORVEK_MARKDOWN_LEGACY_ROUTER', isOn);
    const result = await new MarkdownExporter().export(requestOf(CONTRACT, { sourceKind }));
    expect(result).toMatchObject({ success: true, safetyGateStats: { mode } });
    if (sourceKind === 'image') expect(result.markdown).toEqual(masked);
    else expect(result.report.sourcePages).toMatchObject({ status: 'preserved', labeledPages: 2 });
  }
});

// A pseudonym may contain a reviewed text and still stay whole, as 【原告张某】 does with 张某. In 【张伟强之妻】
// the real name of another party is starred out, and the rest of the pseudonym remains.
it.each([
  [
    '原告张某诉被告张伟强，张某称还款。',
    { 张伟强: '【被告张某】', 张某: '【原告张某】' },
    '原告【原告张某】诉被告【被告张某】，【原告张某】称还款。',
  ],
  [
    '欧阳律师代理欧阳明月。',
    { 欧阳明月: '【原告欧阳某】', 欧阳: '【姓名001】' },
    '【姓名001】律师代理【原告欧阳某】。',
  ],
  // Its user has put a real name into it.
  [
    '原告张伟强诉被告李秀兰。',
    { 张伟强: '【原告】', 李秀兰: '【张伟强之妻】' },
    '原告【原告】诉被告【████之妻】。',
  ],
  [
    '原告张伟强诉被告李秀兰。',
    { 张伟强: '【甲【张伟强】】', 李秀兰: '【被告】' },
    '原告【甲【████】】诉被告【被告】。',
  ],
  ['【张伟强】诉李秀兰。', { 张伟强: '【原告】', 李秀兰: '【张伟强】' }, '【【原告】】诉【████】。'],
])('in %s pseudonyms stay whole unless they tell a name', async (text, names, written) => {
  const document = documentOf(text);
  // The alternation takes the first key that fits, so a row must list a longer name before its own
  // beginning. With 欧阳明月 first, the matches are 欧阳 at 0 and 欧阳明月 at 6; the other way round, 明月
  // would be left over.
  const places = text.matchAll(new RegExp(Object.keys(names).join('|'), 'g'));
  const matches = [...places].map(({ 0: original, index: start }) =>
    matchOf(text, original, {
      masked: new Map(Object.entries(names)).get(original),
      position: { start, end: start + original.length },
    }),
  );
  const { markdown } = await new MarkdownExporter().export(requestOf(document, { matches }));
  expect(markdown).toContain(written);
});

// Three runs differ in what file may be handed on: none while a text is reviewed and no masked
// file exists, then the masked file, then the source itself because nothing was reviewed.
it('gives a Word file to other converters only without its reviewed texts', async () => {
  const source = makeDocx({ body: ['甲方张三'] });
  const masked = makeDocx({ body: ['甲方某人'] });
  const seen: (Uint8Array | undefined)[] = [];
  const converter: MarkdownRenderer = {
    kind: 'markitdown',
    // Goes by the buffer alone, so the converter is passed over whenever the exporter withholds
    // the file.
    canRender: ({ sourceBuffer }) => sourceBuffer !== undefined,
    render({ sourceBuffer, sourceKind }) {
      seen.push(sourceBuffer);
      // The link and the picture are there to be removed: the expected Markdown keeps the word 乙方
      // without its target and nothing of the picture.
      const markdown = `甲方某人与[乙方](http://example.cn)签订本合同。![](a.png)\n\n本合同一式两份。`;
      const candidate = { markdown, pageNumbers: [1], nonBlankPageNumbers: [1], pageSpans: [], warnings: [] };
      return { renderer: 'markitdown', sourceKind, durationMs: 1, ...candidate };
    },
  };
  const run = (more: Partial<MarkdownExportRequest>) => {
    const word = { sourceKind: 'docx', sourceBuffer: source, ...more } as const;
    return new MarkdownExporter({ additionalRenderers: [converter] }).export(requestOf(CONTRACT, word));
  };
  expect(await run({})).toMatchObject({ success: true, renderer: 'canonical-v2' });
  expect(seen).toEqual([]);
  const converted = await run({ sanitizedSourceBuffer: masked });
  expect(converted).toMatchObject({ success: true, renderer: 'markitdown' });
  expect(converted.markdown?.trim()).toBe('甲方某人与乙方签订本合同。\n\n本合同一式两份。');
  await run({ matches: [] });
  // Both the order and the number of calls matter here: the first run must not have added an
  // entry.
  expect(seen).toEqual([masked, source]);
});

it.each([
  ['has lost', {}, '甲方某人'],
  ['still holds', { headers: { default: ['内部资料'] } }, '甲方某人\n\n内部资料'],
])('a copy begun beside the masking has no header that the masked file %s', async (_case, parts, written) => {
  const document = documentOf('甲方张三', '内部资料');
  // Marks the second line as a header, so its place in the copy depends on whether the masked file
  // has one.
  document.units[1].sourceRegion = 'header';
  const sanitizedSourceBuffer = makeDocx({ body: ['甲方某人'], ...parts });
  // The masked file arrives as a promise, as it does when copying starts before masking has ended.
  const maskedFile = Promise.resolve({ sanitizedSourceBuffer });
  const { markdown } = await new MarkdownExporter().export(
    requestOf(document, { sourceKind: 'docx', maskedFile }),
  );
  expect(markdown?.trim()).toBe(written);
});

it('a copy holds the lines of a picture that its file still shows, whatever was reviewed in the others', async () => {
  const path = 'word/media/image1.png';
  const document = documentOf('甲方李四', '货款结清', '电话张三');
  // The lines lie at 0–40, 100–140 and 200–240, and the crop ends at 130. The second line is cut
  // by 10 and still expected; the third, which holds the reviewed name, lies wholly outside.
  document.units.forEach((unit, at) => {
    const bbox = { x: 0, y: 100 * at, width: 90, height: 40 };
    unit.structure = { docx: { sourceImagePath: path, bbox } };
  });
  // The body contains none of the three lines, so they can't be accounted for by the text of the
  // file.
  const maskedFile = Promise.resolve({
    sanitizedSourceBuffer: makeDocx({ body: ['合同'] }),
    croppedPictures: [{ path, x: 0, y: 0, width: 90, height: 130 }],
  });
  const result = await new MarkdownExporter().export(requestOf(document, { sourceKind: 'docx', maskedFile }));
  expect(result).toMatchObject({ success: true, renderer: 'canonical-v2' });
  expect(result.markdown?.trim()).toBe('甲方李四\n\n货款结清');
});

it('takes a Word file as it was converted, with the masks that it has there, and tells when it could not', async () => {
  const document = documentOf('第一条 总则', '甲方张三', '签字');
  const convert = (markdown: string) => {
    const converter: MarkdownRenderer = {
      kind: 'markitdown',
      // Accepts every request, so the outcome depends on the returned Markdown and not on the
      // file, whose body is empty.
      canRender: () => true,
      render: ({ sourceKind }) => ({
        ...{ renderer: 'markitdown', sourceKind, markdown, durationMs: 1 },
        ...{ pageNumbers: [1], nonBlankPageNumbers: [1], pageSpans: [], warnings: [] },
      }),
    };
    return new MarkdownExporter({ additionalRenderers: [converter] }).export(
      requestOf(document, { sourceKind: 'docx', sanitizedSourceBuffer: makeDocx({ body: [] }) }),
    );
  };
  // The mask here is two stars, not the 某人 of the request, and 签字 has moved into a table cell; the
  // conversion must be accepted all the same.
  const converted = await convert('第一条 总则\n\n| 甲方\\*\\* | 签字 |\n| --- | --- |');
  expect(converted).toMatchObject({ success: true, renderer: 'markitdown' });
  // Without 签字 the conversion has lost content, so the canonical renderer takes over and the
  // report says that form was lost.
  expect(await convert('第一条 总则\n\n甲方\\*\\*')).toMatchObject({
    renderer: 'canonical-v2',
    report: { status: 'degraded', format: { status: 'simplified' } },
  });
});

it('a text that the user left readable may run over the end of a page', async () => {
  const address = '杭州市西湖区文三路188号';
  // The page number 1 stands between the two halves, so the search for the whole address finds it
  // in the last sentence. That one is masked, and the parted one must stay readable.
  const document = documentOfLines([
    { text: '住址：杭州市西湖区', y: 740 },
    { text: '1', x: 290, y: 800 },
    { text: '文三路188号。', page: 2 },
    `现住${address}。`,
    { text: '2', x: 290, y: 800 },
  ]);
  const matches = [matchOf(document.text, address, { type: 'address', masked: '某地' })];
  const { success, markdown } = await new MarkdownExporter().export(requestOf(document, { matches }));
  expect(success).toBe(true);
  expect(markdown).toMatch(/住址：.*杭州市西湖区.+文三路188号。.+现住某地。/s);
});

it('names the places that it could not find, and keeps what it has as a draft', async () => {
  const document = documentOf('甲方张三。', '乙方张三。');
  // Without a position, and with its coordinates flagged as unresolved, the match leaves just a
  // page number to go by.
  const lost = matchOf(document.text, '张三', { meta: { pdfRegionCoordinatesUnresolved: true } });
  const matches = [{ ...lost, id: 'm1', position: undefined as never, pageNumber: 1 }];
  // With expanded redaction forbidden, exportFlatPages stops after its first attempt instead of
  // masking more cautiously.
  const result = await new MarkdownExporter().export(
    requestOf(document, { matches, allowExpandedRedaction: false }),
  );
  expect(result).toMatchObject({
    success: false,
    report: { issueCode: 'MD-E101', failedChecks: ['privacy'] },
    reviewOperationIds: ['m1'],
    draftMarkdown: expect.stringContaining('乙方'),
    diagnostics: { unresolvedOperationIndexes: [0] },
  });
});

it.each([
  ['nondeterministic-output', 'MD-E107'],
  ['output-parse-failed', 'MD-E104'],
])('gives nothing out that reads differently at last: %s', async (code, issueCode) => {
  const report = { issues: [{ code, message: '' }] } as never;
  // Rendering and checks run as usual; only the last write fails, with the issue code of the row.
  vi.spyOn(MarkdownSourceWriter.prototype, 'write').mockReturnValue({ success: false, report });
  const result = await new MarkdownExporter().export(requestOf(CONTRACT));
  expect(result).toMatchObject({
    success: false,
    report: { issueCode },
    diagnostics: { finalizationIssueCodes: [code] },
  });
  // Stricter than expecting undefined: the key itself must be absent.
  expect(result).not.toHaveProperty('markdown');
});
