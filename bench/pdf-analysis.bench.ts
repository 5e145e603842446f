// Page analysis of a text PDF in the render process, against what it can't do without: the library reads the words and the
// drawing instructions of the same pages. A native reader needs a tenth of that, but it finds words only.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { openPdfDocument } from '#main/pdf/library/pdf-document.ts';
import { PdfRenderClient } from '#main/pdf/render/pdf-render-client.ts';
import { medianTime, reportRatio } from './report.ts';

const PAGES = 100;
const PARAGRAPH =
  '原告张三与被告北京某某科技有限公司买卖合同纠纷一案，本院于2023年5月12日立案后，依法适用普通程序，公开开庭进行了审理。联系电话13812345678，合同金额为人民币125,000元。';

const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));

/** As an office suite writes it, with embedded fonts. */
function writePdf(pages: number): string {
  const source = join(folder, `${pages}.html`);
  const page = `<p style="page-break-before: always">${PARAGRAPH}</p>${`<p>${PARAGRAPH}</p>`.repeat(7)}`;
  writeFileSync(source, `<meta charset="utf-8">${page.repeat(pages)}`);
  const profile = `-env:UserInstallation=${pathToFileURL(join(folder, 'profile'))}`;
  execFileSync('soffice', [profile, '--headless', '--convert-to', 'pdf', '--outdir', folder, source], {
    stdio: 'ignore',
  });
  return join(folder, `${pages}.pdf`);
}

async function readWithLibrary(file: string): Promise<void> {
  const document = await openPdfDocument(readFileSync(file));
  for (let pageNumber = 1; pageNumber <= document.numPages; pageNumber++) {
    const page = await document.getPage(pageNumber);
    await page.getTextContent();
    await page.getOperatorList();
    page.cleanup();
  }
  await document.destroy();
}

async function analyse(file: string) {
  const client = new PdfRenderClient();
  try {
    const launched = performance.now();
    const pageCount = await client.request({ method: 'open', buffer: readFileSync(file) });
    const opened = performance.now();
    let peakBytes = 0;
    for (let pageNumber = 1; pageNumber <= pageCount; pageNumber++) {
      const { diagnostics } = await client.request({ method: 'analyze', pageNumber });
      peakBytes = Math.max(peakBytes, diagnostics.rssBytes);
    }
    return { pageCount, startMs: opened - launched, pagesMs: performance.now() - opened, peakBytes };
  } finally {
    client.dispose();
  }
}

try {
  const file = writePdf(PAGES);
  const reference = await medianTime(3, () => readWithLibrary(file));
  const short = await analyse(file);
  const long = await analyse(writePdf(10 * PAGES));
  console.log(
    `render process, start and opening: ${short.startMs.toFixed(0)} ms; a page: ${(short.pagesMs / short.pageCount).toFixed(1)} ms`,
  );
  reportRatio(
    `page analysis of ${short.pageCount} pages against the library reading them`,
    short.pagesMs / reference,
    2,
  );
  reportRatio('page analysis, time of ten times the pages', long.pagesMs / short.pagesMs, 11);
  reportRatio('page analysis, peak memory of ten times the pages', long.peakBytes / short.peakBytes, 1.5);
} finally {
  rmSync(folder, { recursive: true, force: true });
}
