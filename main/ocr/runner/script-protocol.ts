// What the runner and its scripts must agree on besides the results.
import { isRecord } from '#shared/unknown-values.ts';
import type { OcrProgress } from '../ocr-result.ts';

export const OCR_PROGRESS_PREFIX = '__MORVEK_OCR_PROGRESS__';

const PROGRESS_FIELDS = {
  stage: 'string',
  currentPage: 'number',
  totalPages: 'number',
  percent: 'number',
  message: 'string',
};

/** Nothing for whatever is no JSON object: libraries print their own lines between ours. */
export function parseJsonRecord(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

export function parseProgressLine(line: string): OcrProgress | undefined {
  const text = line.trim();
  const sent =
    text.startsWith(OCR_PROGRESS_PREFIX) && parseJsonRecord(text.slice(OCR_PROGRESS_PREFIX.length));
  if (!sent) return undefined;
  const fields = Object.entries(PROGRESS_FIELDS).filter(([name, type]) => typeof sent[name] === type);
  return {
    ...Object.fromEntries(fields.map(([name]) => [name, sent[name]])),
    ...(Array.isArray(sent.texts) && { texts: sent.texts }),
  };
}
