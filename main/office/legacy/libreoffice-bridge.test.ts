// With the real LibreOffice.
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, describe, expect, test } from 'vitest';
import {
  commented,
  deleted,
  endnoteMark,
  field,
  footnoteMark,
  hyperlink,
  inserted,
  makeDocx,
  PICTURE,
  paragraph,
  picture,
  readDocx,
  table,
  textBox,
} from '#tests/helpers/documents/docx-fixtures.ts';
import { COMPOUND_FILE_SIGNATURE } from '../reading/compound-file.ts';
import { LegacyOfficeService, type LegacyOfficeSettings } from './legacy-office-service.ts';
import { docxRoundTripSnapshot } from './round-trip.ts';

/**
 * The signature gets these bytes past the check of the service, so that LibreOffice is started and
 * has to fail on them itself.
 */
const NO_DOCUMENT = Buffer.concat([COMPOUND_FILE_SIGNATURE, Buffer.from('no document '.repeat(200))]);
const folder = mkdtempSync(join(tmpdir(), 'legacy-libreoffice-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Each service gets its own folder for jobs. The tests run concurrently, and could not otherwise
 * check for leftover files and processes of their own.
 */
function open(settings: Partial<LegacyOfficeSettings> = {}) {
  const tempRoot = mkdtempSync(join(folder, 'jobs-'));
  return { tempRoot, service: new LegacyOfficeService({ tempRoot, powershellPath: '', ...settings }) };
}

/**
 * A process is recognised by the job folder in its command line. Without -ww, ps may cut long
 * lines, and a process still running could be overlooked.
 */
const processesIn = (root: string): string[] =>
  execFileSync('ps', ['-ww', '-eo', 'args'], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.includes(root));

/**
 * The stored results of the fields differ from what a recalculation would give: REF a would yield
 * the bookmarked "第一条" but holds "前条", and the first SEQ would be 1 but holds 7. A field that was
 * updated on the way therefore shows.
 */
const RICH = makeDocx({
  body: [
    paragraph(
      '甲方：张三',
      footnoteMark(1),
      endnoteMark(1),
      commented(0, '批注处'),
      inserted('插'),
      deleted('删'),
    ),
    table(['一', ['二', table(['三', '四'])]]),
    // It becomes one with its neighbour.
    table(['五']),
    paragraph(picture('media/a.png')),
    paragraph(textBox('框内'), '框\u00ad后'),
    '<w:p><w:pPr><w:sectPr><w:pgSz w:w="16838" w:h="11906" w:orient="landscape"/></w:sectPr></w:pPr></w:p>',
    paragraph('<w:bookmarkStart w:id="5" w:name="a"/>', '第一条', '<w:bookmarkEnd w:id="5"/>'),
    paragraph(
      field('TIME \\@ "HH:mm:ss"', '08:00:00'),
      field('PAGEREF a \\h', '9'),
      hyperlink('http://a.cn', '官网'),
    ),
    paragraph(
      field('FILENAME \\p', '某文件'),
      field('TITLE', '某标题'),
      field('REF a \\h', '前条'),
      field('SEQ 图', '7'),
    ),
  ],
  headers: { default: [paragraph('页眉', picture('media/a.png'))], first: ['未启用的首页页眉'] },
  footers: { default: [paragraph('第', field('PAGE', '1'), '页')] },
  footnotes: ['脚注'],
  endnotes: ['尾注'],
  comments: [{ author: '王五', text: '批注' }],
  parts: { 'word/media/a.png': PICTURE },
});

describe.concurrent('LibreOffice', () => {
  test('a document with everything in it goes out, comes in, and goes out again', async () => {
    const { service, tempRoot } = open();
    const { buffer } = await service.exportDocxToLegacy(RICH, 'a.doc', '.doc');
    const imported = await service.importLegacyToDocx(buffer, 'a.wps', '.wps');
    expect(imported.engine).toBe('libreoffice');
    const snapshot = docxRoundTripSnapshot(imported.buffer);
    // The outer table has one row of two cells, the nested one the same, and the table next to it
    // one row of one cell: 3 rows and 5 cells.
    expect(snapshot).toMatchObject({
      footnotes: '脚注',
      endnotes: '尾注',
      comments: '批注',
      structures: { rows: 3, cells: 5 },
    });
    // These are the stored results in order, from PAGEREF with 9 to SEQ with 7, so none was
    // recalculated.
    expect(snapshot.body).toContain('9官网某文件某标题前条7');
    // The result needs no expectation, because the service reads its export back and rejects when
    // a part differs.
    await service.exportDocxToLegacy(imported.buffer, 'a.wps', '.wps');
    expect(readdirSync(tempRoot)).toEqual([]);
  });

  test('nothing that a document links to is loaded', async () => {
    let requests = 0;
    const server = createServer((_request, response) => response.end(PICTURE, () => requests++));
    // Port 0 lets the system choose a free port, which address() knows only once the server is
    // listening.
    await once(server.listen(0, '127.0.0.1'), 'listening');
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/a.png`;
    const [image, text] = [join(folder, 'private.png'), join(folder, 'private.txt')];
    writeFileSync(image, PICTURE);
    writeFileSync(text, 'PRIVATE');
    // The target is first written as a hyperlink. The replacements further down turn it into a
    // linked picture, with r:link on the blip and an image as the type of the relationship.
    const linked = (target: string) => picture('x').replace('r:embed="image:x"', `r:id="link:${target}"`);
    const body = [address, pathToFileURL(image).href].map((target) =>
      paragraph(linked(target), field(`INCLUDEPICTURE "${target}" \\d`, '')),
    );
    const source = readDocx(makeDocx({ body: [...body, paragraph(field(`INCLUDETEXT "${text}"`, '旧文'))] }));
    const docx = makeDocx({
      body: [],
      parts: {
        'word/document.xml': source.text('word/document.xml').replaceAll('<a:blip r:id', '<a:blip r:link'),
        'word/_rels/document.xml.rels': source
          .text('word/_rels/document.xml.rels')
          .replaceAll('/hyperlink"', '/image"'),
      },
    });
    // The server is closed even when the export fails, as it would otherwise stay open.
    const { buffer } = await open()
      .service.exportDocxToLegacy(docx, 'a.doc', '.doc')
      .finally(() => server.close());
    expect(requests).toBe(0);
    // Reading a local file causes no request, so the export itself is searched for the contents:
    // 40 bytes of the picture, and the text as UTF-16.
    for (const secret of [PICTURE.subarray(40, 80), Buffer.from('PRIVATE', 'utf16le')]) {
      expect(Buffer.from(buffer).includes(secret)).toBe(false);
    }
  });

  // Unlike test.each, test.for passes the row as one argument and the test context as the second,
  // which provides an expect bound to this test. The same bytes serve all rows; only the settings
  // change the outcome.
  test.for<[string, Partial<LegacyOfficeSettings>, string]>([
    ['CONVERSION_FAILED', {}, '无法读取该 DOC 文档'],
    ['TIMEOUT', { importTimeoutMs: 100 }, '检查 LibreOffice Writer'],
    ['CLIENT_MISSING', { libreOfficePath: join(folder, 'none') }, '需要安装并可正常启动 LibreOffice Writer'],
  ])('%s leaves nothing', async ([code, settings, text], { expect }) => {
    const { service, tempRoot } = open(settings);
    await expect(service.importLegacyToDocx(NO_DOCUMENT, 'a.doc', '.doc')).rejects.toMatchObject({
      message: expect.stringContaining(text),
      failures: [{ engine: 'libreoffice', code }],
    });
    expect(readdirSync(tempRoot)).toEqual([]);
    // The files must be gone as soon as the import rejects, but a process may take a moment longer
    // to vanish from the list.
    await expect.poll(() => processesIn(tempRoot)).toEqual([]);
  });

  test('a cancelled conversion leaves nothing', async ({ expect }) => {
    const { service, tempRoot } = open();
    const exporting = service.exportDocxToLegacy(RICH, 'a.doc', '.doc');
    // Cancelling any earlier might catch the job before LibreOffice runs, and would then prove
    // nothing about ending it.
    await expect.poll(() => processesIn(tempRoot).join()).toContain('soffice.bin');
    service.cancelAll();
    await expect(exporting).rejects.toMatchObject({ name: 'AbortError' });
    expect(readdirSync(tempRoot)).toEqual([]);
    await expect.poll(() => processesIn(tempRoot)).toEqual([]);
  });

  test('the sweep ends the process of an abandoned job, and no other', async () => {
    const { service, tempRoot } = open();
    // Both job folders look abandoned, but only the first process names its folder on the command
    // line, as LibreOffice does with its profile. The second must survive the sweep.
    const [own, other] = ['a', 'b'].map((name) => {
      const job = join(tempRoot, `tavrin-work-99999999-${name}`);
      const profile = name === 'a' ? `-env:UserInstallation=${pathToFileURL(join(job, 'libreoffice'))}` : 'x';
      const child = spawn(process.execPath, ['-e', 'setTimeout(() => {}, 60000)', '--', profile], {
        detached: true,
      });
      mkdirSync(join(job, 'libreoffice'), { recursive: true });
      // The exit is listened for before the sweep starts, so that it can't be missed.
      return { child, ended: once(child, 'exit') };
    });
    // Both folders are removed, though only one had a process to end.
    expect(await service.removeWorkOfEndedRuns()).toBe(2);
    other.child.kill('SIGTERM');
    // The second value of an exit event is the signal. SIGKILL comes from the sweep, while SIGTERM
    // shows that the other process lived until the test ended it.
    expect([(await own.ended)[1], (await other.ended)[1]]).toEqual(['SIGKILL', 'SIGTERM']);
  });
});
