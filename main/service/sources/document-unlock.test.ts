import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import { strToU8, zipSync } from 'fflate';
import officeCrypto from 'officecrypto-tool';
import { getDocument, VerbosityLevel } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import { decryptOffice, unlockSource } from './document-unlock.ts';
import { registerSourceRef, type SourceServices } from './source-channels.ts';
import { SourceRegistry } from './source-registry.ts';

const WRONG = { error: '密码不正确，请重试', errorCode: 'DOCUMENT_PASSWORD_INVALID' };

let folder: string;
let services: SourceServices;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'unlock-'));
  services = {
    registry: new SourceRegistry({ rootPath: join(folder, 'managed') }),
    legacyOfficeBySource: new Map(),
    unlockedSourcePaths: new Map(),
    canonicalDocumentsBySource: new Map(),
    ocrLoads: new Map(),
    legacyOffice: new LegacyOfficeService({
      tempRoot: folder,
      powershellPath: '',
      libreOfficePath: join(folder, 'none'),
    }),
    ocr: null,
  };
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** What the library reads and writes its containers with. */
const compoundFiles = createRequire(import.meta.resolve('officecrypto-tool'))('cfb');

async function unlock(fileName: string, fileBuffer: Uint8Array, ...passwords: string[]) {
  const sourceRef = await registerSourceRef({ fileName, fileBuffer }, services);
  const answers = [];
  for (const password of passwords) answers.push(await unlockSource({ sourceRef, password }, services));
  return { sourceRef, answers };
}

async function readUnlocked(answer: Awaited<ReturnType<typeof unlockSource>>): Promise<Buffer> {
  if (!answer.success) throw new Error(answer.error);
  return (await services.registry.resolve({ sourceRef: answer.sourceRef })).buffer;
}

async function makePdf(protection?: Parameters<PDFDocument['encrypt']>[0]): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  document.addPage([200, 100]).drawText('Case 4711');
  document.setSubject('合同（尨）\\保密');
  if (protection) document.encrypt(protection);
  return document.save();
}

async function readPdf(data: Buffer): Promise<unknown> {
  const task = getDocument({ data: new Uint8Array(data), verbosity: VerbosityLevel.ERRORS });
  const document = await task.promise;
  const { items } = await (await document.getPage(1)).getTextContent();
  const { info } = await document.getMetadata();
  await task.destroy();
  return [
    items.map((item) => ('str' in item ? item.str : '')).join(''),
    (info as { Subject: string }).Subject,
  ];
}

test('an office document is unlocked in memory and takes the place of the locked one', async () => {
  const plain = Buffer.from(zipSync({ 'word/document.xml': strToU8('<w:t>甲方</w:t>') }));
  const path = join(folder, '合同.docx');
  writeFileSync(path, officeCrypto.encrypt(plain, { password: '开门' }));
  const locked = await registerSourceRef({ filePath: path }, services);

  expect(await unlockSource({ sourceRef: locked, password: '关门' }, services)).toMatchObject(WRONG);
  const answer = await unlockSource({ sourceRef: locked, password: '开门' }, services);
  expect(await readUnlocked(answer)).toEqual(plain);
  expect(answer).toMatchObject({ sourceRef: { fileName: '合同.docx' } });
  expect([...services.unlockedSourcePaths.values()]).toEqual([path]);
  expect(services.registry.get(locked.id)).toBeUndefined();

  const workbook = officeCrypto.encrypt(plain, { password: 'a', type: 'standard' });
  const { answers } = await unlock('账目.XLSX', workbook, 'b', 'a');
  expect(answers[0]).toMatchObject(WRONG);
  expect(await readUnlocked(answers[1])).toEqual(plain);
});

test('a forged file that asks for days of work is given up', async () => {
  const locked = officeCrypto.encrypt(Buffer.from('PK'), { password: 'a' });
  const file = compoundFiles.read(locked, { type: 'buffer' });
  const key = Buffer.from(compoundFiles.find(file, '/EncryptionInfo').content).toString('latin1');
  const forged = Buffer.from(key.replace(/spinCount="\d+"/g, 'spinCount="4000000000"'), 'latin1');
  compoundFiles.utils.cfb_add(file, '/EncryptionInfo', forged);
  const answer = decryptOffice(Buffer.from(compoundFiles.write(file, { type: 'buffer' })), 'a', 500);
  await expect(answer).rejects.toMatchObject({ code: 'WORKER_TIMEOUT' });
});

test('a protected PDF is unlocked with the right password and leaves no file behind', async () => {
  const content = ['Case 4711', '合同（尨）\\保密'];
  const locked = await makePdf({ userPassword: 'open', ownerPassword: 'own', permissions: {} });
  const { answers } = await unlock('a.pdf', locked, 'wrong', 'open');
  expect(answers[0]).toMatchObject(WRONG);
  expect(await readPdf(await readUnlocked(answers[1]))).toEqual(content);

  const restricted = await makePdf({ userPassword: '', ownerPassword: 'own', permissions: {} });
  for (const bytes of [restricted, await makePdf()]) {
    for (const password of ['anything', '']) {
      const { answers: others } = await unlock('b.pdf', bytes, password);
      expect(await readPdf(await readUnlocked(others[0]))).toEqual(content);
    }
  }

  const damaged = await unlock('c.pdf', Buffer.from('%PDF-1.7 nothing more'), 'open');
  expect(damaged.answers[0]).toMatchObject({ error: 'PDF 解锁失败或文件过大' });
  const ownWork = `tavrin-work-${process.pid}-`;
  expect(readdirSync(tmpdir()).filter((name) => name.startsWith(ownWork))).toEqual([]);
});

test('an old Word file is converted once it is unlocked', async () => {
  const file = compoundFiles.utils.cfb_new();
  compoundFiles.utils.cfb_add(file, 'WordDocument', Buffer.alloc(512));
  const doc = Buffer.from(compoundFiles.write(file, { type: 'buffer' }));

  expect((await unlock('起诉状.doc', doc, 'a')).answers[0]).toMatchObject({
    errorCode: 'LEGACY_OFFICE_CLIENT_MISSING',
    error: expect.stringContaining('需要安装'),
  });
  const sourcePages = [{ pageNumber: 1, label: '1', text: '起诉状' }];
  services.legacyOffice = {
    importLegacyToDocx: async (bytes) => ({
      buffer: Buffer.concat([Buffer.from('converted '), bytes]),
      engine: 'word',
      engineVersion: '16',
      sourcePages,
      durationMs: 5,
    }),
  };
  const answer = (await unlock('起诉状.doc', doc, 'a')).answers[0];
  const legacyOffice = { extension: '.doc', engine: 'word', engineVersion: '16', normalizationVersion: 3 };
  expect(answer).toMatchObject({ success: true, sourceRef: { legacyOffice } });
  expect((await readUnlocked(answer)).subarray(10)).toEqual(doc);
  expect([...services.legacyOfficeBySource.values()]).toMatchObject([{ ...legacyOffice, sourcePages }]);
});

test('what can not be unlocked is refused with its reason', async () => {
  const noPassword = '请输入文档的打开密码';
  const onlyThese = '目前仅支持解锁 Word/WPS、PDF 和 XLSX 表格';
  const { answers } = await unlock('a.pptx', Buffer.from('PK'), '', 'x'.repeat(4097), 'x');
  expect(answers.map((answer) => !answer.success && answer.error)).toEqual([
    noPassword,
    noPassword,
    onlyThese,
  ]);
  const gone = await unlockSource({ sourceRef: { id: 'gone' }, password: 'x' }, services);
  expect(gone).toMatchObject({ error: '文件已失效，请重新导入' });
  expect((await unlock('b.docx', Buffer.from('no document'), 'x')).answers[0]).toMatchObject({
    errorCode: 'DOCUMENT_UNLOCK_FAILED',
  });
});
