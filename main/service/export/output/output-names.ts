// Cases are full of files that are called "合同.docx". The masked copies of two of them must not replace each other
// where the application itself chooses their names.
import { parse, resolve } from 'node:path';

/** What this run named, by path in small letters, and after which source. */
const sources = new Map<string, string>();

/** The path, or the next numbered one that no other source has taken. The same source gets the same path again. */
export function reserveOutputPath(wanted: string, source: string): string {
  const { dir, name, ext } = parse(resolve(wanted));
  for (let number = 0; ; number += 1) {
    const path = number === 0 ? wanted : resolve(dir, `${name} (${number})${ext}`);
    const key = resolve(path).toLowerCase();
    const owner = sources.get(key) ?? source;
    if (owner !== source) continue;
    sources.set(key, source);
    return path;
  }
}
