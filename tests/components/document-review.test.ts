/*
 * Drives the document review screen in a browser page, as a reviewer would with mouse and
 * keyboard, and checks the marks, the preview and the findings handed out. The tests write or read
 * a document text, let detect find known values in it, mount the container through open, then
 * combine user input with calls to the functions the component exposes. complete ends a review and
 * returns the surviving findings in text order, ready to compare with the preview or to pass to
 * the Markdown writer. The page reacts asynchronously, so many checks poll until marks or text
 * have settled.
 */
import type { Page } from 'puppeteer-core';
import { describe, expect, it } from 'vitest';
import { anchorMatchesToMarkdownSource } from '#main/markdown/detection-mapping.ts';
import { MarkdownInputAdapter } from '#main/markdown/markdown-input-adapter.ts';
import { MarkdownSourceWriter } from '#main/markdown/markdown-source-writer.ts';
import { readDocxContents } from '#main/office/reading/docx-contents.ts';
import { assembleScannedText } from '#main/office/reading/scanned-text.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { RenderDiagnostics } from '#renderer/review/screen/render-diagnostics.ts';
import type {
  DocumentReviewHandle,
  MarkdownReviewDraft,
} from '#renderer/views/document-review/review-contract.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { bold, footnoteMark, makeDocx, paragraph, table } from '../helpers/documents/docx-fixtures.ts';
import type { Mounted } from '../helpers/mount.ts';
import { mountSurface } from '../helpers/surfaces.ts';

/**
 * detect finds only these texts. 王小明, 李四 and 赵六 occur in the documents but not here, so they
 * become findings only when a test adds them through the screen.
 */
const TYPES: Record<string, string> = {
  张三: 'name_cn',
  杭州云帆科技有限公司: 'org_name',
  杭州市西湖区人民法院: 'org_name',
  '13800138000': 'phone',
  '128,000元': 'contract_amount',
  'zhang@example.com': 'email',
};

/**
 * A literal search for the keys above, with one match per place, so a name that occurs twice gives
 * two matches. Offsets refer to the text passed in; for Markdown that is the scan text, and the
 * matches have to be anchored to the source afterwards.
 */
function detect(text: string): PIIMatch[] {
  return [...findPatternMatches(text, Object.keys(TYPES)).values()].flat().map(({ pattern, start, end }) => ({
    type: TYPES[pattern],
    original: pattern,
    masked: generateMaskedText(TYPES[pattern], pattern),
    position: { start, end },
    confidence: 0.9,
    meta: {},
  }));
}

const open = (props: Record<string, unknown>) =>
  mountSurface('views/document-review/ReviewModeContainer.vue', props);

/**
 * Reaches the exposed functions through the component instance that Vue keeps on the root element.
 * The call runs inside the page, so arguments and result cross as serialized copies; functions and
 * shared references do not survive the trip.
 */
function call(page: Page, name: keyof DocumentReviewHandle, ...args: unknown[]): Promise<unknown> {
  type Root = Element & {
    __vueParentComponent: { exposed: Record<string, (...args: unknown[]) => unknown> };
  };
  return page.$eval(
    '.review-mode-container',
    (root, operation, values) => (root as Root).__vueParentComponent.exposed[operation](...values),
    name,
    args,
  );
}

const press = (page: Page, label: string) => page.locator(`button::-p-text(${label})`).click();
/**
 * Joined in document order, so a single string shows which marks exist, how often, and in what
 * sequence.
 */
const marks = (page: Page) =>
  page.$$eval('.highlight', (all) => all.map((mark) => mark.textContent).join('|'));
const shownText = (page: Page) => page.$eval('.review-surface', (surface) => surface.textContent);

/** Drags the mouse from the first place of one text to the end of the first place of another. */
async function drag(page: Page, from: string, to = from): Promise<void> {
  // Each text has to lie within one text node, because the lookup goes node by node. A name split
  // by bold text must be dragged from its first piece to its last, as 王 to 小明 in the Markdown
  // test.
  const [start, end] = await page.$eval(
    '.review-surface',
    (surface, texts) => {
      const walker = document.createTreeWalker(surface, NodeFilter.SHOW_TEXT);
      const nodes: Text[] = [];
      while (walker.nextNode()) nodes.push(walker.currentNode as Text);
      return texts.map((text) => {
        const node = nodes.find(({ data }) => data.includes(text))!;
        const range = new Range();
        range.setStart(node, node.data.indexOf(text));
        range.setEnd(node, node.data.indexOf(text) + text.length);
        const { left, right, top, height } = range.getBoundingClientRect();
        return { left, right, y: top + height / 2 };
      });
    },
    [from, to],
  );
  // One pixel inside the outer edges keeps press and release on the first and last character
  // instead of on the border with their neighbours.
  await page.mouse.move(start.left + 1, start.y);
  await page.mouse.down();
  await page.mouse.move(end.right - 1, end.y, { steps: 3 });
  await page.mouse.up();
  // Returning before the menu is up would let the next key or click run ahead of the selection.
  await page.waitForSelector('.selection-menu');
}

/** What leaves when the review ends now. */
async function complete({ page, emitted }: Mounted): Promise<ReviewEntity[]> {
  // Counted beforehand, so a test can complete its review several times and each call still proves
  // exactly one new event.
  const count = (await emitted('review-complete')).length;
  await call(page, 'triggerConfirm');
  expect(await emitted('review-complete')).toHaveLength(count + 1);
  const { entities } = (await call(page, 'getReviewDraft')) as { entities: ReviewEntity[] };
  // The draft can hold deleted findings under a flag, so they are dropped here. Sorting makes the
  // result independent of the order in which findings were added.
  return entities.filter(({ deleted }) => !deleted).sort((a, b) => a.startOffset - b.startOffset);
}

describe('the review screen', () => {
  it('takes the decisions about a Word file from mouse and keyboard, and hands out what the preview shows', async () => {
    const docxBuffer = makeDocx({
      body: [
        paragraph(bold('杭州市西湖区人民法院')),
        paragraph('原告：张三，电话13800138000。', footnoteMark(1)),
        '被告：杭州云帆科技有限公司，法定代表人王小明。',
        table(['收款人', '张三'], ['金额', '128,000元']),
      ],
      footnotes: ['证人李四在场。'],
    });
    // Scanned from the same file that the preview draws, table and footnote included. Detected
    // offsets can land on the right characters only if both agree on this text.
    const documentText = assembleScannedText({
      ...(await readDocxContents(docxBuffer)).blocks,
      images: '',
    }).text;
    const review = await open({
      fileName: '民事判决书.docx',
      docxBuffer,
      documentText,
      detectedEntities: detect(documentText),
    });
    const { page } = review;
    await expect.poll(() => marks(page)).toContain('128,000元');
    // Opening a review alone must not count as a change to it.
    expect(await review.emitted('review-state-change')).toEqual([]);
    const signatures = [await call(page, 'getReviewStateSignature')];
    signatures.push(await call(page, 'getReviewStateSignature'));

    await page.locator('.highlight::-p-text(13800138000)').click({ button: 'right' });
    await press(page, '删除此处');
    signatures.push(await call(page, 'getReviewStateSignature'));
    // indexOf turns each signature into the place of its first equal. Two reads without a change
    // give 0 and 0; the read after the deletion differs from both and gives its own index, 2.
    expect(signatures.map((signature) => signatures.indexOf(signature))).toEqual([0, 0, 2]);
    const { source, diagnostics } = (await call(page, 'getRenderDiagnostics')) as RenderDiagnostics;
    expect([source, diagnostics.map(({ renderedTextLength }) => renderedTextLength)]).toEqual([
      'docx-preview',
      diagnostics.map(({ signature }) => signature.split('|')[1].length),
    ]);
    // 王小明 is added from the selection, and 李四, who stands only in the footnote, by typing. Both
    // appear in the marks polled below.
    await drag(page, '王小明');
    await page.keyboard.press('n');
    await press(page, '补录');
    await page.keyboard.type('李四');
    await page.keyboard.press('Enter');
    // Only the clicked court may disappear, although Delete arrives five times before it is
    // released; the marks after it must all still be in the list below.
    await page.locator('.highlight::-p-text(杭州市西湖区人民法院)').click();
    // Held down, it repeats.
    for (let times = 0; times < 5; times++) await page.keyboard.down('Delete');
    await page.keyboard.up('Delete');
    await expect.poll(() => marks(page)).toBe('张三|杭州云帆科技有限公司|王小明|张三|128,000元|李四');

    await page.keyboard.down('Control');
    await page.locator('.highlight::-p-text(王小明)').click();
    await page.keyboard.up('Control');
    await page.keyboard.press('Delete');
    await expect.poll(() => marks(page)).not.toContain('王小明');
    // Undo brings 王小明 back. The text typed after Ctrl+F contains a d, the key that removes a
    // clicked finding in the Markdown test, followed by a Backspace.
    await page.keyboard.down('Control');
    await page.keyboard.press('z');
    await page.keyboard.press('f');
    await page.keyboard.up('Control');
    await expect.poll(() => marks(page)).toContain('王小明');
    await page.keyboard.type('张三d');
    await page.keyboard.press('Backspace');
    await page.keyboard.press('Escape');

    await call(page, 'setPreviewMode', true);
    await expect.poll(() => shownText(page)).not.toContain('张三');
    const confirmedEntities = await complete(review);
    // The footnote follows the body in the scanned text, so its finding sorts last.
    expect(confirmedEntities.at(-1)).toMatchObject({ text: '李四', meta: { region: 'footnote', noteId: 1 } });
    // Masks in page order must equal the masks handed out in text order. A finding that is
    // missing, left over or out of place on either side breaks the equality.
    expect(await page.$$eval('.preview-mask', (all) => all.map((mask) => mask.textContent))).toEqual(
      confirmedEntities.map(({ masked }) => masked),
    );

    await page.locator('::-p-text(假名脱敏)').click();
    await expect.poll(() => shownText(page)).toContain('【');
  });

  it('keeps a selected text marked while findings arrive in its paragraph', async () => {
    const documentText = '被告：法定代表人王小明，与张三同去。';
    const [found] = detect(documentText);
    // The buffer begins like a zip archive but is none, so the screen falls back to the plain text
    // under the safe-mode banner.
    const { page, setProps } = await open({
      fileName: '笔录.docx',
      docxBuffer: Buffer.from('PK, but no archive'),
      documentText,
      detectedEntities: [found],
    });
    await page.waitForSelector('.docx-safe-mode-banner');
    await expect.poll(() => marks(page)).toBe('张三');
    await drag(page, '王小明', '张三');
    // 法定 lies at 3 to 5, ahead of 王小明 at 8 in the same paragraph, so drawing its mark changes the
    // very paragraph that holds the selection.
    const position = { start: documentText.indexOf('法定'), end: documentText.indexOf('代表人') };
    await setProps({ detectedEntities: [found, { ...found, original: '法定', position }] });
    const marked = () =>
      page.evaluate(() => {
        // The type of a highlight's entries promises boundaries but no text, so each is copied
        // into a Range, which can be turned into a string.
        const ranges = Array.from(CSS.highlights.get('missed-candidate') ?? [], (place) => {
          const range = new Range();
          range.setStart(place.startContainer, place.startOffset);
          range.setEnd(place.endContainer, place.endOffset);
          return range;
        });
        // Either the selection or the highlight may hold the text. If both did, it would read
        // double and the comparison would fail.
        return [getSelection(), ...ranges].join('');
      });
    await expect.poll(marked).toBe('王小明，与张三');
  });

  it('reviews a Word file that cannot be drawn on its text, and leads through the places that were missed', async () => {
    const documentText = '原告张三诉王小明。\n王小明未到庭，王小明的电话13800138000。\n[脚注] 王小明';
    const review = await open({
      fileName: '起诉状.docx',
      docxBuffer: Buffer.from('PK, but no archive'),
      documentText,
      detectedEntities: detect(documentText),
    });
    const { page } = review;
    await page.waitForSelector('.docx-safe-mode-banner');
    await expect.poll(() => marks(page)).toBe('张三|13800138000');
    // Asking for the drawn preview again with the same buffer has to end at the banner once more,
    // with the marks still usable.
    await press(page, '恢复高保真预览');
    await page.waitForSelector('.docx-safe-mode-banner');
    await page.locator('.highlight::-p-text(13800138000)').click({ button: 'right' });
    await press(page, '删除此处');

    const missed = { text: '王小明', type: 'name_cn' };
    expect(await call(page, 'showProjectMissedCandidate', missed)).toBe(true);
    // 王小明 stands at 5, 10, 17 and 41. These clicks accept the first, close the second and accept
    // the last two, each leading on to the next place. Together with 张三 at 2 that gives the final
    // offsets; the phone number at 23 was deleted above.
    for (const answer of ['.actions > button', '.close', '.actions > button', '.actions > button'])
      await page.locator(`.selection-menu--missed ${answer}`).click();
    await page.waitForSelector('.selection-menu', { hidden: true });
    // The place closed at 10 is not offered again, so nothing is left to lead to.
    expect(await call(page, 'showProjectMissedCandidate', missed)).toBe(false);
    const confirmedEntities = await complete(review);
    expect(confirmedEntities.map(({ startOffset }) => startOffset)).toEqual([2, 5, 17, 41]);
  });

  it('gives the Markdown writer what it needs to write the preview', async () => {
    const source =
      '# 备忘\n\n张**三**与王**小明**签约，邮箱 zhang@example.com 。\n\n![照片](a.png)\n\n| 姓名 | 电话 |\n| - | - |\n| 赵六 | 13800138000 |\n';
    // Bold marks split both names in the source, so 张三 can be found only in the scan text.
    // Anchoring then ties the matches to their places in the source.
    const parsed = new MarkdownInputAdapter().parse('备忘.md', Buffer.from(source));
    const review = await open({
      fileName: '备忘.MARKDOWN',
      documentKind: 'markdown',
      documentText: source,
      markdownSourceSidecar: parsed.sidecar,
      detectedEntities: anchorMatchesToMarkdownSource(parsed, detect(parsed.scanText)),
    });
    const { page } = review;
    await page.locator('::-p-aria(元素删除)').click();
    await page.waitForSelector('small::-p-text(Markdown 文档暂不支持)');
    expect(await page.$$('[aria-label=元素删除] input:enabled')).toEqual([]);
    await page.keyboard.press('Escape');
    await drag(page, '王', '小明');
    await press(page, '此处添加');
    await drag(page, '赵六');
    await press(page, '本文档全部添加');
    await page.locator('.highlight::-p-text(zhang@example.com)').click();

    const draft = (await call(page, 'getReviewDraft')) as MarkdownReviewDraft;
    expect(draft).toMatchObject({
      pseudonymTableName: '备忘_假名表',
      blockerDecisions: [{ action: 'remove' }],
    });
    // A draft applied to the review it came from must read back with the same content.
    await call(page, 'applyReviewDraft', draft);
    expect(await call(page, 'getReviewDraft')).toMatchObject(draft);

    const confirmedEntities = await complete(review);
    // The mail address stands once in the source but counts as two findings here.
    expect(confirmedEntities.map(({ text }) => text)).toEqual([
      '张三',
      '王小明',
      'zhang@example.com',
      'zhang@example.com',
      '赵六',
      '13800138000',
    ]);
    // The writer receives the findings' offsets as scan offsets, together with their region, so a
    // finding without a region or a mask could not be written.
    const written = new MarkdownSourceWriter().write({
      ...parsed,
      operations: confirmedEntities.map(({ id, text, masked, startOffset, endOffset, region, type }) => ({
        operationId: id,
        original: text,
        replacement: masked!,
        scanStart: startOffset,
        scanEnd: endOffset,
        region: region!,
        entityType: type,
      })),
    });
    // The pattern asks for 小明 because bold marks separate it from 王 in the source; the full name
    // would be absent even if nothing had been replaced.
    expect(written).toMatchObject({
      success: true,
      source: expect.not.stringMatching(/小明|赵六|zhang@|13800138000/),
    });

    // One click and one d must remove both findings of the address, even though this review has
    // already been completed once.
    await page.locator('.highlight::-p-text(zhang@example.com)').click();
    await page.keyboard.press('d');
    expect((await complete(review)).filter(({ type }) => type === 'email')).toEqual([]);
  });
});

it('says in the full-text check that pictures which were not read are not counted', async () => {
  const documentText = '原告张三。';
  const { page } = await open({
    fileName: '判决.docx',
    documentText,
    detectedEntities: detect(documentText),
    docxImageOcr: { count: 2, recognized: false },
  });
  // The type row is clicked first to bring up the group row, whose context menu holds the
  // full-text check.
  await page.locator('.tree-row.type').click();
  await page.locator('.tree-row.group').click({ button: 'right' });
  await press(page, '全文检查');
  const audit = await page.waitForSelector('.audit');
  expect(await audit?.evaluate(({ textContent }) => textContent)).toContain('含2张图片，尚未执行图片识别');
});
