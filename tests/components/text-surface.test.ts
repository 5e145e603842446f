import { describe, expect, it } from 'vitest';
import { anchorMatchesToMarkdownSource } from '#main/markdown/detection-mapping.ts';
import { MarkdownInputAdapter } from '#main/markdown/markdown-input-adapter.ts';
import {
  callSurface,
  findingsOf,
  markedTexts,
  mountSurface,
  renderStates,
  selectText,
} from '../helpers/surfaces.ts';

const SURFACE = 'views/document-review/text-surface/TextSurface.vue';

describe('the text surface', () => {
  it('shows a Markdown source with its tables, and in the preview without findings, links and embedded content', async () => {
    const source = [
      '# 原告张三',
      '见[张三的信](https://example.com/a)和[附件][1]。![照片](a.png)',
      '| 姓名 | 备注 |\n|---|---|\n| **张**三 | 甲&amp;乙方 |',
      '<script>alert(1)</script>',
      '[1]: https://example.com/b',
    ].join('\n\n');
    const parsed = new MarkdownInputAdapter().parse('合同.md', Buffer.from(source));
    const matches = findingsOf(parsed.scanText, /张三/g).map(
      ({ type, text, startOffset: start, endOffset: end }) => ({
        type,
        original: text,
        masked: '张*',
        confidence: 1,
        position: { start, end },
        meta: {},
      }),
    );
    const entities = anchorMatchesToMarkdownSource(parsed, matches).map(({ type, meta }, index) => {
      const { markdownSourceStart: startOffset, markdownSourceEnd: endOffset } = meta as Record<
        string,
        number
      >;
      return { id: `e${index}`, type, text: '张三', startOffset, endOffset, meta };
    });
    const surface = await mountSurface(SURFACE, {
      documentText: source,
      sidecar: parsed.sidecar,
      entities,
      searchHits: [{ start: source.indexOf('备注'), end: source.indexOf('备注') + 2 }],
    });
    const { page } = surface;
    expect(await markedTexts(page)).toEqual({ e0: '张三', e1: '张三', e2: '张三' });
    expect(await page.evaluate(() => CSS.highlights.get('doc-search')?.size)).toBe(1);
    expect(await selectText(page, '甲', '方')).toMatchObject({
      start: source.indexOf('甲'),
      end: source.indexOf('乙方') + 2,
      text: '甲&乙方',
    });
    expect(await selectText(page, '姓名', '备注')).toBeNull();

    const replacements = new Map(entities.map(({ id }) => [id, { text: '张*', pseudonym: false }]));
    await surface.setProps({ preview: { replacements, fullStars: false } });
    const shown = await page.$eval('.document-text', ({ textContent }) => textContent.replace(/\s/g, ''));
    expect(shown).toBe('#原告张*见张*的信和附件。姓名备注张*甲&乙方');
  });

  it('draws only a window of a long text, and still reaches and reports every finding', async () => {
    const documentText = Array.from(
      { length: 6000 },
      (_, line) => `第${line}条 ${'经审理查明，'.repeat(line % 20)}张三`,
    ).join('\n');
    const entities = findingsOf(documentText, /张三/g);
    const surface = await mountSurface(SURFACE, { documentText, entities, zoom: 1.2 });
    const { page } = surface;
    expect((await page.$$('mark')).length).toBeLessThan(300);
    expect([...(await renderStates(surface)).values()].filter((state) => state === 'resolved')).toHaveLength(
      6000,
    );
    for (const { id, startOffset } of [entities[5000], entities[2500], entities[5999]]) {
      expect(await callSurface(page, 'scrollToEntity', id)).toBe(true);
      expect(await (await page.$(`[data-id="${id}"]`))!.isIntersectingViewport()).toBe(true);
      expect(startOffset - Number(await callSurface(page, 'firstVisibleOffset'))).toSatisfy(
        (gap: number) => gap > 0 && gap < 2000,
      );
    }
  });
});
