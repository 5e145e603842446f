// 账号 may be a bank's. Where its row or its column has a password as well, it is what somebody logs in with.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { holdsLogIns, isLogIn } from './log-ins.ts';
import { type RecognitionChunk, rowOf } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

const columnOf = (cellRef: string): string => cellRef.replace(/\d+$/, '');

export function logInsBesidePasswords({ spans }: RecognitionChunk): PIIMatch[] {
  const passwords = spans.filter(({ field }) => field === '密码');
  if (passwords.length === 0) return [];
  const rows = new Set(passwords.map(({ cellRef }) => rowOf(cellRef)));
  const columns = new Set(passwords.map(({ cellRef }) => columnOf(cellRef)));
  return spans.flatMap(({ field, cellRef, value: original, start, end }) => {
    const isBeside = rows.has(rowOf(cellRef)) || columns.has(columnOf(cellRef));
    if (field !== '银行账号' || !isBeside) return [];
    if (!isLogIn(original.trim()) && !holdsLogIns(original)) return [];
    return [tableMatch('wechat_id', original, { start, end })];
  });
}
