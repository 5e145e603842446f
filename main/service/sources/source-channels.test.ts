import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { zipSync } from 'fflate';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { ImportedFile, SourceRef } from '#bridge/contract/sources.ts';
import { DetectionResultCache } from '#main/ocr/pages/detection-result-cache.ts';
import { OcrDataCache } from '#main/ocr/pages/ocr-data-cache.ts';
import { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import { COMPOUND_FILE_SIGNATURE } from '#main/office/reading/compound-file.ts';
import { field, makeDocx, PICTURE, paragraph, picture } from '#tests/helpers/documents/docx-fixtures.ts';
import {
  changedFiles,
  readSource,
  readSourceForTask,
  registerSource,
  releaseSources,
  type SourceServices,
} from './source-channels.ts';
import { SourceRegistry } from './source-registry.ts';

let rootPath: string;
let services: SourceServices;

beforeEach(() => {
  rootPath = mkdtempSync(join(tmpdir(), 'source-channels-'));
  services = {
    registry: new SourceRegistry({ rootPath }),
    legacyOfficeBySource: new Map(),
    unlockedSourcePaths: new Map(),
    canonicalDocumentsBySource: new Map(),
    ocrLoads: new Map(),
    legacyOffice: new LegacyOfficeService(),
    ocr: null,
  };
});

afterEach(() => rmSync(rootPath, { recursive: true, force: true }));

/** A header, the table of sectors and the directory. */
function oldWorkbook(): Buffer {
  const file = Buffer.alloc(3 * 512);
  COMPOUND_FILE_SIGNATURE.copy(file);
  for (const [offset, value] of [
    [26, 3],
    [28, 0xfffe],
    [30, 9],
    [32, 6],
  ])
    file.writeUInt16LE(value, offset);
  for (const [offset, value] of [
    [44, 1],
    [48, 1],
    [60, 0xfffffffe],
    [68, 0xfffffffe],
  ])
    file.writeUInt32LE(value, offset);
  file.fill(0xff, 80, 1024);
  file.writeUInt32LE(0xfffffffd, 512);
  file.writeUInt32LE(0xfffffffe, 516);
  for (const [index, [name, type]] of [['Root Entry', 5] as const, ['Workbook', 2] as const].entries()) {
    const at = 1024 + 128 * index;
    file.write(name, at, 'utf16le');
    file.writeUInt16LE(2 * name.length + 2, at + 64);
    file[at + 66] = type;
  }
  return file;
}

describe('registering', () => {
  it('registers an encrypted workbook and asks for its password', async () => {
    const fileBuffer = Buffer.concat([COMPOUND_FILE_SIGNATURE, Buffer.from('rest')]);
    expect(await registerSource({ fileName: '账目.XLSX', fileBuffer }, services)).toMatchObject({
      success: true,
      needsPassword: true,
      sourceRef: { fileName: '账目.XLSX' },
    });
    const plain = await registerSource({ fileName: 'b.xlsx', fileBuffer: Buffer.from('PK') }, services);
    expect(plain).not.toHaveProperty('needsPassword');
  });

  it('tells what a file holds, by which a later change shows', async () => {
    const paths = ['a.md', 'b.md', 'c.md'].map((name) => join(rootPath, name));
    const files: ImportedFile[] = [];
    for (const path of paths) {
      writeFileSync(path, '原告张三');
      const answer = await registerSource({ filePath: path }, services);
      if (answer.success) files.push({ path, sha256: answer.sha256!, stamp: answer.stamp });
    }
    writeFileSync(paths[1], '原告李四');
    rmSync(paths[2]);
    expect(await changedFiles(files)).toEqual({ changed: [paths[1]] });
  });

  it('says of an old workbook under the new name what it is, and registers nothing', async () => {
    const answer = await registerSource({ fileName: '账目.xlsx', fileBuffer: oldWorkbook() }, services);
    expect(answer).toMatchObject({
      success: false,
      errorCode: 'LEGACY_EXCEL',
      error: expect.stringContaining('.xls'),
    });
    expect(services.registry.size).toBe(0);
  });

  it('refuses an old Word file that is none, and registers nothing', async () => {
    const answer = await registerSource({ fileName: '起诉状.doc', fileBuffer: [1, 2] as never }, services);
    expect(answer).toMatchObject({ success: false, errorCode: 'LEGACY_OFFICE_INPUT_INVALID' });
    expect(services.registry.size).toBe(0);
  });

  it('converts an old Word file unless it is a DOCX package under the old name', async () => {
    services.legacyOffice = {
      importLegacyToDocx: async () => ({
        buffer: Buffer.from('converted'),
        engine: 'word',
        engineVersion: '16',
        durationMs: 5,
      }),
    };
    const docx = zipSync({
      '[Content_Types].xml': new Uint8Array(1),
      'word/document.xml': new Uint8Array(1),
    });
    expect(await registerSource({ fileName: 'a.wps', fileBuffer: docx }, services)).toMatchObject({
      sourceRef: { fileName: 'a.wps', legacyOffice: { extension: '.wps', normalizationVersion: 3 } },
      legacyOffice: { internalDocxReused: true, normalizedInlineImages: 0 },
    });
    const other = zipSync({ 'a.txt': new Uint8Array(1) });
    const converted = await registerSource({ fileName: 'b.doc', fileBuffer: other }, services);
    expect(converted).toMatchObject({ legacyOffice: { engine: 'word', durationMs: 5 } });
    if (!converted.success) throw new Error(converted.error);
    expect((await services.registry.resolve(converted)).buffer.toString()).toBe('converted');
    expect(services.legacyOfficeBySource.get(converted.sourceRef.id)?.engineVersion).toBe('16');
  });

  it('knows an old Word file again that has been reviewed before, and one that was changed since', async () => {
    const packageOf = (text: string, time: string) =>
      makeDocx({
        body: [text, paragraph(field('TIME', time), picture('media/a.png'))],
        parts: { 'word/media/a.png': PICTURE },
      });
    let converted = packageOf('原告：张三', '08:00');
    services.legacyOffice = {
      importLegacyToDocx: async () => ({
        buffer: converted,
        engine: 'word',
        engineVersion: '16',
        durationMs: 5,
      }),
    };
    const register = async (file: string, reviewed?: SourceRef) => {
      const answer = await registerSource(
        { fileName: 'a.doc', fileBuffer: Buffer.from(file), reviewed },
        services,
      );
      if (!answer.success) throw new Error(answer.error);
      return answer.sourceRef;
    };
    const bytesOf = async (sourceRef: SourceRef) => (await services.registry.resolve({ sourceRef })).buffer;

    const stored = converted;
    const reviewed = await register('file');
    const older = (
      await services.registry.register({
        fileBuffer: stored,
        legacyOffice: { extension: '.doc', normalizationVersion: 3 },
      })
    ).sourceRef;
    converted = packageOf('原告：张三', '09:00');
    expect(await bytesOf(await register('file', reviewed))).toEqual(stored);
    expect(await bytesOf(await register('file', older))).toEqual(stored);
    expect(await bytesOf(await register('changed', reviewed))).toEqual(converted);
    converted = packageOf('原告：李四', '08:00');
    expect(await bytesOf(await register('changed', older))).toEqual(converted);
  });

  it('answers a missing file as a failure', async () => {
    const answer = await registerSource({ filePath: join(rootPath, 'gone.xlsx') }, services);
    expect(answer).toEqual({ success: false, error: '原始文件不存在，无法登记 sourceRef' });
  });
});

describe('recognised pages', () => {
  let pages: OcrDataCache;
  let results: DetectionResultCache;
  let engine: string | undefined;

  beforeEach(() => {
    pages = new OcrDataCache();
    results = new DetectionResultCache();
    engine = undefined;
    services.ocr = {
      pages,
      results,
      cacheScope: async () => (engine ? { engine, keySuffix: `${engine}:1` } : null),
    };
  });

  const register = async (fileName: string) => {
    const answer = await registerSource({ fileName, fileBuffer: Buffer.from(fileName) }, services);
    if (!answer.success) throw new Error(answer.error);
    return answer.sourceRef;
  };

  it('follow the file name to its source and seed the cache of the engine that made them', async () => {
    pages.set('scan.pdf', [
      { pageNumber: 1, lines: [{ text: '甲' }, { text: '乙', confidence: Number.NaN }] },
    ]);
    const sourceRef = await register('scan.pdf');
    engine = 'other';
    await readSourceForTask({ sourceRef }, services);
    expect(results.stats().files).toBe(0);
    engine = 'cpu_paddle';
    await readSourceForTask({ sourceRef }, services);
    const hash = results.calculateBufferHash(Buffer.from('scan.pdf'));
    expect(results.get(`${hash}:cpu_paddle:1`)?.pages[0]).toMatchObject({
      ocrText: '甲\n乙',
      pageWidth: 0,
      lines: [{ confidence: 0, bbox: { x: 0, y: 0, width: 0, height: 0 } }, { confidence: 0 }],
    });
    expect(await releaseSources([sourceRef.id], services)).toMatchObject({ removedEngineCaches: 1 });
  });

  it('go with their source, those under the bare name with the last source of that name', async () => {
    pages.set('scan.pdf', [{ pageNumber: 1 }]);
    const first = await register('scan.pdf');
    const second = await register('scan.pdf');
    services.unlockedSourcePaths.set(first.id, '/locked.pdf');
    expect(await releaseSources([first.id, first.id, '', 7], services)).toMatchObject({ released: 1 });
    const keys = ['scan.pdf', `source:${first.id}`, `source:${second.id}`];
    expect(keys.map((key) => pages.get(key)?.length)).toEqual([1, undefined, 1]);
    expect(services.unlockedSourcePaths.size).toBe(0);
    await releaseSources([second.id], services);
    expect(pages.stats().files).toBe(0);
  });
});

it('tells a reference that holds no more from a file that can not be read', async () => {
  const read = async (openReadStream: () => Readable) => {
    const { sourceRef } = await services.registry.registerProvider({
      ...{ fileName: '合同.md', size: 5 },
      provider: { openReadStream },
    });
    return readSource(sourceRef, services);
  };
  expect(await read(() => Readable.from([Buffer.from('cut')]))).toMatchObject({
    errorCode: 'SOURCE_REF_EXPIRED',
  });
  const broken = () => {
    throw new Error('磁盘无响应');
  };
  expect(await read(broken)).toMatchObject({ errorCode: 'READ_SOURCE_FAILED', error: '磁盘无响应' });
});
