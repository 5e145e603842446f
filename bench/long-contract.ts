import { bold, makeDocx, paragraph, table } from '#tests/helpers/docx-fixtures.ts';
import { CLAUSE, nameOf, peopleOf } from './reviewed-contract.ts';

const PARAGRAPHS_PER_PAGE = 11.6;

/** A Word file in which most paragraphs name another person, and some have a table of two. */
export function makeContract(pages: number, writtenAs: (name: string) => string = String): Buffer {
  const named = (index: number) => writtenAs(nameOf(index % peopleOf(pages)));
  const body = Array.from({ length: PARAGRAPHS_PER_PAGE * pages }, (_, index) => {
    const name = named(index);
    if (index % 40 === 0) return table(['当事人', name], ['联系人', named(index * 7)]);
    return paragraph(`第${index + 1}条　`, bold(name.slice(0, 1)), name.slice(1), CLAUSE);
  });
  return makeDocx({ body, headers: { default: ['房屋租赁合同'] } });
}
