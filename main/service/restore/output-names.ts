import { join, parse } from 'node:path';
import { fittingName } from '#shared/fitting-name.ts';

const LAST_NUMBER = 9999;

/** "合同.docx" -> "合同_已回填.docx", beside the input or in the given folder. */
export function restoredPathOf(inputPath: string, folder?: string): string {
  const { dir, name, ext } = parse(inputPath);
  return join(folder ?? dir, fittingName(name, `_已回填${ext}`));
}

/** The first of "a.md", "a_2.md", "a_3.md" … that `take` accepts; none when it accepts none. */
export async function firstNumberedPath(
  wanted: string,
  take: (path: string) => Promise<boolean>,
): Promise<string | undefined> {
  const { dir, name, ext } = parse(wanted);
  for (let number = 1; number <= LAST_NUMBER; number += 1) {
    const path = number === 1 ? wanted : join(dir, `${name}_${number}${ext}`);
    if (await take(path)) return path;
  }
  return undefined;
}
