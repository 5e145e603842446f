// A document of each kind as the workbench puts it into a project. PDFs are in `review-files.ts`.

import { MarkdownInputAdapter } from '#main/markdown/markdown-input-adapter.ts';
import { SECRET_NAME, scanDocument } from '../review-files.ts';

export const MARKDOWN_SOURCE = Buffer.from(`原告${SECRET_NAME}\n\n![图](a.png)\n`);

function documentOf<Review, Export, Detection>(
  id: string,
  fileKind: string,
  extension: string,
  review: Review,
  exportState: Export,
  detection?: Detection,
) {
  const common = scanDocument(id);
  const { isPreviewMode, hasVisitedPreview, enablePseudonymization, maskStyle } = common.review;
  const draft = { isPreviewMode, hasVisitedPreview, enablePseudonymization, maskStyle, pseudonymEntries: [] };
  return {
    id,
    fileName: `${id}.${extension}`,
    fileKind,
    sourceEntry: `documents/${id}/source.${extension}`,
    route: common.route,
    detection: { documentText: common.detection.documentText, entities: [], bboxes: [], ...detection },
    review: { schemaVersion: 1, kind: fileKind, ...draft, ...review },
    exportState: { kind: fileKind, exportMarkdown: false, pseudonymTableName: '对照表', ...exportState },
  };
}

export function wordDocument(id: string, review: object = {}) {
  const entities = [
    { id: 'e', type: 'name_cn', text: SECRET_NAME, startOffset: 2, endOffset: 6, meta: { noteId: 1 } },
  ];
  const viewport = { scrollTop: 0, scrollLeft: 0, zoom: 1, searchText: '' };
  return documentOf(
    id,
    'docx',
    'docx',
    { entities, viewport, ...review },
    { pseudonym: false, fullMask: false },
  );
}

export function pictureDocument(id: string, review: object = {}) {
  const activeBBoxes = [
    { id: 'b', text: SECRET_NAME, entityType: 'name_cn', x: 1, y: 1, width: 9, height: 9 },
  ];
  const draft = { activeBBoxes, deletedBBoxes: [], viewport: { scale: 1 }, ...review };
  return documentOf(id, 'image', 'png', draft, { redact: true, redactPseudo: false, maskStyle: 'black' });
}

export function sheetDocument(id: string, review: object = {}) {
  const cell = {
    id: 'e',
    sheetId: 's',
    cellRef: 'A1',
    type: 'name_cn',
    text: SECRET_NAME,
    replacement: '',
    start: 0,
    end: 4,
  };
  const entities = [
    { ...cell, target: 'value', action: 'pseudonym', deleted: false, selected: true, manual: false },
  ];
  return documentOf(id, 'excel', 'xlsx', { entities, enabledTypes: [], ...review }, {});
}

export function markdownDocument(id: string) {
  const { sidecar } = new MarkdownInputAdapter().parse(`${id}.md`, MARKDOWN_SOURCE);
  const offsets = { startOffset: 2, endOffset: 6, sourceStart: 2, sourceEnd: 6 };
  const entity = {
    id: 'e',
    type: 'name_cn',
    text: SECRET_NAME,
    textHash: '',
    region: 'text',
    customReplacement: '',
    usePseudonym: false,
  };
  const review = {
    schemaVersion: 2,
    exportMode: 'default_star',
    pseudonymTableName: '对照表',
    entities: [{ ...entity, ...offsets }],
    blockerDecisions: [{ blockerId: sidecar.blockers[0].id, action: 'remove' }],
  };
  return documentOf(
    id,
    'markdown',
    'md',
    review,
    { mode: 'default_star', sourceExtension: '.md' },
    { markdownSourceSidecar: sidecar },
  );
}
