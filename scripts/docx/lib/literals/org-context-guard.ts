// An organisation name that was found once is masked everywhere, but not in the titles of public documents and
// in the printed instructions of standard forms, where it names the issuer and no party.

const CONTRACT_TITLE = /(?:协议|合同|契约|备忘录|意向书|章程|约定)$/;
const FORM_PHRASES = /示范文本|使用说明|表格格式|醒目位置|购物活动|服务窗口|邮政编码/;
const LONGEST_TITLE = 500;
const NEIGHBOURHOOD = 36;

export function orgPropagationContextPasses(text: string, start: number, end: number): boolean {
  const before = text.slice(Math.max(0, start - LONGEST_TITLE), start + 1);
  const opened = before.lastIndexOf('《');
  if (opened > before.lastIndexOf('》')) {
    const titleStart = Math.max(0, start - LONGEST_TITLE) + opened;
    const titleEnd = text.slice(end, titleStart + LONGEST_TITLE + 1).indexOf('》');
    if (titleEnd < 0) return false;
    if (!CONTRACT_TITLE.test(text.slice(titleStart + 1, end + titleEnd).trim())) return false;
  }
  return !FORM_PHRASES.test(text.slice(Math.max(0, start - NEIGHBOURHOOD), end + NEIGHBOURHOOD));
}
