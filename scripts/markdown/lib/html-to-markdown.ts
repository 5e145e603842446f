// Writes the HTML of a Word file as Markdown.
import { isElement, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { numberedItemOf, typedHeadingLevel, withLabel } from '#main/markdown/copy/layout/text-tests.ts';
import { nearest } from '#main/markdown/copy/source-pages/word-elements.ts';
import { escapeBlockText, escapeInlineText } from '#main/markdown/markdown-escapes.ts';
import { commentName, type Line, labelOf, linesOf, markdownText, plainText } from './inline-text.ts';
import { cellLines, tableMarkdown } from './table-markdown.ts';

/** "3." */
const LIST_NUMBER = /^(\d{1,9})\.$/;

export function htmlToMarkdown(body: XmlElement): string {
  const writer = new BlockWriter();
  writer.write(body);
  return writer.finish();
}

/**
 * Holds the state of one conversion, so each call of `htmlToMarkdown` needs a new one. Blocks are
 * added through `#add` alone, which keeps out empty ones and forgets the last list number.
 */
class BlockWriter {
  readonly #blocks: string[] = [];
  /** Of the list that the last block belongs to. */
  #lastNumber: number | undefined;

  write(parent: XmlElement): void {
    for (const element of parent.children.filter(isElement)) this.#writeBlock(element);
  }

  finish(): string {
    return this.#blocks.length > 0 ? `${this.#blocks.join('\n\n')}\n` : '';
  }

  /**
   * A `li` seen here is a footnote or endnote, since bullets are read inside their `ul`. Elements
   * with other names write nothing.
   */
  #writeBlock(element: XmlElement): void {
    const { name } = element;
    if (name === 'p') this.#writeParagraph(element);
    else if (/^h[1-6]$/.test(name)) this.#writeHeading(element, Number(name[1]));
    else if (name === 'ul') this.#add(listItems(element).join('\n'));
    else if (name === 'table') this.#writeTable(element);
    else if (name === 'li') this.#writeNote(element, element.attributes.value);
    else if (name === 'dd') this.#writeNote(element, commentName(Number(element.attributes.value)));
  }

  #add(markdown: string): void {
    if (!markdown) return;
    this.#blocks.push(markdown);
    this.#lastNumber = undefined;
  }

  #writeParagraph(element: XmlElement): void {
    const lines = linesOf(element);
    if (lines.length === 0) return;
    const label = labelOf(element);
    // Only a paragraph of one line can be a heading. The label counts as part of the text: "第一章"
    // and "总则" are tested together.
    const level = lines.length === 1 ? typedHeadingLevel(withLabel(label, plainText(lines[0]))) : undefined;
    if (level) {
      this.#writeHeading(element, level);
      return;
    }
    const [first, ...others] = lines;
    // A counted label rules out a typed number. One such as "1.1" doesn't match, so `number` is
    // undefined and the label is written as escaped text.
    const item = label ? { number: LIST_NUMBER.exec(label)?.[1], rest: first } : typedListItem(first);
    if (item?.number && this.#continuesList(Number(item.number))) {
      this.#add(`${item.number}. ${markdownText(item.rest)}`);
      // Must follow `#add`, which has just cleared it.
      this.#lastNumber = Number(item.number);
    } else this.#add(withLabel(escapeBlockText(label), markdownText(first)));
    for (const line of others) this.#add(markdownText(line));
  }

  /** Readers count the items of a list themselves, so a number that they would change stays text. */
  #continuesList(number: number): boolean {
    // After any other block a list may start at any number. After item 3 only 4 goes on, and a
    // second 3 stays text.
    return this.#lastNumber === undefined || number === this.#lastNumber + 1;
  }

  #writeHeading(element: XmlElement, level: number): void {
    // A heading has to fit on one line, so line breaks become blanks. Bold and strike marks are
    // dropped.
    const text = linesOf(element)
      .map((line) => markdownText(line.map((piece) => ({ ...piece, marks: '' }))))
      .join(' ');
    if (text) this.#add(`${'#'.repeat(level)} ${withLabel(escapeInlineText(labelOf(element)), text)}`);
  }

  /** A table of one cell is a frame around text. */
  #writeTable(element: XmlElement): void {
    const cells = nearest(element, 'td', 'th');
    // The content of the frame is written as ordinary blocks, so headings and lists in it survive.
    if (cells.length === 1) this.write(cells[0]);
    else if (cells.length > 1) this.#add(tableMarkdown(element));
  }

  #writeNote(note: XmlElement, name: string): void {
    // Four blanks make the further lines part of the note. Without them they would be paragraphs
    // of the body.
    this.#add(`[^${name}]: ${cellLines(note, markdownText).join('\n\n    ')}`);
  }
}

/** "1、甲方" */
function typedListItem([first, ...others]: Line): { number: string; rest: Line } | undefined {
  // Looks at the first piece only, so a number that is split between two formats isn't found.
  const item = numberedItemOf(first.text.trimStart());
  return item && { number: item.number, rest: [{ ...first, text: item.rest }, ...others] };
}

/** An item without text only leads to the list in it. */
function listItems(list: XmlElement): string[] {
  return nearest(list, 'li').flatMap((item) => {
    const inner = nearest(item, 'ul');
    // A copy without the inner lists, whose text would otherwise be repeated in this item.
    const own = { ...item, children: item.children.filter((child) => !inner.includes(child as XmlElement)) };
    const text = linesOf(own).map(markdownText).join(' ');
    const nested = inner.flatMap(listItems);
    // Each depth adds two blanks on the way out, so a third level ends up with four. Without own
    // text the inner lines move up a level, and no empty bullet is left.
    return text ? [`- ${text}`, ...nested.map((line) => `  ${line}`)] : nested;
  });
}
