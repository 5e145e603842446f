// The sidebar's offer to read the text inside a document's pictures.

export interface DocxImageOcrState {
  count: number;
  /** "idle", "running", "error", "canceled" or the word for a finished run. */
  status?: string;
  recognized?: boolean;
}

export interface PdfImageOcrState {
  recognizedCount: number;
  remainingCount: number;
  errorMessage?: string;
}

export interface ImageOcrRow {
  title: string;
  hint?: string;
  error?: string;
  button: string;
}

const HINT_OF_STATUS: Readonly<Record<string, string>> = {
  error: '上次尝试未完成，可重新尝试',
  canceled: '已取消，可稍后继续识别',
};

export function docxImageOcrRow(state?: DocxImageOcrState | null): ImageOcrRow | null {
  if (!state) return null;
  const { count, status = 'idle', recognized } = state;
  if (status === 'running') {
    return {
      title: `正在尝试识别 ${count} 张图片`,
      hint: 'Beta 功能，候选结果会加入清单，请人工复核',
      button: '取消',
    };
  }
  const row = recognized
    ? {
        title: `已尝试识别 ${count} 张图片`,
        hint: '图片文字候选已加入清单，结果仍需人工复核',
        button: '重新尝试识别',
      }
    : {
        title: `检测到 ${count} 张图片`,
        hint: 'Beta 功能，用于辅助发现图片文字，结果可能不完整',
        button: '尝试识别图片文字 Beta',
      };
  return { ...row, hint: HINT_OF_STATUS[status] ?? row.hint };
}

export function pdfImageOcrRow(state?: PdfImageOcrState | null): ImageOcrRow | null {
  if (!state || state.remainingCount <= 0) return null;
  return {
    title: `已识别 ${state.recognizedCount} 页图片内容，还剩 ${state.remainingCount} 页未完成`,
    error: state.errorMessage,
    button: state.errorMessage ? '重试未完成页' : '继续识别图片',
  };
}
