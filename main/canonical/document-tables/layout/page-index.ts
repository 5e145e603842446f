interface Entry<T> {
  item: T;
  order: number;
}

/** Finds items by a key and a page. An item or a question without a page fits every page. */
export class PageIndex<T> {
  readonly #groups = new Map<string, Map<number | undefined, Entry<T>[]>>();
  #count = 0;

  add(key: string, pageNumber: number | undefined, item: T): void {
    const pages = this.#groups.get(key) ?? new Map<number | undefined, Entry<T>[]>();
    const entries = pages.get(pageNumber) ?? [];
    entries.push({ item, order: this.#count++ });
    pages.set(pageNumber, entries);
    this.#groups.set(key, pages);
  }

  /** The item added first among those that the test accepts. */
  find(key: string, pageNumber: number | undefined, accepts: (item: T) => boolean): T | undefined {
    const pages = this.#groups.get(key);
    if (!pages) return undefined;
    const lists = pageNumber === undefined ? pages.values() : [pages.get(pageNumber), pages.get(undefined)];
    let first: Entry<T> | undefined;
    for (const entries of lists) {
      const found = entries?.find(({ item }) => accepts(item));
      if (found && (!first || found.order < first.order)) first = found;
    }
    return first?.item;
  }
}
