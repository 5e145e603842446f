// 【王某】 for 【法定代表人王某】, 【联系8】 for 【联系008】: what a mask says that is too small for the whole pseudonym.
import { surnameOf } from '../entities/surnames.ts';

const MASKED_GIVEN_NAME = /^某{1,3}\d*$/;
/** 某公司 of 被告某公司 */
const MASKED_FIRM = /某(?=[^某\d]{2})|机构/;
/** 联系008 */
const PADDED_NUMBER = /^(\D+)0+(\d+)$/;

function shortFormOf(pseudonym: string): string | undefined {
  const inner = /^【(.+)】$/s.exec(pseudonym)?.[1] ?? '';
  if (PADDED_NUMBER.test(inner)) return `【${inner.replace(PADDED_NUMBER, '$1$2')}】`;
  const firmStart = inner.search(MASKED_FIRM);
  if (firmStart > 0) return `【${inner.slice(firmStart)}】`;
  for (let start = 1; start < inner.length - 1; start++) {
    const rest = inner.slice(start);
    const surname = surnameOf(rest);
    if (surname && MASKED_GIVEN_NAME.test(rest.slice(surname.length))) return `【${rest}】`;
  }
  return undefined;
}

interface Named {
  text: string;
  pseudonym: string;
}

/** By the whole pseudonym. Left out are those by which the reader would take two people for one. */
export function shortPseudonymsOf(named: Iterable<Named>): ReadonlyMap<string, string> {
  const shortForms = new Map<string, string>();
  const ownerOf = new Map<string, Named>();
  const shared = new Set<string>();
  for (const each of named) {
    const short = shortFormOf(each.pseudonym);
    if (short) shortForms.set(each.pseudonym, short);
    const form = short ?? each.pseudonym;
    const owner = ownerOf.get(form) ?? each;
    ownerOf.set(form, owner);
    // A firm has one pseudonym under all its names.
    if (owner.text !== each.text && owner.pseudonym !== each.pseudonym) shared.add(form);
  }
  return new Map([...shortForms].filter(([, short]) => !shared.has(short)));
}
