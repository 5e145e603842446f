import { textOf } from '#shared/unknown-values.ts';
import { AiCollabError } from './job-error.ts';

const NAME_UNITS = 80;
const UNSAFE_CHARACTERS = /[\x00-\x1f<>:"/\\|?*]/g;
/** "稿.pdf", "稿.markdown" */
const ANY_EXTENSION = /\.[a-z0-9]{1,8}$/i;
/** "稿.docx" */
const RESULT_EXTENSION = /\.(?:docx|md|xlsx|csv)$/i;

/** A name that every file system takes. */
export function sanitizeDisplayName(name: unknown): string {
  return textOf(name).trim().replace(UNSAFE_CHARACTERS, '_').replace(/\.+$/, '').slice(0, NAME_UNITS);
}

/** Without an extension it is taken for a Word document. */
export function nameWithResultExtension(name: unknown, unsupported: string): string {
  const safe = sanitizeDisplayName(name);
  if (!safe) throw new AiCollabError('UNSAFE_NAME', '必须输入不含敏感信息的安全文档名');
  if (RESULT_EXTENSION.test(safe)) return safe;
  if (ANY_EXTENSION.test(safe)) throw new AiCollabError('UNSUPPORTED_FORMAT', unsupported);
  return `${safe}.docx`;
}

export function safeResultName(name: unknown): string {
  return nameWithResultExtension(name, 'AI 助手返回稿支持 DOCX、Markdown、XLSX 和 CSV');
}

export function withoutResultExtension(name: string): string {
  return name.replace(RESULT_EXTENSION, '');
}
