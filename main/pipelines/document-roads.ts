import type { InputDocumentKind } from '#main/engine/routing/material-route.ts';
import { codedError } from '#shared/errors.ts';

export type DocumentKind = Exclude<InputDocumentKind, 'unsupported'>;

const ROADS: Readonly<Record<DocumentKind, { built: boolean; label: string }>> = {
  docx: { built: true, label: ' Word/WPS ' },
  markdown: { built: true, label: ' Markdown ' },
  pdf: { built: false, label: ' PDF ' },
  image: { built: false, label: '图片' },
};

export function noRoadError(kind: DocumentKind): Error {
  return codedError('DOCUMENT_KIND_UNAVAILABLE', `当前版本还不能处理${ROADS[kind].label}文件。`);
}

/** The one place that refuses a kind of document which this version can't take from file to findings. */
export function assertHasRoad(kind: DocumentKind): void {
  if (!ROADS[kind].built) throw noRoadError(kind);
}

/** Takes the place of a road in a table that needs an entry for every kind. */
export function withoutRoad(kind: DocumentKind): () => Promise<never> {
  return () => Promise.reject(noRoadError(kind));
}
