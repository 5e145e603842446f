// From whatever an export threw to one text for the user and a diagnostic that holds no word of the document.

import { productText } from '#renderer/shell/product.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import { asGateCode as asErrorCode } from '#shared/export-gate/error-codes.ts';
import { type Fields, isObject, isOneOf, textOf } from '#shared/unknown-values.ts';
import { EXPORT_ERROR_MESSAGES, exportErrorText, GENERAL_FAILURE_TEXT } from './failure-texts.ts';

const MAX_CAUSES = 5;
const UNCLASSIFIED_ERROR_CODES: readonly unknown[] = ['UNKNOWN'];
/** Their own text says better than the table what to do, and where. So does that of every code which the table lacks. */
const SPEAKING_CODES: readonly unknown[] = [
  'PDF_MASK_GEOMETRY_REQUIRED',
  'PSEUDONYM_MIGRATION_REQUIRED',
  'PSEUDONYM_PREVIEW_REQUIRED',
  'PSEUDONYM_REVIEW_CHANGED',
  'MARKDOWN_REVIEW_CHANGED',
  'WORKSPACE_MARKDOWN_SOURCE_HASH_MISMATCH',
  'OUTPUT_DIRECTORY_UNAVAILABLE',
  'LEGACY_OFFICE_FORMAT_PRESERVATION_REQUIRED',
  'LEGACY_OFFICE_CONTENT_MISMATCH',
  'LEGACY_OFFICE_ROUNDTRIP_FAILED',
  'LEGACY_OFFICE_CONVERSION_FAILED',
];
/** They say that something failed, not why: any other cause is preferred. */
const VAGUE_CODES = ['PDF_RENDER_FAILED', 'IMAGE_RENDER_FAILED', 'APPLY_RESULT_UNAVAILABLE'];
const ERROR_TYPES = ['Error', 'TypeError', 'RangeError', 'SyntaxError', 'ReferenceError'];

// ENOSPC: no space left on device
const SYSTEM_ERROR =
  /\b(?:ENOSPC|EDQUOT|EACCES|EPERM|EBUSY|ENOENT|ENAMETOOLONG|ENOTDIR|EISDIR|EEXIST|EIO|EROFS|EMFILE|ENOMEM)\b/;
/** PDF_TEXT_ANCHOR_REQUIRED: 第 3 页的手章遮挡无法定位文字… */
const UNPLACED_TEXT = /^PDF_TEXT_ANCHOR_REQUIRED:\s*(.+)/s;
/** What a library says is no help. */
const HAS_CHINESE = /\p{Script=Han}/u;
// markdown-render
const STAGE = /^[a-z][a-z-]{0,39}$/;

export interface ExportFailure {
  code: string;
  message: string;
  diagnostic: string;
}

export function classifyExportFailure(error: unknown): ExportFailure {
  const chain = causesOf(error);
  const [first = {}] = chain;
  const named = chain.flatMap(({ code, causeCode, message }) => [
    asErrorCode(code),
    asErrorCode(causeCode),
    SYSTEM_ERROR.exec(textOf(message))?.[0],
  ]);
  const codes = [...new Set(named)].filter((code) => code !== undefined);
  const candidates = codes.filter((code) => !UNCLASSIFIED_ERROR_CODES.includes(code));
  const lost = new Set(codes.filter((code) => UNCLASSIFIED_ERROR_CODES.includes(code)));
  const unclassified = asErrorCode(first.unclassifiedCode);
  if (unclassified) lost.add(unclassified);

  const rawCode = candidates.find((code) => code === first.code) ?? 'EXPORT_FAILED';
  const known = candidates.filter((code) => code in EXPORT_ERROR_MESSAGES);
  const code = known.find((each) => !VAGUE_CODES.includes(each)) ?? known[0] ?? rawCode;
  const message = exportErrorText(code);
  const errorType = first.errorType || first.name;
  const lines = [
    `产品：${productText()}`,
    `阶段：${STAGE.exec(textOf(first.exportStage))?.[0] ?? 'export'}`,
    `错误类别：${code}`,
    `原始类别：${rawCode}`,
    `异常类型：${isOneOf(errorType, ERROR_TYPES) ? errorType : 'Error'}`,
    `原因类别：${candidates.join(', ')}`,
    `说明：${message}`,
  ];
  if (lost.size > 0) {
    lines.push(`分类丢失：${[...lost].join(', ')}（未被产品错误分类识别，已按通用导出失败处理）`);
  }
  const said = textOf(first.message).trim();
  const isSaidHere = message !== GENERAL_FAILURE_TEXT || rawCode === 'EXPORT_FAILED';
  const speaks = (SPEAKING_CODES.includes(first.code) || !isSaidHere) && HAS_CHINESE.test(said);
  const ownText = UNPLACED_TEXT.exec(said)?.[1] || (speaks && said);
  return { code, message: ownText || message, diagnostic: lines.join('\n') };
}

/** "（保存位置：/案卷/已脱敏，EACCES）" for a target that could not take the file. */
export function failedPlaceOf(targetFolder: unknown, code: string): string | undefined {
  return targetFolder ? `（保存位置：${textOf(targetFolder)}，${code}）` : undefined;
}

function causesOf(error: unknown): Fields[] {
  const chain: Fields[] = [];
  for (let at = error; isObject(at) && !chain.includes(at) && chain.length < MAX_CAUSES; at = at.cause) {
    chain.push(at);
  }
  return chain;
}

export function preparationFailureText(error: unknown): string {
  const text = messageOf(error);
  return !codeOf(error) && HAS_CHINESE.test(text) ? text : classifyExportFailure(error).message;
}
