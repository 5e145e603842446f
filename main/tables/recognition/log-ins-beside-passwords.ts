// 账号 may be a bank's. Beside a column of passwords it is what somebody logs in with.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { holdsLogIns, isLogIn } from './log-ins.ts';
import { type RecognitionChunk, rowOf } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

export function logInsBesidePasswords({ spans }: RecognitionChunk): PIIMatch[] {
  return spans.flatMap(({ field, cellRef }, index) => {
    const before = field === '密码' ? spans[index - 1] : undefined;
    if (before?.field !== '银行账号' || rowOf(before.cellRef) !== rowOf(cellRef)) return [];
    const { value: original, start, end } = before;
    if (!isLogIn(original.trim()) && !holdsLogIns(original)) return [];
    const position = { start, end };
    return [tableMatch('wechat_id', original, position)];
  });
}
