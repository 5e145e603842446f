import { expect, it } from 'vitest';
import { documentOfLines, type TextLine } from '#tests/helpers/documents/canonical-lines.ts';
import { makePdf, PAGE_HEIGHT, PAGE_WIDTH } from '#tests/helpers/documents/pdf-fixtures.ts';
import { MarkdownExporter } from '../exporter/markdown-exporter.ts';

const COLUMNS = [60, 100, 200, 300, 400];
const ROWS = [100, 130, 180, 210];

/** The last row has one cell below the first three columns. */
const drawTable = () =>
  makePdf(({ page }) => {
    const rule = (x1: number, y1: number, x2: number, y2: number) =>
      page.drawLine({ start: { x: x1, y: PAGE_HEIGHT - y1 }, end: { x: x2, y: PAGE_HEIGHT - y2 } });
    for (const y of ROWS) rule(COLUMNS[0], y, COLUMNS[4], y);
    for (const [at, x] of COLUMNS.entries()) rule(x, ROWS[0], x, ROWS[at % 4 && at < 3 ? 2 : 3]);
  });

const LINES: TextLine[] = [
  ...['序号', '证据', '页码', '备注'].map((text, column) => ({ text, x: COLUMNS[column] + 4, y: 108 })),
  { text: '记录（与童', x: 104, y: 135 },
  { text: '1', x: 64, y: 148 },
  { text: '请先核对原件的', x: 304, y: 135 },
  { text: '复印件', x: 304, y: 161 },
  { text: '立群）', x: 104, y: 161 },
  { text: '合计', x: 64, y: 188 },
  { text: '1份', x: 304, y: 188 },
  { text: '证人：童立群', x: 60, y: 240 },
];

it('keeps the cells of a ruled table, empty ones too, and masks a name that two lines of a cell share', async () => {
  const canonicalDocument = documentOfLines(
    LINES.map((line) => ({ ...line, unit: { structure: { pdf: {} } } })),
  );
  Object.assign(canonicalDocument.pages![0], { width: PAGE_WIDTH, height: PAGE_HEIGHT });
  const start = canonicalDocument.text.indexOf('童立群');
  const copyOf = async (sourceBuffer: Uint8Array | undefined) => {
    const { markdown } = await new MarkdownExporter().export({
      sourceKind: 'text-pdf',
      fileName: '证据.pdf',
      sourceBuffer,
      canonicalDocument,
      originalText: canonicalDocument.text,
      matches: [
        {
          type: 'name_cn',
          original: '童立群',
          masked: '某人',
          position: { start, end: start + 3 },
          confidence: 1,
          meta: {},
        },
      ],
      preserveSourcePages: true,
      fullStar: false,
      allowExpandedRedaction: true,
      exemptedOriginals: [],
    });
    return markdown;
  };
  const row = (...cells: string[]) => `<tr>${cells.map((cell) => `<td>${cell}</td>`).join('')}</tr>`;
  const table = [
    row('序号', '证据', '页码', '备注'),
    row('1', '记录（与某人<br>）', '', '请先核对原件的复印件'),
    '<tr><td colspan="3">合计</td><td>1份</td></tr>',
  ];
  expect(await copyOf(await drawTable())).toContain(`<tbody>${table.join('')}</tbody>`);
  expect(await copyOf(Buffer.from('no PDF'))).toContain('合计');
});
