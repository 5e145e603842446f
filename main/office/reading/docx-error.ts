import { CodedError } from '#shared/errors.ts';

export type DocxErrorCode =
  | 'INVALID_PACKAGE'
  | 'ENCRYPTED'
  | 'LEGACY_WORD'
  | 'MAIN_PART_MISSING'
  | 'BODY_MISSING'
  | 'TEXT_EMPTY'
  | 'TEXT_TOO_LONG';

/** For whatever is no package. Old Word and WPS files come this way too, when they were only renamed. */
export const UNREADABLE_TEXT = '无法读取该 Word/WPS 文档：文件格式无效、扩展名不正确或内容已损坏。';

/** Why a Word file can't be read, in words for its user. */
export class DocxCompatibilityError extends CodedError<DocxErrorCode> {
  override readonly name = 'DocxCompatibilityError';
}
