// What the user reads when an export fails, by the code of the back end or of the operating system.

export const EXPORT_ERROR_MESSAGES: Readonly<Record<string, string>> = {
  PSEUDONYM_MIGRATION_REQUIRED: '旧审查中存在不同的人工假名，请在假名设置中选定本次使用的假名后导出。',
  PSEUDONYM_PREVIEW_REQUIRED: '请生成并核对假名预览后，再导出假名版本；仅需遮盖时可选择遮盖 PDF。',
  PSEUDONYM_REVIEW_CHANGED: '审查或假名已变化，请核对当前假名预览后重新导出。',
  PSEUDONYM_MAPPING_INCOMPLETE: '部分假名尚未生成，请返回假名设置补齐后重试。',
  PSEUDONYM_MAPPING_SAVE_FAILED: '假名表未能保存，本次假名版本未生成。审查进度保留，请重试或选择遮盖版本。',
  PSEUDONYM_MAPPING_TOO_LARGE:
    '假名数量过多，假名表无法保存，本次文件未生成。请拆分文件后分别导出，或选择遮盖版本。',
  PSEUDONYM_INDEX_INVALID: '已保存的假名表索引无法读取，请保留审查文件并联系支持处理。',
  KEY_HIERARCHY_NOT_CONFIGURED: '请先设置加密密码，再导出假名文档。',
  KEY_HIERARCHY_LOCKED: '请先解锁加密密码，再继续导出。',
  KEY_HIERARCHY_DEVICE_PROTECTION_UNAVAILABLE: '系统安全存储暂不可用。请再次导出，并按提示输入加密密码。',
  KEY_HIERARCHY_DEVICE_MISMATCH: '本机需要重新验证加密密码。请再次导出，并按提示输入。',
  MARKDOWN_REVIEW_CHANGED: '审查已变化，请重新确认后导出 Markdown。',
  MARKDOWN_REVIEW_STALE: '本次导出资料与审查版本不一致，请返回审查后重新导出。',
  WORKSPACE_MARKDOWN_SOURCE_HASH_MISMATCH:
    '审查文件内的 Markdown 数据校验未通过。请先另存审查进度，再打开有效的审查文件。',
  PDF_MASK_GEOMETRY_REQUIRED: 'PDF 遮盖处理未完成，本次文件未生成。审查进度已保留，请复制诊断信息反馈。',
  OUTPUT_DIRECTORY_UNAVAILABLE: '保存目录未能打开，请重新选择保存位置。',
  PDF_EXPORT_TIMEOUT: 'PDF 处理超过等待时间，审查进度保留，请重试。',
  PDF_EXPORT_PROCESS_EXITED: 'PDF 导出意外中断，本次文件未生成，审查进度已保留。',
  PDF_PAGE_DIMENSIONS_UNSUPPORTED: '该页尺寸过大，无法在保证清晰度的情况下生成。审查进度保留。',
  PDF_NO_REMAINING_PAGES: 'PDF 至少需要保留一页，请恢复要导出的页面。',
  PDF_TEXT_PAGE_MAPPING_REQUIRED:
    '删页后的文字位置无法完整还原，请选择遮盖 PDF，或恢复页面后再导出文字版本。',
  SOURCE_REF_EXPIRED: '原始文档暂不可用。请先保存审查进度，再重新导出。',
  SOURCE_CONTENT_CHANGED:
    '原始文档已变化，无法套用这份审查结果。请先保存审查进度，并按提示选择原来的文档，再重新导出。',
  SOURCE_INPUT_REQUIRED: '缺少原始文档。请先保存审查进度，并按提示选择原来的文档，再重新导出。',
  APPLY_RESULT_UNCONFIRMED: '文件写入结果待核对，请先检查输出目录，勿重复导出。',
  APPLY_ALREADY_RUNNING: '该导出任务仍在运行，请等待完成后再操作。',
  APPLY_REQUEST_ID_CONFLICT: '导出任务状态冲突，审查进度保留，请返回审查重试。',
  APPLY_RESULT_UNAVAILABLE: '未能生成有效文件，审查进度保留，请重试或复制诊断信息反馈。',
  PDF_RENDER_FAILED: 'PDF 页面未能生成，审查进度保留。请重试；仍失败时可复制诊断信息反馈。',
  IMAGE_RENDER_FAILED: '图片未能生成，审查进度保留。请检查人工遮盖位置后重试。',
  MARKDOWN_TOO_LARGE: 'Markdown 文件超过当前支持的大小，请分成较小的文档处理。',
  MARKDOWN_INVALID_UTF8: 'Markdown 文档编码无法读取，请使用 UTF-8 格式保存后重新打开。',
  MARKDOWN_NUL: 'Markdown 文档包含无法处理的内容，请检查原始文档。',
  MARKDOWN_PARSE_FAILED: 'Markdown 文档无法解析，请检查原始文档。',
  MARKDOWN_MAPPING_SAVE_FAILED: '假名表未能保存，Markdown 尚未导出。请保留审查进度后重试。',
  MARKDOWN_PSEUDONYM_MODE_NOT_APPLIED: '假名尚未完整应用，请重新核对假名预览后导出。',
  MARKDOWN_SOURCE_WRITE_BLOCKED: 'Markdown 输出未通过完整性检查，审查进度保留，请复制诊断信息反馈。',
  LEGACY_OFFICE_CLIENT_MISSING: '导出 DOC/WPS 需要本机安装并能正常启动 Word 或 WPS Office。',
  LEGACY_OFFICE_CLIENT_ISOLATION_FAILED: '无法启动独立的 Word/WPS 转换进程，请关闭办公客户端后重试。',
  LEGACY_OFFICE_FORMAT_PRESERVATION_REQUIRED: '原文版式未能保留，DOC/WPS 尚未生成。请保留审查文件后重试。',
  LEGACY_OFFICE_OUTPUT_EXTENSION_MISMATCH: '请使用原文档对应的 DOC/WPS 扩展名保存。',
  ENOSPC: '输出磁盘空间不足，请释放空间或改存其他磁盘。',
  EDQUOT: '输出磁盘空间不足，请释放空间或改存其他磁盘。',
  EACCES: '无法写入所选位置，请另选可写目录；如目标文件已打开，请先关闭。',
  EPERM: '目标文件可能被占用或当前目录不可写，请关闭文件或另存到其他目录。',
  EBUSY: '目标文件正被占用，请关闭文件或另存后重试。',
  ENOENT: '源文件或输出目录不可用。请选择有效的输出目录；仍不行时，请先保存审查进度，再重新导出。',
  ENOTDIR: '所选输出位置不是有效目录，请重新选择保存目录。',
  EISDIR: '所选文件位置实际是一个目录，请重新选择文件名和保存位置。',
  EEXIST: '输出位置或文件名已被占用，请更换保存位置或名称。',
  ENAMETOOLONG: '输出路径过长，请改存到层级较少的目录。',
  EIO: '磁盘读写未完成，请检查存储设备后重试或另选保存位置。',
  EROFS: '所选位置为只读，请选择其他保存目录。',
  EMFILE: '系统打开的文件过多，请关闭暂不用的文档后重试。',
  ENOMEM: '可用内存不足，请关闭暂不用的程序后重试。',
};

export const GENERAL_FAILURE_TEXT =
  '本次文件未能生成，审查进度保留。请返回审查重试；仍失败时可复制诊断信息反馈。';

const PROTECTION_PREFIXES = ['KEY_HIERARCHY_', 'SECURE_CONTAINER_', 'PSEUDONYM_MAPPING_'];

export function exportErrorText(code: string): string {
  if (code in EXPORT_ERROR_MESSAGES) return EXPORT_ERROR_MESSAGES[code];
  if (code.startsWith('LEGACY_OFFICE_')) {
    return 'DOC/WPS 转换或内容校验未通过，文件尚未生成。请保留审查文件后重试。';
  }
  if (PROTECTION_PREFIXES.some((prefix) => code.startsWith(prefix))) {
    return '受保护的假名表未能安全保存，请保留现有数据和审查文件后重试或联系支持。';
  }
  return GENERAL_FAILURE_TEXT;
}
