/** Failures after which the review file is certainly not written, and what helps. */
const ADVICE: readonly [codes: RegExp, text: string][] = [
  [/^(?:ENOSPC|EDQUOT|QAV_V3_DISK_SPACE_INSUFFICIENT)$/, '磁盘空间不足。请释放空间，或另存到其他磁盘。'],
  [
    /^(?:EACCES|EPERM|EROFS|QAV_V3_WRITE_PERMISSION_DENIED)$/,
    '没有权限写入保存位置，或文件正被占用。请另存到其他可写位置。',
  ],
  [/^(?:ENOENT|ENOTDIR)$/, '保存位置或源文件已不存在。请重新连接所在磁盘，或另存到其他位置。'],
  [
    /^(?:EBUSY|QAV_V[23]_REPLACE_FAILED)$/,
    '原文件无法替换，可能正被其他程序占用。请关闭该程序，或另存为其他名称。',
  ],
  [/^ENAMETOOLONG$/, '文件名或路径过长。请缩短文件名后另存。'],
  [/^(?:QAV_V[23]|SECURE_CONTAINER)_WRITE_FAILED$/, '文件未能写入。请检查磁盘，或另存到其他位置。'],
];

/** Nothing for a code that leaves open whether the file was written. */
export function saveFailureText(code = ''): string | undefined {
  const advice = ADVICE.find(([codes]) => codes.test(code))?.[1];
  return advice && `审查文件保存失败：${advice}`;
}
