// The paragraphs of one package part that holds text: the body, a header, the notes, the comments.
import {
  localAttribute,
  localName,
  readXml,
  type XmlAttributes,
  type XmlListener,
} from '#main/base/xml/xml-reader.ts';
import { normalizeDocxText } from './text-form.ts';

export interface StoryNote {
  id?: number;
  /** In lower case; "separator" and the like draw lines and hold no text of the author. */
  type?: string;
}

export interface StoryParagraph {
  /** As written, with tabs and line breaks. */
  text: string;
  inTable: boolean;
  /** Number of the text box in the part, from 1. */
  textbox?: number;
  /** The footnote, endnote or comment that it belongs to. */
  note?: StoryNote;
}

interface OpenParagraph extends StoryParagraph {
  /** How many alternative drawings were open when it began. */
  alternativeDepth: number;
  /** A revision took away its break, so that its text runs on in the paragraph right behind it. */
  runsOn?: boolean;
}

/** A drawing in its modern form and in older copies for programs that can't show it. */
interface Alternatives {
  readingCopy: boolean;
  paragraphs: Set<string>;
  hasInlineText: boolean;
}

const NOTE_ELEMENTS: ReadonlySet<string> = new Set(['footnote', 'endnote', 'comment']);
/** What a revision took away, and the reading aid above a word, which would stand between its characters. */
const UNREAD_ELEMENTS: ReadonlySet<string> = new Set(['del', 'moveFrom', 'rt']);
const CHARACTER_OF_RUN_ELEMENT: ReadonlyMap<string, string> = new Map([
  ['tab', '\t'],
  ['ptab', '\t'],
  ['br', '\n'],
  ['cr', '\n'],
  ['noBreakHyphen', '-'],
]);

/**
 * Reads the paragraphs in document order; those of a text box follow the paragraph that it is anchored in.
 * A strict reading fails at the first fault of the XML, any other takes what can be read.
 */
export function readStory(xml: string, { strict = false } = {}): StoryParagraph[] {
  const reader = new StoryReader();
  readXml(xml, reader, { lenient: !strict });
  return reader.finish();
}

class StoryReader implements XmlListener {
  readonly #paragraphs: StoryParagraph[] = [];
  readonly #dropped = new Set<StoryParagraph>();
  readonly #elements: string[] = [];
  readonly #open: OpenParagraph[] = [];
  readonly #alternatives: Alternatives[] = [];
  /** Closed just now, and to go on with the next paragraph. */
  #unfinished: OpenParagraph | undefined;
  #unreadDepth = 0;
  #tableDepth = 0;
  #textboxDepth = 0;
  #textboxCount = 0;
  #note: StoryNote | undefined;

  open(tag: string, attributes: XmlAttributes): void {
    const name = localName(tag);
    const parent = this.#elements[this.#elements.length - 1];
    const unfinished = this.#unfinished;
    this.#unfinished = undefined;
    if (parent === 'rPr' || parent === 'pPr') this.#noteBreak(name);
    this.#elements.push(name);
    if (UNREAD_ELEMENTS.has(name)) this.#unreadDepth++;
    else if (name === 'p' && unfinished) this.#resume(unfinished);
    else if (name === 'p') this.#begin();
    else if (name === 'tbl') this.#tableDepth++;
    else if (name === 'txbxContent') {
      if (this.#textboxDepth++ === 0) this.#textboxCount++;
    } else if (name === 'AlternateContent') {
      this.#alternatives.push({ readingCopy: false, paragraphs: new Set(), hasInlineText: false });
    } else if (NOTE_ELEMENTS.has(name)) {
      const id = localAttribute(attributes, 'id');
      this.#note = {
        ...(id !== undefined && /^-?\d+$/.test(id) && { id: Number(id) }),
        type: localAttribute(attributes, 'type')?.toLowerCase(),
      };
    } else if (parent === 'r') {
      // A tab stop of the paragraph's format has the same name as the character.
      const character = CHARACTER_OF_RUN_ELEMENT.get(name);
      if (character) this.#append(character);
    }
  }

  close(tag: string): void {
    const name = localName(tag);
    this.#unfinished = undefined;
    this.#elements.pop();
    if (UNREAD_ELEMENTS.has(name)) this.#unreadDepth--;
    else if (name === 'p') this.#end();
    else if (name === 'tbl') this.#tableDepth--;
    else if (name === 'txbxContent') this.#textboxDepth--;
    else if (name === 'AlternateContent') this.#alternatives.pop();
    else if (NOTE_ELEMENTS.has(name)) this.#note = undefined;
    else if (name === 'Choice' || name === 'Fallback') {
      const alternatives = this.#alternatives[this.#alternatives.length - 1];
      if (alternatives) alternatives.readingCopy = true;
    }
  }

  text(text: string): void {
    this.#unfinished = undefined;
    if (this.#elements[this.#elements.length - 1] === 't') this.#append(text);
  }

  finish(): StoryParagraph[] {
    while (this.#open.length > 0) this.#end();
    return this.#paragraphs.filter((paragraph) => !this.#dropped.has(paragraph));
  }

  #begin(): void {
    const paragraph: OpenParagraph = {
      text: '',
      inTable: this.#tableDepth > 0,
      ...(this.#textboxDepth > 0 && { textbox: this.#textboxCount }),
      ...(this.#note && { note: this.#note }),
      alternativeDepth: this.#alternatives.length,
    };
    this.#open.push(paragraph);
    this.#paragraphs.push(paragraph);
  }

  /** Whether the break of the paragraph stays is said in its properties; that of a section always does. */
  #noteBreak(name: string): void {
    const paragraph = this.#open[this.#open.length - 1];
    if (!paragraph) return;
    const isOfBreak = this.#elements[this.#elements.length - 2] === 'pPr';
    if (isOfBreak && (name === 'del' || name === 'moveFrom')) paragraph.runsOn = true;
    else if (name === 'sectPr') paragraph.runsOn = false;
  }

  #resume(paragraph: OpenParagraph): void {
    paragraph.runsOn = false;
    this.#dropped.delete(paragraph);
    this.#open.push(paragraph);
  }

  #append(text: string): void {
    if (this.#unreadDepth > 0) return;
    // A fragment can begin inside a paragraph.
    if (this.#open.length === 0) this.#begin();
    const paragraph = this.#open[this.#open.length - 1];
    for (const alternatives of this.#alternatives.slice(paragraph.alternativeDepth)) {
      if (!alternatives.readingCopy) alternatives.hasInlineText = true;
      else if (alternatives.hasInlineText) return;
    }
    paragraph.text += text;
  }

  /** A copy of a text box can differ from the modern form; only what it repeats is left out. */
  #end(): void {
    const paragraph = this.#open.pop();
    if (!paragraph) return;
    if (paragraph.runsOn) this.#unfinished = paragraph;
    for (const { readingCopy, paragraphs } of this.#alternatives.slice(0, paragraph.alternativeDepth)) {
      if (!readingCopy) paragraphs.add(paragraph.text);
      else if (paragraphs.has(paragraph.text)) this.#dropped.add(paragraph);
    }
  }
}

/** A tab or several blanks: what sets a firm's name apart from the title beside it. */
function isWideGap(gap: string): boolean {
  return gap.length > 2 || gap.includes('\t');
}

/**
 * Paragraphs as one line. What stands apart is normalised for itself, so that a blank stays between; a single
 * character before or after a gap belongs to a word that is spread out: 张　　　三
 */
export function joinParagraphs(paragraphs: readonly StoryParagraph[]): string {
  return paragraphs
    .map(({ text }) => text.replace(/(?<=\S\S)\s+(?=\S\S)/g, (gap) => (isWideGap(gap) ? '\n' : gap)))
    .flatMap((text) => normalizeDocxText(text).split('\n'))
    .map((line) => line.trim())
    .filter((line) => line !== '')
    .join(' ');
}
