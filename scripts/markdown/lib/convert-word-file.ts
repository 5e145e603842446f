/*
 * Turns a Word file into Markdown by way of simple HTML.
 */
import { htmlToMarkdown } from './html-to-markdown.ts';
import { readWordHtml } from './word-html.ts';

export const convertWordFile = (docx: Uint8Array): string => htmlToMarkdown(readWordHtml(docx));
