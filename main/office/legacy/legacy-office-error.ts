/*
 * Builds the errors that end a conversion, each with a code, a message for the user and the
 * failures of the engines tried. When no engine has succeeded, the failures together with the
 * direction and the format decide which error and wording come out. A file that converts but reads
 * back differently has its own class, by which a caller can tell it apart and learn what differs.
 */
import { CodedError } from '#shared/errors.ts';
import type { OfficeEngine } from './bridge-run.ts';
import { formatNameOf, type LegacyOfficeExtension } from './legacy-extension.ts';

export interface EngineFailure {
  engine: OfficeEngine;
  code: string;
  message: string;
}

export class LegacyOfficeError extends CodedError<`LEGACY_OFFICE_${string}`> {
  /** One for each word processor that was tried. */
  readonly failures: readonly EngineFailure[];

  constructor(code: `LEGACY_OFFICE_${string}`, message: string, failures: readonly EngineFailure[] = []) {
    super(code, message);
    this.failures = failures;
  }
}

/** The written file was opened again, and lacks something. */
export class LostPartsError extends LegacyOfficeError {
  /** 页眉 */
  readonly parts: readonly string[];

  constructor(message: string, engine: OfficeEngine, parts: readonly string[]) {
    // The parts are kept twice: joined into this text for display, and as a list that the service
    // compares with what can be left out.
    const failure = `回读内容不一致：${parts.join('、')}`;
    super('LEGACY_OFFICE_CONTENT_MISMATCH', message, [
      { engine, code: 'ROUNDTRIP_CONTENT_MISMATCH', message: failure },
    ]);
    this.parts = parts;
  }
}

/** What the user is told when no word processor has converted the file. */
export function noEngineSucceeded(
  mode: 'import' | 'export',
  extension: LegacyOfficeExtension,
  failures: readonly EngineFailure[],
): LegacyOfficeError {
  const format = formatNameOf(extension);
  const suite = suiteName(extension, failures);
  // One engine that was present is enough to get past this: CLIENT_MISSING with CONVERSION_FAILED
  // ends in the general error below. An empty list would count as missing too.
  if (failures.every(({ code }) => code === 'CLIENT_MISSING')) {
    const message = `处理 ${format} 文档需要安装并可正常启动 ${suite}`;
    return new LegacyOfficeError('LEGACY_OFFICE_CLIENT_MISSING', message, failures);
  }
  // A single failure of this kind decides the error, whatever the other engines reported.
  if (failures.some(({ code }) => code === 'CLIENT_ISOLATION_FAILED')) {
    const message = '无法建立独立的 Word/WPS 转换进程，请关闭办公客户端后重试';
    return new LegacyOfficeError('LEGACY_OFFICE_CLIENT_ISOLATION_FAILED', message, failures);
  }
  const [failed, wayOut] =
    mode === 'import'
      ? ['无法读取', '。如果 Word 或 WPS 能打开它，请另存为 .docx 后再导入']
      : ['无法导出', ''];
  const message = `${failed}该 ${format} 文档；请确认文件未损坏、未加密、未被占用，并检查 ${suite} 是否可正常启动${wayOut}`;
  return new LegacyOfficeError('LEGACY_OFFICE_CONVERSION_FAILED', message, failures);
}

function suiteName(extension: LegacyOfficeExtension, failures: readonly EngineFailure[]): string {
  // This has to come before the extension, since LibreOffice handles both formats and a .wps file
  // would otherwise be answered with WPS Office.
  if (failures.some(({ engine }) => engine === 'libreoffice')) return 'LibreOffice Writer';
  return extension === '.wps' ? 'WPS Office' : 'Microsoft Word 或 WPS Office';
}
