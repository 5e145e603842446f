import { isCompoundFile, readCompoundFileNames } from './compound-file.ts';
import { DocxCompatibilityError, UNREADABLE_TEXT } from './docx-error.ts';

/** The records that a ZIP archive can begin with. */
const ZIP_SIGNATURES = ['504b0304', '504b0506', '504b0708'];

/** Tells from the container of a file whether it can be a DOCX package; the archive itself isn't opened. */
export function probeDocxPackage(bytes: Uint8Array): void {
  if (bytes.length === 0) {
    throw new DocxCompatibilityError(
      'TEXT_EMPTY',
      '该文件是空的（0 字节）。请确认文件已保存或下载完整后再导入。',
    );
  }
  if (isCompoundFile(bytes)) throw describeCompoundFile(bytes);
  if (!ZIP_SIGNATURES.includes(Buffer.from(bytes.subarray(0, 4)).toString('hex'))) {
    throw new DocxCompatibilityError('INVALID_PACKAGE', UNREADABLE_TEXT);
  }
}

function describeCompoundFile(bytes: Uint8Array): DocxCompatibilityError {
  let names: Set<string>;
  try {
    names = readCompoundFileNames(bytes);
  } catch {
    return new DocxCompatibilityError('INVALID_PACKAGE', UNREADABLE_TEXT);
  }
  if (names.has('encryptedpackage') || names.has('encryptioninfo')) {
    const message = '该文件设有密码保护，无法读取。请在 Word 中移除文件密码后重试。';
    return new DocxCompatibilityError('ENCRYPTED', message);
  }
  if (names.has('worddocument')) {
    const message = '文件实际为旧版 .doc 格式，请用 Word 另存为 .docx 后再导入。';
    return new DocxCompatibilityError('LEGACY_WORD', message);
  }
  return new DocxCompatibilityError(
    'INVALID_PACKAGE',
    '该文件是不受支持的 OLE 复合文档，不是可识别的 DOCX 文件。',
  );
}
