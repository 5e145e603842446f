// The name model may die while the cells of a document are read, when its text has been read already.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import { setUserDataPath } from '#main/base/paths.ts';
import { setNerService } from '#main/engine/ner/ner-service.ts';
import { createOcrServices, type OcrServices } from '#main/ocr/ocr-services.ts';
import { resolveOcrSetup } from '#main/ocr/runner/runner-setup.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import { createVisualServices } from '#main/visual/visual-services.ts';
import type { AppPage } from '#platform/types.ts';
import { makeDocx, table } from '#tests/helpers/documents/docx-fixtures.ts';
import { drawChinese, makePdf } from '#tests/helpers/documents/pdf-fixtures.ts';
import { useNameModel, useNoNameModel } from '#tests/helpers/documents/tables.ts';
import { drawTextPicture } from '#tests/helpers/documents/text-pictures.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import type { ServiceState } from '../service-state.ts';
import { recogniseTable } from '../tables/recognise-table.ts';
import { TableSessions } from '../tables/table-sessions.ts';
import { DETECTION_RUNS, detectOnly } from './detect-request.ts';

const ROWS = [
  ['姓名', '单位', '联系地址'],
  ['李秀英', '青州恒运商贸有限公司', '青州市云门山路八号'],
];

const pdfFile = () =>
  makePdf((tools) => {
    for (const y of [600, 570, 540]) tools.page.drawLine({ start: { x: 60, y }, end: { x: 540, y } });
    for (const x of [60, 160, 350, 540]) tools.page.drawLine({ start: { x, y: 600 }, end: { x, y: 540 } });
    for (const [row, texts] of ROWS.entries())
      for (const [column, text] of texts.entries())
        drawChinese(tools, text, { x: [70, 170, 360][column], y: 580 - 30 * row });
  });

const pictureFile = () =>
  drawTextPicture(
    { width: 1200, height: 500 },
    [ROWS[0], ROWS[1], ['王建国', '青州云门食品有限公司', '青州市驼山路十号']].flatMap((texts, row) =>
      texts.map((text, column) => ({ text, x: [60, 300, 740][column], y: 100 + 70 * row })),
    ),
  ).png;

const markdown = ROWS.toSpliced(1, 0, ['--', '--', '--']).map((row) => `| ${row.join(' | ')} |`);

const DOCUMENTS: Record<string, () => Uint8Array | Promise<Uint8Array>> = {
  'a.docx': () => makeDocx({ body: ['联系人名单', table(...ROWS)] }),
  'a.md': () => Buffer.from(['联系人名单', '', ...markdown].join('\n')),
  'a.pdf': pdfFile,
  'a.png': pictureFile,
};

const folder = mkdtempSync(join(tmpdir(), 'names-in-cells-'));
let ocr: OcrServices;
let state: ServiceState;

beforeAll(() => {
  setUserDataPath(join(folder, 'data'));
  ocr = createOcrServices({ userDataPath: folder, setup: resolveOcrSetup(false) });
  state = serviceStateWith({ engines: new EngineFactory({ ocr, visual: createVisualServices() }) });
});
afterAll(async () => {
  await ocr.stop();
  setNerService(undefined);
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

const page = { id: 1, send: () => undefined, onGone: () => () => undefined } as unknown as AppPage;

test.each(Object.keys(DOCUMENTS))(
  'whoever reviews %s is told, and without anybody the task ends',
  async (fileName) => {
    const fileBuffer = Buffer.from(await DOCUMENTS[fileName]());
    const detect = async (acceptsRulesAlone: boolean) => {
      const { sourceRef } = await state.registry.register({ fileName, fileBuffer });
      const request = { sourceRef, fileName, enabledRules: [], acceptsRulesAlone };
      return (await detectOnly(state, page, request, DETECTION_RUNS)) as DetectOnlyResult;
    };
    useNameModel({});
    expect(await detect(true)).toMatchObject({ success: true });
    expect((await detect(true)).hasOnlyRules).toBeUndefined();
    useNameModel({}, { failsOn: '表格第' });
    expect(await detect(true)).toMatchObject({ success: true, hasOnlyRules: true });
    expect(await detect(false)).toMatchObject({ success: false, errorCode: 'NER_UNAVAILABLE' });
  },
);

test('a spreadsheet keeps what the rules find, for whoever reviews it', async () => {
  const sessions = new TableSessions(state);
  const fileBuffer = Buffer.from('姓名,电话\n李秀英,13812345678');
  const session = await sessions.openFile(page, { fileName: 'a.csv', fileBuffer });
  const detect = (acceptsRulesAlone: boolean) => {
    const request = { sessionId: session.id, enabledTypes: ['phone'], acceptsRulesAlone };
    return recogniseTable(page, request, { ...state, sessions });
  };
  useNoNameModel();
  expect(await detect(true)).toMatchObject({ hasOnlyRules: true, entities: [{ text: '13812345678' }] });
  await expect(detect(false)).rejects.toMatchObject({ code: 'NER_UNAVAILABLE' });
  useNameModel({});
  expect((await detect(true)).hasOnlyRules).toBeUndefined();
  await sessions.close(session);
});
