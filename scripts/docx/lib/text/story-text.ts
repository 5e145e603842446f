import { attribute, newChild, type XmlElement, type XmlNode } from '#main/base/xml/xml-tree.ts';
import type { ReplacementOccurrence } from '#shared/docx/masking-run.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';

/** A paragraph with the runs whose nearest paragraph it is: those of a text box in it belong to the box. */
export interface StoryParagraph {
  element: XmlElement;
  runs: XmlElement[];
  isInTextBox: boolean;
  /** The nearest table around it, within the same text box. */
  table: StoryTable | null;
  /** What it holds of texts that run over several paragraphs. */
  shares: ParagraphShare[];
  /** What stays readable in it although its text is that of an entity. */
  kept: TextSpan[];
  /** What is masked in it although it is but a piece of a word or a figure. */
  marked: TextSpan[];
  /** What was replaced in it, in reading order. */
  occurrences: ReplacementOccurrence[];
}

/** The first paragraph of such a text takes the replacement, and stands for the whole original. */
interface ParagraphShare {
  start: number;
  end: number;
  written: string;
  original: string;
}

export interface StoryTable {
  element: XmlElement;
  isTopLevel: boolean;
  isInTextBox: boolean;
  paragraphs: StoryParagraph[];
}

export interface StoryText {
  /** In document order. */
  paragraphs: StoryParagraph[];
  tables: StoryTable[];
  /** How many there are. */
  sections: number;
}

interface Surroundings {
  paragraph: StoryParagraph | null;
  table: StoryTable | null;
  isInTextBox: boolean;
}

/** Gathers the paragraphs of a story with one walk, whatever wrappers stand around them. */
export function readStory(root: XmlElement): StoryText {
  const story: StoryText = { paragraphs: [], tables: [], sections: 0 };
  const walk = (element: XmlElement, around: Surroundings): void => {
    let within = around;
    const { isInTextBox, table } = around;
    switch (element.tag) {
      case 'w:p': {
        const paragraph: StoryParagraph = {
          element,
          runs: [],
          isInTextBox,
          table,
          shares: [],
          kept: [],
          marked: [],
          occurrences: [],
        };
        story.paragraphs.push(paragraph);
        table?.paragraphs.push(paragraph);
        within = { ...around, paragraph };
        break;
      }
      case 'w:r':
      case 'm:r':
        around.paragraph?.runs.push(element);
        break;
      case 'w:sectPr':
        story.sections += 1;
        break;
      case 'w:rt':
        // How the characters below it are read aloud is no part of the sentence.
        return;
      case 'w:tbl': {
        const inner: StoryTable = { element, isTopLevel: table === null, isInTextBox, paragraphs: [] };
        story.tables.push(inner);
        within = { ...around, table: inner };
        break;
      }
      case 'w:txbxContent':
      case 'v:textbox':
        within = { paragraph: null, table: null, isInTextBox: true };
        break;
    }
    for (const child of element.children) if (typeof child !== 'string') walk(child, within);
  };
  walk(root, { paragraph: null, table: null, isInTextBox: false });
  return story;
}

/** The text that a child of a run shows; null when it is no text (a picture, a field code, a page break). */
export function shownText(child: XmlElement): string | null {
  switch (child.tag) {
    case 'w:t':
    case 'm:t':
      return child.children.join('');
    case 'w:tab':
    case 'w:ptab':
      return '\t';
    case 'w:cr':
      return '\n';
    case 'w:br': {
      const type = attribute(child, 'type');
      return type === undefined || type === 'textWrapping' ? '\n' : null;
    }
    case 'w:noBreakHyphen':
      return '-';
    default:
      return null;
  }
}

/** Text of a run that nothing interrupts: a picture or a page break ends it, and text never moves across those. */
export interface TextPiece {
  run: XmlElement;
  text: string;
  nodes: XmlElement[];
}

/** A run without text has one empty piece. */
export function textPieces(run: XmlElement): TextPiece[] {
  const pieces: TextPiece[] = [{ run, text: '', nodes: [] }];
  let isInterrupted = false;
  for (const child of run.children) {
    if (typeof child === 'string') continue;
    const text = shownText(child);
    let piece = pieces[pieces.length - 1];
    if (text === null) {
      isInterrupted = piece.nodes.length > 0;
      continue;
    }
    if (isInterrupted) pieces.push((piece = { run, text: '', nodes: [] }));
    isInterrupted = false;
    piece.nodes.push(child);
    piece.text += text;
  }
  return pieces;
}

export function textOf({ runs }: StoryParagraph): string {
  return runs
    .flatMap(textPieces)
    .map(({ text }) => text)
    .join('');
}

/** The lines as the review has them. A page break ends one too, although it is no character of the text. */
export function linesOf({ runs }: StoryParagraph): { start: number; text: string }[] {
  const shown = runs
    .flatMap(({ children }) => children)
    .map((child) =>
      typeof child === 'string' ? '' : (shownText(child) ?? (child.tag === 'w:br' ? '\f' : '')),
    );
  let start = 0;
  return shown
    .join('')
    .split(/(?<=[\n\f])/)
    .map((line) => {
      const own = { start, text: line.replace(/[\n\f]$/, '') };
      start += line.endsWith('\f') ? line.length - 1 : line.length;
      return own;
    });
}

/** Without the mark, a word processor drops white space at the ends of a text. */
export function keepSpaces(element: XmlElement): void {
  if (/^\s|\s$/.test(element.children.join(''))) element.attributes['xml:space'] = 'preserve';
  else delete element.attributes['xml:space'];
}

/** Writes another text in the place of a piece. */
export function setPieceText({ run, nodes }: TextPiece, text: string): void {
  const written: XmlElement[] = [];
  for (const part of run.tag === 'w:r' ? text.split(/([\t\n\r])/) : [text]) {
    if (part === '\t') written.push(newChild(run, 'tab'));
    else if (part === '\n' || part === '\r') written.push(newChild(run, 'br'));
    else if (part) {
      const element = newChild(run, 't', [part]);
      keepSpaces(element);
      written.push(element);
    }
  }
  if (nodes.length > 0) run.children.splice(run.children.indexOf(nodes[0]), 0, ...written);
  const replaced = new Set<XmlNode>(nodes);
  run.children = run.children.filter((child) => !replaced.has(child));
}

/** Nothing but properties is left in it. */
export function isEmptyRun(run: XmlElement): boolean {
  return run.children.every(
    (child) => typeof child === 'string' || child.tag === 'w:rPr' || child.tag === 'm:rPr',
  );
}
