import { CodedError } from '#shared/errors.ts';

const TEXTS = {
  ZIP_DAMAGED: '压缩包已损坏或不完整',
  ZIP_TOO_MANY_ENTRIES: '压缩包的条目过多',
  ZIP_TOO_LARGE: '压缩包解压后过大',
  ZIP_RATIO_EXCEEDED: '压缩包条目的压缩比异常',
  ZIP_UNSAFE_NAME: '压缩包条目的名称不安全',
  ZIP_DUPLICATE_NAME: '压缩包的条目重复',
  ZIP_SOURCE_CHANGED: '写入压缩包的内容与声明的大小不符',
  ZIP_ENCRYPTED: '压缩包带有密码',
  ZIP_UNSUPPORTED_METHOD: '压缩包使用了不受支持的压缩算法',
};

export type ZipErrorCode = keyof typeof TEXTS;

export class ZipError extends CodedError<ZipErrorCode> {
  override readonly name = 'ZipError';
  /** Stays out of the message, which may be logged: an embedded file can be named after a person. */
  readonly entryName: string | undefined;

  constructor(code: ZipErrorCode, entryName?: string, options?: ErrorOptions) {
    super(code, TEXTS[code], options);
    this.entryName = entryName;
  }
}
