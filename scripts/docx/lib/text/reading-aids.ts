import { elementsTagged, removeElements, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { type PackageParts, treeOf } from '../package/package-parts.ts';
import { storyParts } from '../package/package-preparation.ts';

/** How a word is said stands above it, and spells out the name that was masked below. Detection doesn't read it. */
export class ReadingAids {
  /** The words below, as they were before any was masked. */
  readonly #words = new Map<XmlElement, string>();

  constructor(parts: PackageParts) {
    for (const part of storyParts(parts))
      for (const element of elementsTagged(treeOf(part), (tag) => tag === 'w:ruby'))
        this.#words.set(element, textOf(element, 'w:rubyBase'));
  }

  /** Also what is no pronunciation, but a text of its own. */
  removeTelling(): void {
    for (const [element, word] of this.#words) {
      const isTelling = /\p{Script=Han}|\d{4}/u.test(textOf(element, 'w:rt'));
      if (!isTelling && textOf(element, 'w:rubyBase') === word) continue;
      removeElements(element, ({ tag, parent }) => tag === 'w:t' && parent?.parent?.tag === 'w:rt');
    }
  }
}

function textOf(ruby: XmlElement, tag: string): string {
  let text = '';
  visitElements(ruby, (element) => {
    if (element.tag === 'w:t' && element.parent?.parent?.tag === tag) text += element.children.join('');
  });
  return text;
}
