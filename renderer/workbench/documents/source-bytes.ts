import { pelno } from '#renderer/shell/back-end.ts';
import { codedError } from '#shared/errors.ts';
import type { BatchItem } from './batch-item.ts';
import { withinTime } from './within-time.ts';

const READ_LIMIT_MS = 30_000;

export async function readItemSource({ originalBuffer, file }: BatchItem): Promise<Uint8Array> {
  const held = originalBuffer ?? file.fileBuffer;
  if (held?.byteLength) return held;
  if (!file.sourceRef) throw codedError('SOURCE_REF_EXPIRED', `缺少原始文件数据：${file.name}`);
  const answer = await withinTime(
    pelno().desensitization.readSource({ sourceRef: file.sourceRef }),
    READ_LIMIT_MS,
  );
  if (!answer) throw codedError('SOURCE_READ_TIMEOUT', '读取源文件响应超时');
  if (!answer.success) throw codedError(answer.errorCode ?? 'SOURCE_READ_REJECTED', answer.error);
  return answer.data;
}
