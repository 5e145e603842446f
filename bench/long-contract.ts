import { disposeNerService } from '#main/engine/ner/ner-service.ts';
import type { MarkdownExportRequest } from '#main/markdown/copy/records/export-request.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import { bold, makeDocx, paragraph, table } from '#tests/helpers/documents/docx-fixtures.ts';
import { CLAUSE, copyRequest, maskOf, nameOf, peopleOf } from './reviewed-contract.ts';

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

/** What the thread that makes its Markdown copy gets. */
export async function reviewContract(pages: number): Promise<MarkdownExportRequest> {
  const sourceBuffer = makeContract(pages);
  const engine = await new EngineFactory(null).forTask();
  for (const id of engine.getAllRuleIds()) engine.setRuleEnabled(id, false);
  const options = { mode: 'detect-only' };
  const { originalText, canonicalDocument } = await engine.processDocx(sourceBuffer, '合同.docx', options);
  disposeNerService();
  const sanitizedSourceBuffer = makeContract(pages, maskOf);
  const source = { sourceKind: 'docx', sourceBuffer, sanitizedSourceBuffer } as const;
  return copyRequest(pages, { ...source, originalText, canonicalDocument });
}
