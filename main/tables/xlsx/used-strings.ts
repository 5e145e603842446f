/** More shared strings than any workbook holds; a cell that names a higher index names none. */
const MAX_INDEX = 2 ** 26;

/** Which shared strings are still in use, at a byte each: there may be millions. */
export class UsedStrings {
  count = 0;
  #flags = new Uint8Array(1024);

  add(index: number): void {
    if (!Number.isInteger(index) || index < 0 || index >= MAX_INDEX || this.has(index)) return;
    if (index >= this.#flags.length) {
      const grown = new Uint8Array(Math.min(2 * index, MAX_INDEX));
      grown.set(this.#flags);
      this.#flags = grown;
    }
    this.#flags[index] = 1;
    this.count++;
  }

  has(index: number): boolean {
    return this.#flags[index] === 1;
  }

  /** From the old index to the new. One that named no string still names none. */
  renumbering(): (index: number) => number {
    const indexes = new Uint32Array(this.#flags.length);
    let next = 0;
    for (let index = 0; index < indexes.length; index++) if (this.has(index)) indexes[index] = next++;
    return (index) => (this.has(index) ? indexes[index] : this.count);
  }
}
