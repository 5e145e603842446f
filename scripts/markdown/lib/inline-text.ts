// The lines of a paragraph, and what stands out in them.
import { isElement, type XmlElement, type XmlNode } from '#main/base/xml/xml-tree.ts';
import { escapeBlockText } from '#main/markdown/copy/layout/block-texts.ts';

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
/** "#footnote-2", "#comment-0"; "#footnote-ref-2" leads back from the note. */
const TO_NOTE = /^#(?:footnote|endnote|comment)-\d+$/;
/** "（二）", "三、" */
const FULL_WIDTH_END = /[）、．。：]$/;
/** Readers disagree about marks between a letter and a sign, so signs and blanks at the ends stay outside. */
const WORDS = /[\p{L}\p{N}](?:.*[\p{L}\p{N}])?/su;

export const commentName = (number: number | string): string => `批注${number}`;

/** The number that a word processor writes before a paragraph. */
export function labelOf({ children }: XmlElement): string {
  const label = children.find((child) => isElement(child) && child.name === LABEL_TAG);
  return label && isElement(label) ? label.children.join('') : '';
}

export function withLabel(label: string, text: string): string {
  return label === '' || FULL_WIDTH_END.test(label) ? label + text : `${label} ${text}`;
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
      const text = children.join('').replace(/\d/g, (digit) => DIGITS[name][Number(digit)]);
      visit(text, marks);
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

function pieceMarkdown({ text, marks, isNote }: Piece): string {
  if (isNote) return `[^${text}]`;
  const words = marks ? WORDS.exec(text) : null;
  if (!words) return escapeText(text);
  const before = escapeText(text.slice(0, words.index));
  const after = escapeText(text.slice(words.index + words[0].length));
  const closing = [...marks].reverse().join('');
  return `${before}${marks}${escapeText(words[0])}${closing}${after}`;
}

/** "3~5天，7~9天" would be half struck out. */
export function escapeText(text: string): string {
  return escapeBlockText(text).replace(/(?<!\\)~/g, '\\~');
}
