// Writes a page so that Markdown reads nothing into it.
import { withPlainBreaks } from '#main/markdown/copy/layout/block-texts.ts';
import { escapeBlockText } from '#main/markdown/markdown-escapes.ts';

/** Four blanks would make code of a line. */
const INDENTATION = /^[^\S\n]+/gm;
const MANY_BREAKS = /\n{4,}/g;

/** The last resort also holds where Markdown is read loosely: any bar may make a table there, and any "<" a tag. */
export function escapeSafeFlatText(text: string): string {
  return escapeBlockText(withPlainBreaks(text).replace(INDENTATION, ''))
    .replaceAll('\\<', '&lt;')
    .replaceAll('|', '\\|')
    .replace(MANY_BREAKS, '\n\n\n');
}
