// A token that the user types may hold the very text that it is to hide, and then goes into every document.
import type { ConfirmAnswer, ConfirmRequest } from '#renderer/shell/confirm-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import { textOfKey } from '../entity-keys.ts';

/** One character says too little about anybody. */
const SHORTEST_TEXT = 2;
const HAS_WORDS = /[\p{L}\p{N}]/u;

export function readableTextIn(token: string, keys: Iterable<string>): string | undefined {
  const shown = normalizeEntityIdentityText(token);
  return [...keys].map(textOfKey).find((text) => text.length >= SHORTEST_TEXT && shown.includes(text));
}

/** A merge in a review view is asked about for its document, and then for the whole project. One answer is enough. */
let agreedTo = '';

/** `keys`: of all that is to be hidden. */
export async function mayShowToken(
  token: string,
  keys: Iterable<string>,
  confirm: { open(request: ConfirmRequest): Promise<ConfirmAnswer> },
): Promise<boolean> {
  // The export would take *** for a missing token, and a restore finds no 【】.
  if (token.trim() && !HAS_WORDS.test(token)) {
    useToastStore().show({ type: 'error', title: '假名须含有文字或数字，已保留原来的假名' });
    return false;
  }
  const text = readableTextIn(token, keys);
  if (text === undefined) return true;
  const description = `假名“${token.trim()}”含有敏感信息“${text}”，导出后仍可读到。`;
  const isAnswered = description === agreedTo;
  agreedTo = '';
  if (isAnswered) return true;
  const answer = await confirm.open({
    title: '假名含有原文',
    description,
    confirmText: '仍要使用',
    cancelText: '取消修改',
    variant: 'danger',
    icon: 'warning',
  });
  if (answer === true) agreedTo = description;
  return answer === true;
}
