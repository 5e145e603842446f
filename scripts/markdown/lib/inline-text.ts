// The lines of a paragraph, and what stands out in them.
import { isElement, type XmlElement, type XmlNode } from '#main/base/xml/xml-tree.ts';
import { escapeBlockText } from '#main/markdown/markdown-escapes.ts';

interface Piece {
  text: string;
  /** "**", "~~" */
  marks: string;
  /** The text is the name of a note. */
  isNote?: boolean;
}

export type Line = readonly Piece[];

/** Nothing else is written with it. */
export const LABEL_TAG = 'i';
const MARKS: Readonly<Record<string, string>> = { strong: '**', s: '~~' };
const DIGITS: Readonly<Record<string, string>> = { sup: '⁰¹²³⁴⁵⁶⁷⁸⁹', sub: '₀₁₂₃₄₅₆₇₈₉' };
/** A pseudonym with other digits would never get its name again: "【联系001】". */
const WORD_OR_LONG_NUMBER = /\p{L}|\d{4}/u;
/** "#footnote-2", "#comment-0"; "#footnote-ref-2" leads back from the note. */
const TO_NOTE = /^#(?:footnote|endnote|comment)-\d+$/;
/** Blanks and punctuation at the ends stay outside the marks, brackets don't: "**甲方（盖章）**：" */
const MARKED_PART = /^([\s：:，,。；;、！!？?]*)(.*[^\s：:，,。；;、！!？?])?/su;
const LETTER = /[\p{L}\p{N}]/u;

export const commentName = (number: number | string): string => `批注${number}`;

/** The number that a word processor writes before a paragraph. */
export function labelOf({ children }: XmlElement): string {
  const label = children.find((child) => isElement(child) && child.name === LABEL_TAG);
  return label && isElement(label) ? label.children.join('') : '';
}

/** Without empty ones. */
export function linesOf(element: XmlElement): Line[] {
  const lines: Piece[][] = [[]];
  const visit = (node: XmlNode, marks: string): void => {
    if (!isElement(node)) {
      lines.at(-1)?.push({ text: node.replace(/[\t\r\n]+/g, ' '), marks });
      return;
    }
    const { name, children, attributes } = node;
    if (name === LABEL_TAG) return;
    if (name === 'br' || name === 'li') lines.push([]);
    if (name === 'a') {
      if (TO_NOTE.test(attributes.href))
        lines.at(-1)?.push({ text: noteName(node), marks: '', isNote: true });
    } else if (name in DIGITS && children.every((child) => !isElement(child))) {
      const text = children.join('');
      const isNumber = !WORD_OR_LONG_NUMBER.test(text);
      visit(isNumber ? text.replace(/\d/g, (digit) => DIGITS[name][Number(digit)]) : text, marks);
    } else for (const child of children) visit(child, marks + (MARKS[name] ?? ''));
  };
  for (const child of element.children) visit(child, '');
  return lines.filter((line) => line.some(({ text }) => text.trim() !== ''));
}

/** <a href="#comment-0">[1]</a> */
function noteName({ children, attributes }: XmlElement): string {
  const number = children.join('').replace(/\D/g, '');
  return attributes.href.startsWith('#comment') ? commentName(number) : number;
}

export function plainText(line: Line): string {
  return line
    .map(({ text, isNote }) => (isNote ? '' : text))
    .join('')
    .trim();
}

export function markdownText(line: Line): string {
  return line.map(pieceMarkdown).join('').trim();
}

function pieceMarkdown({ text, marks, isNote }: Piece, index: number, line: Line): string {
  if (isNote) return `[^${text}]`;
  const [, before = '', marked = ''] = MARKED_PART.exec(text) ?? [];
  const after = text.slice(before.length + marked.length);
  const isReadAsText =
    clashes(marked[0], before || line[index - 1]?.text.at(-1)) ||
    clashes(marked.at(-1), after || line[index + 1]?.text[0]);
  if (!marks || !LETTER.test(marked) || isReadAsText) return escapeBlockText(text);
  const closing = [...marks].reverse().join('');
  return `${escapeBlockText(before)}${marks}${escapeBlockText(marked)}${closing}${escapeBlockText(after)}`;
}

/** Marks between a sign inside and a letter outside mark nothing: "**（一）**付款". */
const clashes = (inside = '', outside = '') => !LETTER.test(inside) && LETTER.test(outside);
