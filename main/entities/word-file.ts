// The packaged lists of words, mostly written as `category: [甲, 乙]`.
import { loadYaml } from '#main/base/late-packages.ts';

/** Some are patterns: ^第.+条$ */
const WORD = /[\p{Script=Han}^.+$]+/gu;
const PLAIN_LIST = new RegExp(
  String.raw`^(\w+): *\[((?:\s*${WORD.source}\s*,)*\s*(?:${WORD.source}\s*)?)\]$`,
  'gmu',
);

/** What the YAML holds. Its library takes a tenth of a second for a few plain lists, in every process that looks for names. */
export function parseWordFile(text: string): unknown {
  const lists: Record<string, string[]> = {};
  const rest = text.replace(/^#.*$/gm, '').replace(PLAIN_LIST, (_list, name: string, items: string) => {
    lists[name] = items.match(WORD) ?? [];
    return '';
  });
  return rest.trim() === '' ? lists : loadYaml().parse(text);
}
