// The text of the whole document: read page by page when it is asked for, searched, and located.
import { searchFormOf } from '#renderer/review/pages/search/find-hits.ts';
import { nearestPlace } from '#renderer/review/pages/search/nearest-place.ts';
import type { LocatedText, TextPlace, TextSearchResult } from '#renderer/review/pages/surface-contract.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { placesOnPage, similarPlaces } from './locate-text.ts';
import { looksGarbled, type PageText, searchIndexOf } from './page-text.ts';

const PAGES_HELD = 16;

export interface TextSource {
  read(pageNumber: number): Promise<PageText>;
  /** Changes when the page would be read differently. */
  versionOf(pageNumber: number): string;
  onGarbled(pageNumber: number): void;
}

export class DocumentText {
  readonly #source: TextSource;
  /** The one that was used last stands last. */
  readonly #held = new Map<string, Promise<PageText | null>>();
  /** Small enough to keep of every page: a later search reads only the pages that have a hit. */
  readonly #forms = new Map<string, string>();

  constructor(source: TextSource) {
    this.#source = source;
  }

  /** null: it is garbled. */
  page(pageNumber: number): Promise<PageText | null> {
    const key = this.#keyOf(pageNumber);
    const reading = this.#held.get(key) ?? this.#read(pageNumber, key);
    this.#held.delete(key);
    this.#held.set(key, reading);
    if (this.#held.size > PAGES_HELD) this.#held.delete(this.#held.keys().next().value!);
    return reading;
  }

  async search(
    query: string,
    pageNumbers: readonly number[],
    signal?: AbortSignal,
  ): Promise<TextSearchResult> {
    const result: TextSearchResult = { places: [], searchedPages: 0, failedPages: 0 };
    for (const pageNumber of pageNumbers) {
      throwIfAborted(signal);
      const places = await this.#placesOn(pageNumber, query).catch(() => null);
      result[places ? 'searchedPages' : 'failedPages']++;
      result.places.push(...(places ?? []));
    }
    return result;
  }

  /** From the given page on and round to it again; at last, on that page, what is nearly the text. */
  async locate(
    text: string,
    pageNumbers: readonly number[],
    yHint?: number | null,
    given?: number | null,
  ): Promise<LocatedText | null> {
    const first = given ?? 1;
    const order = [
      ...pageNumbers.filter((page) => page >= first),
      ...pageNumbers.filter((page) => page < first),
    ];
    for (const pageNumber of order) {
      const places = await this.#placesOn(pageNumber, text);
      if (places.length > 0) return nearestPlace(places, pageNumber === given ? yHint : null, 'text');
    }
    const page = given ? await this.page(given) : null;
    return page && nearestPlace(similarPlaces(page, text), yHint, 'text');
  }

  #keyOf(pageNumber: number): string {
    return `${pageNumber}|${this.#source.versionOf(pageNumber)}`;
  }

  async #read(pageNumber: number, key: string): Promise<PageText | null> {
    try {
      const page = await this.#source.read(pageNumber);
      if (!looksGarbled(page.text)) return page;
      this.#source.onGarbled(pageNumber);
      return null;
    } catch (error) {
      this.#held.delete(key);
      throw error;
    }
  }

  async #placesOn(pageNumber: number, query: string): Promise<TextPlace[]> {
    const key = this.#keyOf(pageNumber);
    if (this.#forms.get(key)?.includes(searchFormOf(query)) === false) return [];
    const page = await this.page(pageNumber);
    this.#forms.set(key, page ? searchIndexOf(page).form : '');
    return page ? placesOnPage(page, query) : [];
  }
}
