// What the review read in a Word file's pictures, which a conversion of the file can't see.

import { escapeBlockText } from '#main/markdown/markdown-escapes.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';

export interface ImageTextAppendix {
  markdown: string;
  appendedLineCount: number;
  imageCount: number;
}

const TITLE = '## 图片识别文字';

/**
 * Leaves the Markdown untouched if no picture has text. Otherwise the lines are grouped by picture
 * in document order, and the pictures are numbered by their first line, since a Map keeps the
 * order of insertion.
 */
export function appendDocxImageOcrText(
  markdown: string,
  document: Pick<CanonicalDocumentSidecar, 'units'> | undefined,
): ImageTextAppendix {
  // The filter returns a new array, so sorting doesn't reorder the units of the document.
  const units = (document?.units ?? []).filter(isImageLine).sort((a, b) => a.order - b.order);
  if (units.length === 0) return { markdown, appendedLineCount: 0, imageCount: 0 };
  const images = new Map<unknown, string[]>();
  for (const { structure, text } of units) {
    const { sourceImagePath, imageId } = structure?.docx ?? {};
    // A unit with neither path nor id counts as a picture of its own: after two pictures it gets
    // "image-3", and the next such unit "image-4".
    const key = sourceImagePath ?? imageId ?? `image-${images.size + 1}`;
    const lines = images.get(key) ?? [];
    images.set(key, [...lines, escapeBlockText(text.trim())]);
  }
  const sections = [...images.values()].map((lines, index) =>
    [`### 图片 ${index + 1}`, ...lines].join('\n\n'),
  );
  const body = markdown.trimEnd();
  // An empty body adds no blank lines before the title.
  return {
    markdown: `${body && `${body}\n\n`}${TITLE}\n\n\n\n${sections.join('\n\n')}\n`,
    appendedLineCount: units.length,
    imageCount: images.size,
  };
}

function isImageLine({ sourceRegion, quality, text }: CanonicalSidecarUnit): boolean {
  return sourceRegion === 'image' && quality?.source === 'ocr' && text.trim() !== '';
}
