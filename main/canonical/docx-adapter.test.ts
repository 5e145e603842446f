import { expect, it } from 'vitest';
import type { DocxStructuredInput, DocxStructuredUnit } from '#shared/docx/structured-input.ts';
import { docxSidecarToSourceDocumentChecked } from './docx-adapter.ts';

function adapt(units: Partial<DocxStructuredUnit>[], unsupportedRegions: object[] = []) {
  const sidecar = {
    schemaVersion: 'docx-structured-input-0.1',
    units: units.map((unit) => ({
      unitId: 'body-0',
      sourceRegion: 'body',
      kind: 'paragraph',
      text: '正文',
      anchorStatus: 'ok',
      anchor: {},
      ...unit,
    })),
    unsupportedRegions,
  } as unknown as DocxStructuredInput;
  return docxSidecarToSourceDocumentChecked({ sidecar, fileName: 'a.docx', fileHash: '0'.repeat(64) });
}

it('turns units into source units with their places in the document', () => {
  const { document, report } = adapt([
    { start: 0, end: 2 },
    { sourceRegion: 'table', kind: 'table_cell' },
    { sourceRegion: 'image', kind: 'ocr_line', anchor: { zipPath: 'word/media/a.png' } },
  ]);
  expect(report).toMatchObject({ passed: true, issues: [] });
  expect(document.units).toMatchObject([
    {
      unitId: 'body-0',
      role: 'body',
      anchors: [{ textSpan: { start: 0, end: 2 } }, { structureRef: { path: ['doc-part', 'body'] } }],
    },
    { unitId: 'body-0#1', anchors: [{ structureRef: { path: ['doc-part', 'body', 'table'] } }] },
    {
      unitId: 'body-0#2',
      role: 'uncertain_ocr',
      qualitySource: 'ocr',
      meta: { docxZipPath: 'word/media/a.png' },
    },
  ]);
});

it('reports units that break the contract', () => {
  expect(adapt([{ text: '' }]).report.checks).toEqual([{ id: 'schema', passed: false }]);
  const unknown = adapt([{ sourceRegion: 'margin' as never }]);
  expect(unknown.document.units[0]).toMatchObject({ role: 'unknown', anchors: [{ textSpan: { end: 2 } }] });
  expect(unknown.report.issues.map((issue) => issue.message)).toEqual([
    'textSpan 锚点必须伴随 structureRef（doc-part 词表标注）',
  ]);
});

it('names the regions that the user must check', () => {
  const { document } = adapt(
    [],
    [
      { region: 'header', reason: '近似', userVisible: false },
      { region: 'textbox', reason: '重复', userVisible: true },
    ],
  );
  expect(document.warnings).toEqual([
    '[hidden-text-conflict] DOCX header: 近似',
    '[unmapped-text-provenance] DOCX textbox: 重复（用户可见）',
  ]);
});
