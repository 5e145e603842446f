// The Markdown copy of a PDF costs no more than in step with its pages and findings. Nothing but the exporter is loaded,
// as in the thread that makes the copies: the PDF library would put a slower `push` in place of that of all arrays.
import { MarkdownExporter } from '#main/markdown/copy/exporter/markdown-exporter.ts';
import { documentOfLines, LINE_LENGTH } from '#tests/helpers/canonical-lines.ts';
import { reportGrowth } from './report.ts';
import { CLAUSE, copyRequest, nameOf, peopleOf } from './reviewed-contract.ts';

const LINES_PER_PAGE = 30;

await reportGrowth('Markdown copy of a PDF', { size: 500, unit: 'pages', aim: 11, rounds: 3 }, (pages) => {
  const lines = Array.from({ length: pages * LINES_PER_PAGE }, (_, index) => ({
    text: `${index % 3 === 0 ? nameOf((index / 3) % peopleOf(pages)) : ''}${CLAUSE}`.slice(0, LINE_LENGTH),
    page: Math.floor(index / LINES_PER_PAGE) + 1,
  }));
  const canonicalDocument = documentOfLines(lines);
  const request = copyRequest(pages, { canonicalDocument, originalText: canonicalDocument.text });
  return async () => {
    const { success, renderer } = await new MarkdownExporter().export(request);
    if (!success || renderer !== 'canonical-v2') throw new Error('The copy did not come about as expected');
  };
});
