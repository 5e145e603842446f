// What a heading, a label or the digits themselves say of a value holds in each kind of document.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { grayscale } from '@cantoo/pdf-lib';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { makeDocx, table } from './helpers/documents/docx-fixtures.ts';
import { drawChinese, makePdf, type PdfTools } from './helpers/documents/pdf-fixtures.ts';
import { workbookOf } from './helpers/documents/xlsx-fixtures.ts';
import { registerFile } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';

/** Paragraphs and tables. */
type Block = string | string[][];

const TYPES = ['name_cn', 'org_name', 'phone', 'bank_card', 'wechat_id', 'contract_amount'];
const rowsOf = (blocks: Block[]) =>
  blocks.flatMap((block) => (typeof block === 'string' ? [[block]] : [...block, []]));

const WRITERS: Record<string, (blocks: Block[]) => Uint8Array | string | Promise<Uint8Array>> = {
  docx: (blocks) =>
    makeDocx({ body: blocks.map((block) => (typeof block === 'string' ? block : table(...block))) }),
  md: (blocks) => {
    const line = (cells: string[]) => `| ${cells.join(' | ')} |`;
    const tableOf = ([head, ...rows]: string[][]) =>
      [head, head.map(() => '---'), ...rows].map(line).join('\n');
    return blocks.map((block) => (typeof block === 'string' ? block : tableOf(block))).join('\n\n');
  },
  xlsx: (blocks) => {
    const cell = (text: string) =>
      /^\d{1,5}$/.test(text) ? `<c><v>${text}</v></c>` : `<c t="inlineStr"><is><t>${text}</t></is></c>`;
    const rows = rowsOf(blocks).map((row) => `<row>${row.map(cell).join('')}</row>`);
    return workbookOf({ rows: rows.join('') });
  },
  pdf: (blocks) =>
    makePdf((tools) => {
      for (const [y, row] of rowsOf(blocks).entries())
        for (const [x, text] of row.entries())
          drawCell(tools, text, 50 + 130 * x, 740 - 20 * y, row.length > 1);
    }),
};

function drawCell(tools: PdfTools, text: string, x: number, y: number, isInTable: boolean): void {
  const border = { borderWidth: 1, borderColor: grayscale(0) };
  if (isInTable) tools.page.drawRectangle({ x: x - 4, y: y - 6, width: 130, height: 20, ...border });
  if (text) drawChinese(tools, text, { x, y, size: 10 });
}

const people = (...names: string[]) =>
  names.map((name, index) => [`${index + 1}`, `2024-03-1${index}`, name, '已核对']);

const CASES: { says: string; blocks: Block[]; masked: string[]; readable?: string[] }[] = [
  {
    says: 'a mobile number is one whatever letters touch it',
    blocks: [
      '报名请加V13812345678咨询，或者QQ/WX13912345671。',
      [
        ['序号', '联系方式', '说明'],
        ['1', '13712345672Email', '甲'],
        ['2', '见说明', 'vx13612345673'],
      ],
    ],
    masked: ['13812345678', '13912345671', '13712345672', '13612345673'],
  },
  {
    says: 'an account is one beside any bank of its sentence',
    blocks: [
      '退款请转40102233445566农商行，余款付3301928374655海州农信社。',
      '另付8730105812204455，系本人在滨河新区人民路办事时去的海州银行。',
    ],
    masked: ['40102233445566', '3301928374655', '8730105812204455'],
  },
  {
    says: 'an empty field of the title heads no column',
    blocks: [
      [
        ['货款对账明细', '', '', '编号：'],
        ['日期', '品名', '数量', '金额'],
        ['2024-03-01', '钢管', '12', '3560'],
        ['2024-03-05', '角铁', '8', '1280'],
        ['2024-03-09', '螺丝', '20', '4610'],
      ],
    ],
    masked: ['3560', '1280', '4610'],
    readable: ['12', '20'],
  },
  {
    says: 'the first row of a form is no heading',
    blocks: [
      [
        ['微信ID', 'lanfeng88', '备注', '无'],
        ['收货人', '左右', '付款方式', '转账'],
        ['家属', '江河', '职务', '经理'],
      ],
    ],
    masked: ['lanfeng88', '左右', '江河'],
    readable: ['转账', '经理'],
  },
  {
    says: 'people may be called by everyday words',
    blocks: [
      [['序号', '日期', '收货人', '备注'], ...people('左右', '王建国', '凌晨', '李秀英', '方便', '待定')],
      '工程三十天左右完成，双方应当方便对方施工。',
    ],
    masked: ['左右', '凌晨', '方便'],
    readable: ['待定'],
  },
  {
    says: 'a unit speaks for its own table',
    blocks: [
      [
        ['项目', '收费金额（单位：万元）'],
        ['审计服务', '12.5'],
        ['咨询服务', '8.6'],
      ],
      '各检测点的读取结果如下。',
      [
        ['检测点', '第一次', '第二次', '日期'],
        ['东侧', '3650', '128', '2024-03-01'],
        ['西侧', '2480', '96', '2024-03-02'],
        ['南侧', '1733', '71', '2024-03-03'],
      ],
    ],
    masked: ['12.5', '8.6'],
    readable: ['3650', '128', '2480', '96'],
  },
];

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp();
});
afterAll(() => app.stop());

async function textsFoundIn(filePath: string): Promise<string[]> {
  const sourceRef = await registerFile(app.page, filePath);
  if (!filePath.endsWith('.xlsx'))
    return app.page.evaluate(async (ref) => {
      const answer = await window.pelno!.desensitization.detectOnly({ sourceRef: ref, enabledRules: [] });
      return 'matches' in answer ? answer.matches.map(({ original }) => original) : [];
    }, sourceRef);
  return app.page.evaluate(
    async (ref, enabledTypes) => {
      const { excel } = window.pelno!;
      const imported = await excel.import({ sourceRefs: [ref] });
      if (!('documents' in imported)) return [];
      const [{ sessionId }] = imported.documents;
      const found = await excel.detect({ sessionId, enabledTypes });
      return 'entities' in found ? found.entities.map(({ text }) => text) : [];
    },
    sourceRef,
    TYPES,
  );
}

describe.each(CASES)('$says', ({ blocks, masked, readable = [] }) => {
  test.each(Object.entries(WRITERS))('in %s', async (kind, write) => {
    const path = join(await temporaryFolder(), `登记.${kind}`);
    writeFileSync(path, await write(blocks));
    const found = (await textsFoundIn(path)).map((text) => text.replace(/\s/g, ''));
    for (const text of masked) expect(found).toContainEqual(expect.stringContaining(text));
    for (const text of readable) expect(found).not.toContain(text);
  });
});
