// Reads the drawn pages in the order in which detection read the file.
import type { DrawnStory } from './alignment.ts';

interface PageStory extends DrawnStory {
  lines: Text[][];
}

export interface PageContent {
  stories: PageStory[];
  images: HTMLImageElement[];
}

export function readPageContent(wrapper: Element): PageContent {
  const images = [...wrapper.querySelectorAll<HTMLImageElement>('img[data-docx-image-path]')];
  return { stories: readStories(wrapper), images };
}

/** The part of the body that is already on the screen, and a length of document text that surely holds it. */
export function openingOf({ stories: [body], images }: PageContent): {
  content: PageContent;
  length: number;
} {
  const count = body.lines.findIndex(([node]) => node && !node.isConnected);
  const lines = count < 0 ? body.lines : body.lines.slice(0, count);
  const length = lines.flat().reduce((sum, node) => sum + node.length, 0) + 2 * lines.length;
  return { content: { stories: [{ ...body, lines }], images }, length };
}

function readStories(wrapper: Element): PageStory[] {
  const stories: PageStory[] = [{ region: 'body', key: '', lines: [] }];

  /** A text box stands in the middle of a paragraph, but is read after it. */
  function read(parent: Element, lines: Text[][], boxes?: Element[]): void {
    for (let node = parent.firstChild; node; node = node.nextSibling) {
      if (node instanceof Text) {
        if (boxes && node.length > 0) lines[lines.length - 1].push(node);
      } else if (node instanceof Element && !node.hasAttribute('data-docx-generated')) {
        readElement(node as HTMLElement, lines, boxes);
      }
    }
  }

  function readElement(element: HTMLElement, lines: Text[][], boxes?: Element[]): void {
    const name = element.localName;
    // A cell that is merged into the one above can still hold text.
    if (name === 'td' && element.style.display === 'none') return;
    if (name === 'br') lines.push([]);
    else if (name === 'p') {
      const own: Element[] = [];
      lines.push([]);
      read(element, lines, own);
      for (const textBox of own) read(textBox, lines);
    } else if (name === 'div' && element.dataset.docxTextBox && boxes) boxes.push(element);
    else if (name === 'div' && element.dataset.docxRegion) {
      const story: PageStory = {
        region: element.dataset.docxRegion,
        key: element.dataset.docxStory ?? '',
        lines: [],
      };
      stories.push(story);
      read(element, story.lines);
    } else read(element, lines, boxes);
  }

  read(wrapper, stories[0].lines);
  return stories;
}
