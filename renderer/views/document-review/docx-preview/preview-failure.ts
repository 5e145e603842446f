import type { DocxPreviewFailure } from '../surface-contract.ts';

type Code = DocxPreviewFailure['code'];

const TEXTS: Readonly<Record<Code, string>> = {
  DOCX_PREVIEW_BUFFER_MISSING: '当前文档缺少格式保持预览所需内容，请先保存审查进度，再重新打开。',
  DOCX_PREVIEW_LIBRARY_LOAD_FAILED: '格式保持预览组件加载失败，请先保存审查进度，再重新打开。',
  DOCX_PREVIEW_INIT_TIMEOUT: '文档较大，格式预览未在限定时间内完成，已切换为文字审查模式。',
  DOCX_PREVIEW_RENDER_FAILED: '格式预览加载失败，已切换为文字审查模式。',
};

export function previewFailure(code: Code): DocxPreviewFailure {
  const safeMode = code === 'DOCX_PREVIEW_INIT_TIMEOUT' || code === 'DOCX_PREVIEW_RENDER_FAILED';
  return { code, safeMode, message: safeMode ? TEXTS[code] : `${TEXTS[code]}（错误码：${code}）` };
}

export function renderTimeLimitMs(bytes: number, characters: number): number {
  return Math.min(
    120_000,
    45_000 + 10_000 * Math.ceil(bytes / 5_242_880) + 5000 * Math.ceil(characters / 10_000),
  );
}
