// The forms in which the text of a block is read and written.
import { escapeInlineText } from '#main/markdown/markdown-escapes.ts';
import { labelOf } from './text-tests.ts';

const BAR = /[|｜]/;
const MOST_BAR_PARTS = 10;

/** One kind of line break, and no fixed blanks. */
export function withPlainBreaks(text: string): string {
  return text.replace(/\r\n?|\v/g, '\n').replaceAll('\u00A0', ' ');
}

export const collapseBlanks = (text: string): string => text.replace(/[ \t]+/g, ' ').trim();

/** Blocks of text, with one empty line between them. */
export function tidyParagraphs(text: string): string {
  return text
    .replace(/\r\n?/g, '\n')
    .replaceAll('\0', '')
    .split(/\n{3,}/)
    .map((part) => part.trim())
    .filter((part) => part !== '')
    .join('\n\n');
}

export function tableCellText(text: string): string {
  return escapeInlineText(text).replaceAll('|', '\\|').replace(/\r?\n/g, '<br/>').trim();
}

/** "**合同编号：** 2024-01" */
export function fieldMarkdown(text: string): string | undefined {
  const field = labelOf(text);
  if (!field) return undefined;
  const rest = field.rest.trim();
  return `**${escapeInlineText(field.label).trim()}**${rest && ` ${escapeInlineText(rest)}`}`;
}

/** The cells of a table row that plain text draws with bars: "姓名 | 张三". */
export function barPartsOf(text: string): string[] | undefined {
  const parts = text.split(BAR);
  return parts.length >= 2 && parts.length <= MOST_BAR_PARTS ? parts.map((part) => part.trim()) : undefined;
}

/** The first row becomes the header and says how many columns there are. */
export function gfmTable([header = [], ...rows]: readonly (readonly string[])[]): string {
  const separator = header.map(() => '---');
  return [header, separator, ...rows].map((cells) => `| ${cells.join(' | ')} |`).join('\n');
}
