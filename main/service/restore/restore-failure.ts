import { basename, resolve } from 'node:path';

/** The conversion of a DOC or WPS file has said what to install or to close, and a check of a DOCX how to save it anew. */
const EXPLAINED = /^(?:LEGACY_OFFICE_(?!PSEUDONYM_RESTORE_FAILED)|DOCX_TEXT_ELSEWHERE$)/;

const NOT_WRITABLE = ['FILE_LOCKED', 'EACCES', 'EPERM', 'EBUSY', 'EROFS'];
const UNREADABLE_PACKAGE = ['INVALID_PACKAGE', 'LEGACY_WORD', 'MAIN_PART_MISSING', 'XML_DAMAGED'];

/** Says in plain words why originals could not be put back into a pseudonymised Word document. */
export function describeRestoreFailure(
  answer: { error?: string; error_type?: string; error_code?: string },
  inputPath: string,
  outputPath: string,
): string {
  const error = (answer.error ?? '').trim();
  const code = answer.error_code ?? answer.error_type ?? '';
  const output = basename(outputPath);
  if (error && EXPLAINED.test(answer.error_type ?? '')) return error;
  if (answer.error_type === 'INPUT_NOT_READABLE') {
    return inputPath && error.includes(inputPath)
      ? `无法读取文档《${basename(inputPath)}》。请确认文件存在，并且没有被其他程序占用。`
      : '无法读取假名表。请确认文件存在，并且当前账号有读取权限。';
  }
  if (code === 'ENCRYPTED') {
    return `文档《${basename(inputPath)}》设有打开密码。请在 Word/WPS 中移除密码后重试。`;
  }
  if (UNREADABLE_PACKAGE.includes(code)) {
    return `文档《${basename(inputPath)}》已损坏或不是 DOCX 格式。请用 Word/WPS 重新保存为 DOCX 后重试。`;
  }
  if (code === 'DISK_FULL' || code === 'ENOSPC' || code === 'EDQUOT') {
    return `磁盘空间不足，无法保存回填后的文档《${output}》。请释放空间或改存到其他磁盘后重试。`;
  }
  if (NOT_WRITABLE.includes(code)) {
    return resolve(inputPath) === resolve(outputPath)
      ? `无法覆盖保存《${output}》。请不要直接覆盖原文件，换一个新的保存位置或文件名后重试。`
      : `无法保存回填后的文档《${output}》。这通常是因为文件正被 Word/WPS 占用，或当前保存位置没有写入权限。请先关闭该文档，再换一个新的保存位置重试。`;
  }
  if (code === 'ENOENT') {
    return '找不到保存位置。请重新选择一个存在的文件夹后重试。';
  }
  if (answer.error_type === 'TIMEOUT') {
    return '回填超时。文档可能较大，或当前系统正占用该文件；请关闭相关文档后重试。';
  }
  return '回填未完成。请核对输入文档、假名表和输出位置；确认未生成文件后再重试。';
}
