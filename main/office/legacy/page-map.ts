// The pages of a document as the word processor lays them out, with the numbers that are printed on them.
import { readFile } from 'node:fs/promises';
import { isRecord } from '#shared/unknown-values.ts';
import { openDocxParts } from './docx-parts.ts';

const MAX_PAGES = 10_000;
/** "12", "xiv" */
const PAGE_LABEL = /^(?:\d{1,6}|[ivxlcdm]{1,16})$/i;
const HEADER_OR_FOOTER = /^word\/(?:header|footer)\d+\.xml$/;
/** A PAGE field, or "第 3 页" with the markup between its runs. */
const PAGE_NUMBER = /\bPAGE\b|第.{0,100}\d.{0,100}页/s;

export interface OfficeSourcePage {
  pageNumber: number;
  label: string | null;
  text: string;
}

export function showsPageNumbers(docx: Uint8Array): boolean {
  const { stories, text } = openDocxParts(docx);
  return stories.some((name) => HEADER_OR_FOOTER.test(name) && PAGE_NUMBER.test(text(name)));
}

/** None for a map that is missing or unsound in any place: everything works without one. */
export async function readPageMap(path: string): Promise<OfficeSourcePage[] | undefined> {
  let map: unknown;
  try {
    map = JSON.parse((await readFile(path, 'utf8')).replace(/^\ufeff/, ''));
  } catch {
    return undefined;
  }
  if (!isRecord(map) || map.version !== 1 || !Array.isArray(map.pages)) return undefined;
  return map.pages.length <= MAX_PAGES && map.pages.every(isPage) ? map.pages : undefined;
}

function isPage(page: unknown, index: number): page is OfficeSourcePage {
  if (!isRecord(page) || page.pageNumber !== index + 1 || typeof page.text !== 'string') return false;
  return page.label === null || (typeof page.label === 'string' && PAGE_LABEL.test(page.label));
}
