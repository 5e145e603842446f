// Looks at a mounted surface of the document review.
import type { Page } from 'puppeteer-core';
import { type Mounted, mount } from './mount.ts';

type Operations = Record<string, (...args: unknown[]) => unknown>;
/** Vue's development build leads from an element to its component. */
type SurfaceElement = Element & { __vueParentComponent: { exposed: Operations } };

/** In a box as high as the window, as on the screen. */
export async function mountSurface(path: string, props: Record<string, unknown>): Promise<Mounted> {
  const surface = await mount(path, { props, isShown: false });
  await surface.page.addStyleTag({ content: '#app { height: 100vh }' });
  await surface.show();
  return surface;
}

export function findingsOf(text: string, pattern: RegExp) {
  return [...text.matchAll(pattern)].map(({ 0: found, index }) => ({
    id: `at-${index}`,
    type: 'name_cn',
    text: found,
    startOffset: index,
    endOffset: index + found.length,
    meta: {},
  }));
}

/** The text under the marks of each finding, without blanks. */
export function markedTexts(page: Page): Promise<Record<string, string>> {
  return page.$$eval('mark', (marks) => {
    const texts: Record<string, string> = {};
    for (const { dataset, textContent } of marks) {
      texts[dataset.id!] = (texts[dataset.id!] ?? '') + textContent.replace(/\s/g, '');
    }
    return texts;
  });
}

export async function renderStates({ page }: Pick<Mounted, 'page'>): Promise<Map<string, string>> {
  const states = await page.$eval('.review-surface', (surface) => [
    ...((surface as SurfaceElement).__vueParentComponent.exposed.renderStates() as Map<string, string>),
  ]);
  return new Map(states);
}

export function callSurface(page: Page, name: string, ...args: unknown[]): Promise<unknown> {
  return page.$eval(
    '.review-surface',
    (surface, operation, values) =>
      (surface as SurfaceElement).__vueParentComponent.exposed[operation](...values),
    name,
    args,
  );
}

/** What the surface makes of a selection from the first place of one text to the end of the first place of another. */
export function selectText(page: Page, from: string, to: string): Promise<unknown> {
  return page.$eval(
    '.review-surface',
    (surface, first, last) => {
      const walker = document.createTreeWalker(surface, NodeFilter.SHOW_TEXT);
      const nodes: Text[] = [];
      while (walker.nextNode()) nodes.push(walker.currentNode as Text);
      const [start, end] = [first, last].map((text) => nodes.find(({ data }) => data.includes(text))!);
      const range = new Range();
      range.setStart(start, start.data.indexOf(first));
      range.setEnd(end, end.data.indexOf(last) + last.length);
      return (surface as SurfaceElement).__vueParentComponent.exposed.offsetsOfRange(range);
    },
    from,
    to,
  );
}
