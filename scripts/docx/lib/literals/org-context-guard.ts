// An organisation name that was found once is masked everywhere, but not in the titles of public documents and
// in the printed instructions of standard forms, where it names the issuer and no party.
import { NAMES_PARTIES } from '#shared/entities/occurrence-boundaries.ts';

const FORM_PHRASES = /示范文本|使用说明|表格格式|醒目位置|购物活动|服务窗口|邮政编码/;
const LONGEST_TITLE = 500;
const NEIGHBOURHOOD = 36;

export function orgPropagationContextPasses(text: string, start: number, end: number): boolean {
  const before = text.slice(Math.max(0, start - LONGEST_TITLE), start + 1);
  const opened = before.lastIndexOf('《');
  if (opened > before.lastIndexOf('》')) {
    const titleStart = Math.max(0, start - LONGEST_TITLE) + opened;
    const titleEnd = text.slice(end, titleStart + LONGEST_TITLE + 1).indexOf('》');
    // A bracket that is never closed opens no title: it would leave every name behind it readable.
    const title = text.slice(titleStart + 1, end + titleEnd).trim();
    if (titleEnd >= 0 && !NAMES_PARTIES.test(title)) return false;
  }
  return !FORM_PHRASES.test(text.slice(Math.max(0, start - NEIGHBOURHOOD), end + NEIGHBOURHOOD));
}
