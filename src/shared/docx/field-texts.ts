// Some fields of a Word file keep the text that they show where other fields keep their instructions: the choice of a
// drop-down field, the label of a button, two names written over each other. Readers of the text find it here.

/** The entry that a drop-down field shows; word processors note only its number. */
export function chosenEntry(entries: readonly string[], result?: string, preset?: string): string {
  return entries[Number(result ?? preset ?? 0)] ?? '';
}

/** MACROBUTTON NoMacro [点击输入姓名] */
const BUTTON = /^\s*(?:MACROBUTTON|GOTOBUTTON)\s+(?:"[^"]*"|\S+)\s+(.*)$/is;
/** EQ \* jc2 \* "Font:宋体" \* hps10 \o\ad(\s\up 9(zhāng),张), one for each character */
const UNDER_READING_AID = /^\s*EQ\s.*\\up\s*\d+\s*\([^()]*\)\s*[,;，；]\s*([^()]*)\)\s*$/is;
/** EQ \o\ad(李晓梅,　　　　　) */
const LAYOUT = /^\s*EQ\s/i;
const LAYOUT_COMMANDS = /^\s*EQ\s|\\\*\s*(?:"[^"]*"|&quot;.*?&quot;|\S+)|\\[a-z]+\d*(?:\s+\d+)?|[\s(),;]/gi;
/** EQ \o(\s\up 5(李晓),\s\do 2(梅)): a word in two small lines, which a search for the whole word passes over. */
const OVERLAY = /^\s*EQ\s.*\\o(?![a-z])/is;
const IN_CHINESE = /\p{Script=Han}{2}/u;
/** Formulas and numbers in circles say nothing. */
const IS_TELLING = /\p{L}{2}|\d{7}/u;

/**
 * What a masked copy shows in plain text instead: the label of a button, a word without the reading above it, and one
 * that was written in pieces over each other.
 */
export function labelInCode(code: string): string | undefined {
  const label = (BUTTON.exec(code) ?? UNDER_READING_AID.exec(code))?.[1].trim();
  if (label !== undefined || !OVERLAY.test(code)) return label;
  const text = layoutText(code);
  // A formula stays as it is.
  return IN_CHINESE.test(text) && !code.replace(/\s/g, '').includes(text) ? text : undefined;
}

function layoutText(code: string): string {
  const text = code.replace(LAYOUT_COMMANDS, '');
  return IS_TELLING.test(text) ? text : '';
}

function textInCode(code: string): string {
  return labelInCode(code) ?? (LAYOUT.test(code) ? layoutText(code) : '');
}

const LIST = /(?=<(?:\w{1,20}:)?ddList[\s>])/;
const CODE = /(?=<(?:\w{1,20}:)?instrText[\s>])/;
/** &amp; and the like stay as they are: the text goes back into XML. */
const LIST_VALUE =
  /<(?:\w{1,20}:)?(listEntry|result|default)\s[^<>]{0,100}?val\s*=\s*(?:"([^"<]*)"|'([^'<]*)')/g;
const WITH_TEXT = /ddList|MACROBUTTON|GOTOBUTTON|>\s*EQ\s/i;

/** The XML of a part with such texts added as plain ones, behind the element that holds them. */
export function withFieldTexts(xml: string): string {
  return WITH_TEXT.test(xml) ? withCodeTexts(withChoices(xml)) : xml;
}

function addBehind(piece: string, local: string, text: string): string {
  const end = new RegExp(`</((?:\\w{1,20}:)?)${local}\\s*>`).exec(piece);
  if (!end || !text) return piece;
  const at = end.index + end[0].length;
  return `${piece.slice(0, at)}<${end[1]}t xml:space="preserve">${text}</${end[1]}t>${piece.slice(at)}`;
}

function withChoices(xml: string): string {
  const [before, ...lists] = xml.split(LIST);
  const written = lists.map((piece) => {
    const list = piece.slice(0, Math.max(0, piece.search(/<\/(?:\w{1,20}:)?ddList/)));
    const values = [...list.matchAll(LIST_VALUE)].map(([, name, value, other]) => ({
      name,
      value: value ?? other,
    }));
    const settingOf = (wanted: string) => values.find(({ name }) => name === wanted)?.value;
    const entries = values.filter(({ name }) => name === 'listEntry').map(({ value }) => value);
    return addBehind(piece, 'fldChar', chosenEntry(entries, settingOf('result'), settingOf('default')));
  });
  return before + written.join('');
}

function withCodeTexts(xml: string): string {
  const [before, ...codes] = xml.split(CODE);
  let code = '';
  const written = codes.map((piece) => {
    const start = piece.indexOf('>') + 1;
    const end = piece.indexOf('<', start);
    code += piece.slice(start, end < 0 ? piece.length : end);
    // One code may be spread over many runs.
    if (!/<(?:\w{1,20}:)?fldChar[\s>]/.test(piece)) return piece;
    const text = textInCode(code);
    code = '';
    return addBehind(piece, 'instrText', text);
  });
  return before + written.join('');
}
