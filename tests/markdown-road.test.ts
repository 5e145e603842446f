// Markdown as lawyers get it from other programs: found, masked and written back, and still the document that it was.
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Nodes } from 'mdast';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DesensitizationProgressEvent, DetectOnlyResult } from '#bridge/contract/detection.ts';
import { parseSyntaxTree, plainTextOf } from '#main/markdown/syntax-tree.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { startTestApp, type TestApp } from './app.ts';
import { type ExpectedFinding, readMarked } from './documents/corpus.ts';

/**
 * Each document in this folder goes through the running application: its text is written to a
 * temporary folder, registered and scanned inside the page, and completed with the expected
 * findings that detection did not report. The same matches are then applied once for each way of
 * masking. Each output must hold none of the expected texts, have the same outline of blocks as
 * the source, and keep the untouched lines in their order. One application and one folder serve
 * all tests, so an output's name carries both the mask form and the file name.
 */
const DOCUMENTS = join(import.meta.dirname, 'documents', 'markdown');
/** What the user may put in the place of a finding. */
const MASKS: Record<string, (match: PIIMatch, index: number) => string> = {
  // Matches added by addMissing have an empty mask and get the fallback here: 张建国 becomes 张**.
  default: ({ masked, original }) => masked || `${original[0]}**`,
  stars: ({ original }) => '*'.repeat(original.length),
  tokens: (_match, index) => `【信息${String(index + 1).padStart(3, '0')}】`,
};
const WITHOUT_TEXT: ReadonlySet<string> = new Set(['html', 'image', 'definition']);
const LEAVES: ReadonlySet<string> = new Set(['paragraph', 'heading', 'tableCell']);
/** Links, pictures and tags go with every export. */
const REMOVED = /[<[\]]|https?:|www\.|@/;

let app: TestApp;
let folder: string;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'markdown-road-'));
  app = await startTestApp();
});

afterAll(async () => {
  await app?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

async function detect(fileName: string, content: string) {
  const filePath = join(folder, fileName);
  writeFileSync(filePath, content);
  // This callback runs in the page, so it sees nothing of the test's scope: the path goes in as an
  // argument, and only plain data comes back.
  return app.page.evaluate(async (path) => {
    const { desensitization } = window.pelno!;
    const events: DesensitizationProgressEvent[] = [];
    // Listening starts before the source is registered, so that events of the first steps are
    // collected too.
    const stop = desensitization.onProgress((_event, payload) => events.push(payload));
    const registered = await desensitization.registerSource({ filePath: path });
    if (!registered.success) throw new Error(registered.error);
    const { sourceRef } = registered;
    const result = (await desensitization.detectOnly({ sourceRef, enabledRules: [] })) as DetectOnlyResult;
    stop();
    if (!result.success) throw new Error(result.error);
    return { sourceRef, result, events: events.map(({ type }) => type) };
  }, filePath);
}

/** What the user marks by hand because it was not found. */
function addMissing(
  { matches, originalText = '' }: DetectOnlyResult,
  expected: ExpectedFinding[],
): PIIMatch[] {
  // A copy, so the detection result stays as it was. Additions go into the list that the overlap
  // check reads, so a later expected text cannot be laid over an earlier addition.
  const all = [...matches];
  for (const { type, text } of expected) {
    const original = text.replaceAll('\\', '');
    for (
      let start = originalText.indexOf(original);
      start >= 0;
      start = originalText.indexOf(original, start + 1)
    ) {
      const end = start + original.length;
      // Ends are exclusive: beside a match at 3 to 6, a text at 6 to 8 only touches and is added,
      // while one at 5 to 8 overlaps and is skipped. The search goes on either way.
      if (all.some(({ position }) => position.start < end && position.end > start)) continue;
      all.push({ type, original, masked: '', position: { start, end }, confidence: 1, meta: {} });
    }
  }
  return all;
}

/** <summary>…</summary> leaves its text. */
const HTML_TEXT = /^(?!.*<table).*>\s*[^\s<]/s;
/**
 * A tag counts as text when something other than a blank or a tag follows a ">". So
 * <summary>Fall</summary> stays and a lone <br> is left out, as is any HTML with "<table" in it.
 */
const isLeftOut = (node: Nodes) =>
  WITHOUT_TEXT.has(node.type) && !(node.type === 'html' && HTML_TEXT.test(node.value));

/** The blocks of a document, without those that only hold what an export removes. */
function outline(node: Nodes): string {
  if (isLeftOut(node)) return '';
  // The text of such a block stands in the output without its tags, as a paragraph, so both must
  // give the same outline.
  if (node.type === 'html') return 'paragraph()';
  if (!('children' in node)) return node.type;
  const children = node.children.filter((child) => !isLeftOut(child));
  if (node.type === 'paragraph' && !children.some((child) => plainTextOf(child).trim())) return '';
  const depth = node.type === 'heading' ? node.depth : '';
  // Leaves are written without their content, because masking may change the text in them but not
  // the nesting: a list of two gives list(listItem(paragraph()),listItem(paragraph())). Empty
  // strings are dropped, so a removed block leaves no stray comma.
  return `${node.type}${depth}(${LEAVES.has(node.type) ? '' : children.map(outline).filter(Boolean).join()})`;
}

/** Lines of the source that should stand in the output and don't, or not in their order. */
function missingLines(source: string, output: string, matches: readonly PIIMatch[]): string[] {
  const lines = output.split('\n');
  let next = 0;
  return source.split('\n').filter((line) => {
    // An original can hold the real no-break space where the source has the entity. The changed
    // text serves only this check; the search below takes the line as written.
    const text = line.replaceAll('&nbsp;', '\u00a0');
    if (REMOVED.test(line) || matches.some(({ original }) => text.includes(original))) return false;
    const found = lines.indexOf(line, next);
    // Searching from behind the last hit enforces the order. With source A, B, C and output A, C,
    // B, B is found at 2, and C, sought from 3 on, is reported. A line that is not found leaves
    // the position alone, so it does not drag the next ones with it.
    if (found >= 0) next = found + 1;
    return found < 0;
  });
}

test.each(readdirSync(DOCUMENTS))('%s is masked and stays what it was', async (fileName) => {
  const { text: source, expected } = readMarked(fileName, readFileSync(join(DOCUMENTS, fileName), 'utf8'));
  const { sourceRef, result, events } = await detect(fileName, source);
  expect(events).toEqual(expect.arrayContaining(['start', 'markdown-source-ready', 'done']));
  const reviewed = addMissing(result, expected);
  // Both spellings, with and without the backslashes of Markdown, would give the text away.
  const secrets = expected.flatMap(({ text }) => [text, text.replaceAll('\\', '')]);
  for (const [form, mask] of Object.entries(MASKS)) {
    const outputPath = join(folder, `${form}-${fileName}`);
    const matches = reviewed.map((match, index) => ({ ...match, masked: mask(match, index) }));
    const answer = await app.page.evaluate((request) => window.pelno!.desensitization.apply(request), {
      sourceRef,
      matches,
      outputPath,
      markdownScanTextSha256: result.markdownSourceSidecar!.scanTextSha256,
    });
    expect(answer, form).toMatchObject({ success: true, result: { markdownReport: { status: 'success' } } });
    const output = readFileSync(outputPath, 'utf8');
    expect(
      secrets.filter((text) => output.includes(text)),
      form,
    ).toEqual([]);
    expect(outline(parseSyntaxTree(output)), form).toBe(outline(parseSyntaxTree(source)));
    expect(missingLines(source, output, matches), form).toEqual([]);
  }
});
