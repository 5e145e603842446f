// Page analysis of a text PDF in the render process, against what it can't do without: the library reads the words and the
// drawing instructions of the same pages. A native reader needs a tenth of that, but it finds words only. Every document has
// a process of its own, whose code isn't compiled yet, so the library reads in new ones too.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { openPdfDocument } from '#main/pdf/library/pdf-document.ts';
import { PdfRenderClient } from '#main/pdf/render/pdf-render-client.ts';
import { median } from '#shared/numbers.ts';
import { reportRatio } from './report.ts';

const PAGES = 100;
const ROUNDS = 5;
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

/** In milliseconds, without its start. */
async function readWithLibrary(file: string): Promise<number> {
  const document = await openPdfDocument(readFileSync(file));
  const opened = performance.now();
  for (let pageNumber = 1; pageNumber <= document.numPages; pageNumber++) {
    const page = await document.getPage(pageNumber);
    await page.getTextContent();
    await page.getOperatorList();
    page.cleanup();
  }
  return performance.now() - opened;
}

const readInNewProcess = (file: string) =>
  Number(execFileSync(process.execPath, [process.argv[1], file], { encoding: 'utf8' }));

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

async function compare(): Promise<void> {
  const file = writePdf(PAGES);
  const rounds: { short: Awaited<ReturnType<typeof analyse>>; ratio: number }[] = [];
  while (rounds.length < ROUNDS) {
    const short = await analyse(file);
    rounds.push({ short, ratio: short.pagesMs / readInNewProcess(file) });
  }
  const { short } = rounds[0];
  const long = await analyse(writePdf(10 * PAGES));
  console.log(
    `render process, start and opening: ${short.startMs.toFixed(0)} ms; a page: ${(short.pagesMs / short.pageCount).toFixed(1)} ms`,
  );
  reportRatio(
    `page analysis of ${short.pageCount} pages against the library reading them`,
    median(rounds.map(({ ratio }) => ratio)),
    1.6,
  );
  reportRatio('page analysis, time of ten times the pages', long.pagesMs / short.pagesMs, 11);
  reportRatio('page analysis, peak memory of ten times the pages', long.peakBytes / short.peakBytes, 1.5);
}

const [, , toRead] = process.argv;
try {
  if (toRead) console.log(await readWithLibrary(toRead));
  else await compare();
} finally {
  rmSync(folder, { recursive: true, force: true });
}
