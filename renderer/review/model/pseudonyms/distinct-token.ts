// A typed token that stands in the document anyway comes back as a name wherever it stands: with 原告 for the plaintiff,
// "原告请求" would be restored as "张建国请求".
import type { ConfirmAnswer, ConfirmRequest } from '#renderer/shell/confirm-store.ts';
import { isDistinctPseudonym } from '#shared/entities/distinct-pseudonym.ts';
import { innerTextOf } from './token-forms.ts';

/** Where the token is to be used: in one document, or in all documents of a project. */
export interface TokenSurroundings {
  /** How often a text stands there with nothing masking it. */
  countReadable(text: string): Promise<number>;
  /** Whom else the token stands for, now or in a file that has left. */
  ownerOf(token: string): string | undefined;
}

/** 【原告】, 【原告2】, … and after 【联系007】 comes 【联系008】. */
function* formsOf(token: string): Generator<string, never> {
  const inner = innerTextOf(token) ?? token.trim();
  yield `【${inner}】`;
  const [, words = inner, digits = ''] = /^(.*?)(\d{0,9})$/s.exec(inner) ?? [];
  for (let number = Number(digits || 1) + 1; ; number++)
    yield `【${words}${String(number).padStart(digits.length, '0')}】`;
}

/** As a typed token is used: 甲 and 原告, which other texts hold, become 【甲】 and 【原告】. */
export const typedForm = (typed: string): string =>
  isDistinctPseudonym(typed) || !typed.trim() ? typed.trim() : `【${typed.trim()}】`;

export async function distinctFormOf(token: string, { countReadable, ownerOf }: TokenSurroundings) {
  for (const form of formsOf(token)) if (!ownerOf(form) && (await countReadable(form)) === 0) return form;
  return token;
}

interface Confirm {
  open(request: ConfirmRequest): Promise<ConfirmAnswer>;
}

/** Each question answers the token to use; null when the old one is to stay. This one needs no search. */
export async function askAboutOwner(
  token: string,
  surroundings: TokenSurroundings,
  confirm: Confirm,
): Promise<string | null> {
  const owner = surroundings.ownerOf(token);
  if (!owner) return token;
  const form = await distinctFormOf(token, surroundings);
  const answer = await confirm.open({
    title: '该假名已用于导出的文件',
    description: `假名“${token}”在已导出的文件中代表“${owner}”，不能再代表别的内容。可以改用${form}。`,
    confirmText: `改用${form}`,
    cancelText: '取消修改',
    variant: 'warning',
    icon: 'warning',
  });
  return answer === true ? form : null;
}

/**
 * Takes a moment in a long document. A token that was typed is in force meanwhile, since who leaves its field may have
 * pressed the button that saves or exports.
 */
export async function askAboutWords(
  token: string,
  surroundings: TokenSurroundings,
  confirm: Confirm,
): Promise<string | null> {
  const count = await surroundings.countReadable(token);
  if (count === 0) return token;
  const form = await distinctFormOf(token, surroundings);
  const answer = await confirm.open({
    title: '假名与文中词语相同',
    description: `“${token}”在文档中另有 ${count} 处不是假名，回填时会被一并替换成原文。建议改用${form}。`,
    confirmText: `改用${form}`,
    cancelText: '取消修改',
    extraText: `仍用“${token}”`,
    variant: 'warning',
    icon: 'warning',
  });
  if (answer === 'extra') return token;
  return answer === true ? form : null;
}

export async function settleToken(
  typed: string,
  surroundings: TokenSurroundings,
  confirm: Confirm,
): Promise<string | null> {
  const token = await askAboutOwner(typedForm(typed), surroundings, confirm);
  return token && askAboutWords(token, surroundings, confirm);
}
