// What the user is told when a document could not be read or recognised.
import { isAbortError } from '#shared/abort-error.ts';
import { codeOf, messageOf } from '#shared/errors.ts';

const RECOGNITION_RETRY_HINT = '识别未完成，请核对这份文档后重试；其他文档不受影响。';
const HAN = /\p{Script=Han}/u;
/** 原始文件不存在，无法登记 sourceRef */
const REGISTRY_WORDS = /，?(?:无法)?登记 sourceRef.*$/;
/** ENOENT: no such file or directory, open '/案件/起诉状.doc' */
const QUOTED_PATH = /'.*'/;
const LONGEST_QUOTE = 120;

export interface FailureToast {
  text: string;
  code?: string;
  timeoutMs?: number;
}

/** The failure's own words where they were written for the user; those of a library or the system are not. */
export function userTextOf(error: unknown, fallback: string): string {
  const text = (typeof error === 'string' ? error : messageOf(error, '')).replace(REGISTRY_WORDS, '').trim();
  return HAN.test(text.replace(QUOTED_PATH, '')) ? text : fallback;
}

/** Stands beside the document. */
export function recognitionFailureText(error: unknown, isBatch: boolean): string {
  if (isAbortError(error)) return '识别意外中断，请重试；若仍失败请人工检查';
  const code = codeOf(error);
  const reason = userTextOf(error, code ? `识别失败（错误码 ${code}）` : '');
  if (!isBatch) return reason || '文档处理未完成，请核对当前进度后重试。';
  return reason ? `${reason}\n${RECOGNITION_RETRY_HINT}` : RECOGNITION_RETRY_HINT;
}

/** For a run that failed after its first findings were shown. */
export function keptReviewFailure(error: unknown): FailureToast {
  const text = userTextOf(error, '');
  if (!text) return { text: '识别或结果整理失败，已停止等待并保留当前审查。请重新识别后再导出。' };
  const code = codeOf(error);
  if (code === 'NER_UNAVAILABLE') {
    return {
      text: 'NER 识别引擎初始化失败，已按安全策略停止处理，人名/机构/地址识别暂不可用。可尝试重新识别；若反复出现请联系客服协助排查。',
      code: 'NER-001',
      timeoutMs: 10_000,
    };
  }
  if (code === 'NER_WINDOW_FAILED') {
    return {
      text: 'NER 识别中途失败，已停止处理以避免漏敏。可尝试重新识别；若反复出现请联系客服。',
      code: 'NER-002',
    };
  }
  if (code === 'OCR_FAILED' || code === 'OCR_PAGE_FAILED')
    return { text: `${text}${/[。.！!？?]$/.test(text) ? '' : '。'}可尝试重新识别。` };
  const quote = text.length > LONGEST_QUOTE ? `${text.slice(0, LONGEST_QUOTE)}…` : text;
  return { text: `${quote}（当前审查已保留）` };
}

export const RECENT_UNREADABLE = '暂时无法读取最近的审查记录，请稍后重试；现有记录未被删除。';
