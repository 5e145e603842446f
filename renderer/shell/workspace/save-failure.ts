/** Failures after which the review file is certainly not written, and what helps. */
const ADVICE: readonly [codes: RegExp, text: string][] = [
  [
    /^WORKSPACE_(?:LEGACY|V3)_SAVE_AS_REQUIRED$/,
    '审查内容需要新的存储格式，不能写入原文件。请另存为其他名称；原文件未修改。',
  ],
  [
    /_SOURCE_MISSING$|^SOURCE_(?:REF_EXPIRED|CONTENT_CHANGED)$/,
    '有文档的原始文件已无法读取。请重新连接原始文件所在磁盘后再保存；请勿关闭当前窗口。',
  ],
  [
    /_(?:LIMIT_EXCEEDED|TOO_LARGE|ENTRY_LIMIT|TOTAL_SIZE_LIMIT)$/,
    '审查内容超过一份审查文件的容量上限。请将文档分成几批，分别审查和保存。',
  ],
  [/_(?:EXTENSION_REQUIRED|SAVE_PATH_INVALID)$/, '审查文件的名称必须以 .qav 结尾。请重新选择文件名。'],
  [/^WORKSPACE_(?:REVISION_MISMATCH|SAVE_NOT_SENT)$/, '审查内容未能送达保存程序。请再保存一次。'],
  [/^KEY_HIERARCHY_DEVICE_/, '系统安全存储暂不可用。请再次保存，并按提示输入加密密码。'],
  [
    /^KEY_HIERARCHY_INVALID$/,
    '数据文件夹中的密钥文件 auth/key-hierarchy.v1.json 无法读取。请关闭占用它的程序，或从备份中恢复它，再保存；请勿关闭当前窗口。',
  ],
  [/^DATA_DISK_FULL$/, '软件数据所在的磁盘空间不足。请释放该磁盘的空间后再保存。'],
  [/^DATA_FOLDER_LOCKED$/, '软件的数据文件夹无法写入。请关闭占用它的程序后再保存。'],
  [
    /^SECURE_CONTAINER_(?:TRUNCATED|AUTH_FAILED|OPEN_FAILED|INVALID_\w+)$|^QAV_V[23]_OPEN_FAILED$/,
    '原审查文件已无法读取。请重新连接所在磁盘，或另存为其他名称。',
  ],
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
  [
    /^WORKSPACE_SOURCE_UNREADABLE$/,
    '部分文档的原件无法读取。请重新连接原审查文件所在的磁盘，再保存；请勿关闭当前窗口。',
  ],
  [/^WORKSPACE_FILE_CHANGED$/, '原审查文件已被其他程序更改，未被覆盖。请另存为其他名称。'],
  [/^ENAMETOOLONG$/, '文件名或路径过长。请缩短文件名后另存。'],
  [
    /^(?:QAV_V[23]|SECURE_CONTAINER)_(?:WRITE|VERIFY)_FAILED$/,
    '文件未能写入。请检查磁盘，或另存到其他位置。',
  ],
];

/** Nothing for a code that leaves open whether the file was written. */
export function saveFailureText(code = ''): string | undefined {
  // The first matching row wins, so order counts where patterns overlap: a code that starts with
  // SECURE_CONTAINER_INVALID_ and ends in _TOO_LARGE gets the capacity advice, because that row
  // stands before the one for unreadable files. WORKSPACE_SAVE_PATH_INVALID, which `saveTo` sets,
  // is caught by its ending alone. No pattern has the g flag, so `test` keeps no position between
  // calls.
  const advice = ADVICE.find(([codes]) => codes.test(code))?.[1];
  // WORKSPACE_SAVE_UNCONFIRMED matches no row: `advice` is undefined and is returned as it is,
  // without the heading that would claim the save failed.
  return advice && `审查文件保存失败：${advice}`;
}
