// The forms in which a text can be written so that Markdown reads it as nothing but text. A text that becomes lines of
// its own needs few escapes (`escapeBlockText`), and whoever reads the file as it stands is glad of each that is missing.
// One that is put into Markdown that stands may meet anything there, so every sign is escaped
// (`backslashEscapeMarkdown`). Where the text stands already and may be replaced in part, the escapes are patches
// (`escapeMarkup`).

import { escapeHtml as escapeSigns } from '#shared/escape-html.ts';
import type { TextPatch } from './reviewed-document.ts';

const VERBATIM_REGIONS: ReadonlySet<string> = new Set(['code', 'frontmatter', 'link_destination']);
const MARKUP = /[\\`*_{}[\]()#+.!>|~<-]/g;
const ESCAPE = /\\(?=[!-/:-@[-`{-~])/g;
/** Begins a picture, a link, emphasis, code or a tag. */
const INLINE_MARKUP = /[\\`*_~[<]/g;
/** "https://", "www.": what follows would be read as an address, with the backslashes that stand in it. */
const ADDRESS_START = /(https?(?=:\/\/)|www(?=\.))/gi;
/** "## 甲 ##" is the heading "甲". */
const HEADING_END = /(?<=^|[^\S\n])#(?=#*[^\S\n]*$)/gm;
/** "# ", ">", "- ", and lines such as "---", "===" or "|:-:|", which make a heading or a table of the line above. */
const BLOCK_MARKUP = /^((?:\||[^\S\n])*)(?=#{1,6}(?:\s|$)|>|[-+]\s|[-+=:](?:[-+=:|]|[^\S\n])*$)/gm;
/** "1. ", "2024)" */
const LIST_NUMBER = /^([^\S\n]*\d{1,9})(?=[.)](?:\s|$))/gm;
/** What text from elsewhere would be read as, "1. " at its start for example. */
const READ_AS_MARKUP = /[\\`*_[\]<>~|&]|^(?:[-+#]|\d{1,9}[.)])(?=\s)/g;
/** "https://a.cn", "www.a.cn" */
const WEB_ADDRESS = /(?:https?:\/\/|www\.)[^\s<]/i;
/** "a@b.cn": one character before the "@" is as good as the whole name. */
const EMAIL_ADDRESS = /[a-z0-9!#$%&'*+/=?^_`{|}~.-]@[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\.[a-z0-9]/i;

export function isVerbatimRegion(region: string | undefined): boolean {
  return region !== undefined && VERBATIM_REGIONS.has(region);
}

export function escapeBlockText(text: string): string {
  return escapeInlineText(text).replace(BLOCK_MARKUP, '$1\\').replace(LIST_NUMBER, '$1\\');
}

/** For headings and table cells, in which nothing else begins. */
export function escapeInlineText(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replace(INLINE_MARKUP, '\\$&')
    .replace(ADDRESS_START, '$1\\')
    .replace(HEADING_END, '\\#');
}

export const backslashEscapeMarkdown = (text: string): string => text.replace(MARKUP, '\\$&');

/** Its signs as they are read. */
export const withoutEscapes = (markdown: string): string => markdown.replace(ESCAPE, '');

export function escapeForRegion(text: string, region: string): string {
  return isVerbatimRegion(region) ? text : backslashEscapeMarkdown(text);
}

/** The patches that keep a text a text where it is written down as it is. */
export function escapeMarkup(text: string): TextPatch[] {
  return [...text.matchAll(READ_AS_MARKUP)].map(({ 0: found, index }) => {
    const end = index + found.length;
    return { start: end - 1, end, text: `\\${text[end - 1]}` };
  });
}

/** Whether readers of Markdown would make a link of some of it. */
export function holdsAddress(text: string): boolean {
  return WEB_ADDRESS.test(text) || EMAIL_ADDRESS.test(text);
}

/** Markdown ends a block of HTML at an empty line, so a text in it stands on one. */
export function escapeHtml(text: string): string {
  return escapeSigns(text).replace(/\r?\n/g, '<br>');
}

export function codeSpan(text: string): string {
  const fence = '`'.repeat(longestBacktickRun(text) + 1);
  return `${fence} ${text} ${fence}`;
}

export function codeBlock(text: string): string {
  const fence = '`'.repeat(Math.max(3, longestBacktickRun(text) + 1));
  return `${fence}text\n${text}${text.endsWith('\n') ? '' : '\n'}${fence}\n`;
}

function longestBacktickRun(text: string): number {
  return (text.match(/`+/g) ?? []).reduce((longest, run) => Math.max(longest, run.length), 0);
}
