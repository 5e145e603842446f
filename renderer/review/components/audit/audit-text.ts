const IMAGE_OCR_MARKER = '[图片OCR]';

/** The text of a Word document without the section into which the text of its pictures was appended. */
export function stripImageOcrAppendix(
  text: string | null | undefined,
  imageOcr?: readonly unknown[] | null,
): string {
  const whole = text ?? '';
  if (!imageOcr?.length) return whole;
  // Looking back from the marker: a pattern that looks forward from each line break is quadratic in blank lines.
  for (let at = whole.indexOf(IMAGE_OCR_MARKER); at >= 0; at = whole.indexOf(IMAGE_OCR_MARKER, at + 1)) {
    const blanksStart = whole.slice(0, at).trimEnd().length;
    if (blanksStart === 0) return '';
    const lineBreak = whole.slice(blanksStart, at).indexOf('\n');
    if (lineBreak >= 0) return whole.slice(0, blanksStart + lineBreak);
  }
  return whole;
}

export function docxImageOcrNotice(scan?: { count?: number } | null): string {
  const count = Math.floor(scan?.count ?? 0);
  const subject = count > 0 ? `Word/WPS 文档含${count}张图片，` : 'Word/WPS 文档中的图片';
  return `${subject}尚未执行图片识别，图片内文字未计入统计`;
}
