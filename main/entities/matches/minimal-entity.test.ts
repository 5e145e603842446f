import { expect, it } from 'vitest';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { toMinimalDetectionEntity } from './minimal-entity.ts';

const BOX = { x: 1, y: 2, width: 3, height: 4 };

function entity(meta: PIIMatchMeta, extra: Partial<PIIMatch> = {}, index = 0) {
  const match = { type: 'phone', original: '138', masked: '***', confidence: 0.9, meta, ...extra };
  return toMinimalDetectionEntity(match as PIIMatch, index, (name) => name.split('.').pop() ?? 'other');
}

it('tells the detector from the hand', () => {
  const cases: [meta: PIIMatchMeta, detection: string, operation?: string][] = [
    [{ source: 'must_redact:id_card' }, 'must_redact:id_card'],
    [{ source: 'user' }, 'unknown', 'user'],
    [{ source: 'ner_direct', manual: true }, 'ner_direct', 'manual'],
    [{ source: 'manual', detectionSource: 'ner_direct' }, 'ner_direct', 'manual'],
  ];
  for (const [meta, detectionSource, operationSource] of cases) {
    const made = entity(meta);
    expect([made.detectionSource, made.operationSource]).toEqual([detectionSource, operationSource]);
    expect(made.sourceChain[0]).toMatchObject({ phase: 'detect', source: detectionSource });
  }
  expect(entity({ source: 'user' }, { source: 'ruleset-force-detect' }).detectionSource).toBe(
    'ruleset-force-detect',
  );
});

it('says how surely a match is located', () => {
  const position = { start: 3, end: 6 };
  const anchor = (meta: PIIMatchMeta, extra: Partial<PIIMatch> = {}) => entity(meta, extra).anchors[0];
  expect(anchor({ fileName: 'a.docx' }, { position })).toEqual({ status: 'ok' });
  expect(anchor({ fileName: 'a.pdf' }, { position })).toEqual({
    status: 'approximate',
    reason: '仅有文本偏移或页码，缺少页面框坐标',
  });
  expect(anchor({}, { pageNumber: 2 })).toEqual({
    status: 'approximate',
    reason: '仅有页码，缺少可靠位置框',
    pageNumber: 2,
  });
  expect(anchor({})).toEqual({ status: 'missing', reason: '缺少文本偏移、页码和页面框坐标' });
  expect(anchor({ bbox: { ...BOX, width: 0 } }).status).toBe('missing');
  expect(anchor({ bbox: BOX, anchorStatus: 'approximate' })).toEqual({ status: 'approximate', bbox: BOX });
});

it('reads what it can of a malformed match', () => {
  const steps = Array.from({ length: 20 }, (_, index) => ({ source: `s${index}` }));
  const made = entity(
    {
      sourceChain: ['no step', ...steps] as PIIMatchMeta['sourceChain'],
      evidence: { previewText: ' ', pageNumber: 9 },
      bboxes: Array(10).fill(BOX),
    },
    { context: ' 电话138 ', pageNumber: 1 },
    9,
  );
  expect(made.entityId).toBe('pii-10');
  expect(made.sourceChain).toHaveLength(16);
  expect(made.evidence).toEqual({
    previewText: '138',
    contextPreview: '电话138',
    pageNumber: 9,
    bboxCount: 10,
  });
  expect(made.anchors[0].bboxes).toHaveLength(8);
  expect(toMinimalDetectionEntity({} as PIIMatch, 0, () => 'other')).toMatchObject({
    type: 'unknown',
    text: '',
    anchors: [{ status: 'missing' }],
    meta: { legacyType: 'PIIMatch' },
  });
});
