// The export keeps no raw HTML but tables. The text of other blocks becomes paragraphs, and a "<br>" a line break.
import type { MarkdownRegion } from '#shared/markdown/source-sidecar.ts';
import { containerOf } from './link-labels.ts';
import { escapeBlockText } from './markdown-escapes.ts';
import {
  applyPatches,
  type ReviewedDocument,
  replacementsInside,
  type TextPatch,
} from './reviewed-document.ts';
import type { ScanSpan } from './source-mapping.ts';
import type { SourceRange } from './value-location.ts';

/** The texts of one block of HTML, between two of its tables. */
export interface HtmlTexts extends ScanSpan {
  container: SourceRange;
  breaks: MarkdownRegion[];
}

const HARD_BREAK = '  \n';
/** The marks of the quotes and list items that a line stands in. */
const MARGIN = /^[ \t]*(?:(?:>|(?:[-+*]|\d{1,9}[.)])(?=[ \t]))[ \t]*)*/;
const HEADING = /^#{1,6}[ \t]/;
const HAS_TEXT_ABOVE = /[^\s>][^\n]*\n[ \t>]*$/;
/** Up to the sign that makes the line a list item, a heading, a quote or the rule below one. */
const BLOCK_START = /^[ \t]*(?:\d{1,9}(?=[.)](?:\s|$))|(?=#{1,6}(?:\s|$)|>|[-+*](?:\s|$)|[-=]+\s*$))/;
const LONGEST_LINE = 1000;

export function collectHtmlTexts({ sidecar }: ReviewedDocument): HtmlTexts[] {
  const found: HtmlTexts[] = [];
  for (const region of sidecar.regions) {
    const { nodeType, kind, scanStart, scanEnd } = region;
    const container = kind !== 'table' && nodeType.startsWith('html') ? containerOf(region) : undefined;
    if (!container) continue;
    let text = found.at(-1);
    if (text?.container.start !== container.start) {
      text = { container, scanStart, scanEnd, breaks: [] };
      found.push(text);
    }
    text.scanEnd = scanEnd;
    if (nodeType === 'htmlBreak') text.breaks.push(region);
  }
  return found;
}

/** The marks that a further line needs to stand in the same quote or list item as the one before it. */
export function marginAt(source: string, at: number): string {
  const lineStart = source.lastIndexOf('\n', at - 1) + 1;
  const [margin] = MARGIN.exec(source.slice(lineStart, Math.min(at, lineStart + LONGEST_LINE)))!;
  return margin.replace(/[^>\s]/g, ' ');
}

/** In place of a tag. What follows it then begins a line, and must not begin a list or a heading. */
export function hardBreak(source: string, { start, end }: SourceRange): TextPatch[] {
  const lineStart = source.lastIndexOf('\n', start - 1) + 1;
  const line = source.slice(lineStart, Math.min(start, lineStart + LONGEST_LINE));
  const [margin] = MARGIN.exec(line)!;
  // A heading ends with its line.
  if (HEADING.test(line.slice(margin.length))) return [{ start, end, text: ' ' }];
  const [next] = /^[^\n]*/.exec(source.slice(end, end + LONGEST_LINE))!;
  if (!next.trim()) return [{ start, end, text: '  ' }];
  const markup = end + (BLOCK_START.exec(next)?.[0].length ?? -1);
  return [
    { start, end, text: HARD_BREAK + margin.replace(/[^>\s]/g, ' ') },
    ...(markup >= end ? [{ start: markup, end: markup, text: '\\' }] : []),
  ];
}

/** A cell of a pipe table has one line of source. What ends a line in it becomes a "<br>", unless it ends the cell. */
export function breakInCell(source: string, { start, end }: SourceRange): TextPatch[] {
  if (/^<br\s{0,100}\/?>$/i.test(source.slice(start, end))) return [];
  const isAtEdge =
    /[|>]\s*$/.test(source.slice(Math.max(0, start - 9), start)) || /^\s*\|/.test(source.slice(end, end + 9));
  return [{ start, end, text: isAtEdge ? '' : '<br>' }];
}

export function writeHtmlText(document: ReviewedDocument, text: HtmlTexts): string {
  const { source, scanText } = document;
  const { container, scanStart, scanEnd, breaks } = text;
  const edits = [
    ...replacementsInside(document, text),
    ...breaks.map(({ sourceStart, sourceEnd, ...span }) => ({
      ...span,
      text: /<br/i.test(source.slice(sourceStart, sourceEnd)) ? HARD_BREAK : '\n\n',
    })),
  ]
    .map((edit) => ({ start: edit.scanStart - scanStart, end: edit.scanEnd - scanStart, text: edit.text }))
    .sort((a, b) => a.start - b.start || b.end - a.end);
  const written = applyPatches(scanText.slice(scanStart, scanEnd), edits).replace(/\n[ \t]+(?=\S)/g, '\n');
  const above = source.slice(Math.max(0, container.start - LONGEST_LINE), container.start);
  const isBelowTable = above.endsWith('</table>');
  // Behind a table, the blanks of the line are those of the HTML. Four would make code of the text.
  const ownMargin = marginAt(source, container.start);
  const margin = isBelowTable ? ownMargin.replace(/[ \t]{4,}$/, '   ') : ownMargin;
  const isAboveTable = /^<table/i.test(source.slice(container.end, container.end + 6));
  return [
    isBelowTable ? '\n\n' : HAS_TEXT_ABOVE.test(above) ? '\n' : '',
    escapeBlockText(written.trim()),
    isAboveTable ? '\n\n' : '',
  ]
    .join('')
    .replaceAll('\n', `\n${margin}`);
}
