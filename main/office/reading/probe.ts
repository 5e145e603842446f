import { isCompoundFile, readCompoundFileNames } from './compound-file.ts';
import { DocxCompatibilityError } from './docx-error.ts';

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
    throw new DocxCompatibilityError('INVALID_PACKAGE', '无法读取该 DOCX 文件：文件格式无效或内容已损坏');
  }
}

function describeCompoundFile(bytes: Uint8Array): DocxCompatibilityError {
  let names: Set<string>;
  try {
    names = readCompoundFileNames(bytes);
  } catch {
    return new DocxCompatibilityError('INVALID_PACKAGE', '无法读取该文件：OLE/CFB 文件结构已损坏或不完整');
  }
  if (names.has('encryptedpackage') || names.has('encryptioninfo')) {
    const message = '该 DOCX 文件已加密或受密码保护，请先在 Word 中解除密码后再导入';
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
