/*
 * Builds HTML from a small Markdown dialect in one pass over the lines, appending to a single
 * string. A stack of open lists, a quote flag and the current section number carry the state from
 * line to line. Each kind of block first closes what can't contain it, and the end of the text
 * closes the rest; null or empty text gives an empty string.
 */
import { escapeHtml } from '#shared/escape-html.ts';

interface OpenList {
  tag: 'ul' | 'ol';
  indent: number;
  /** Items so far. */
  count: number;
  /**
   * True while the last `<li>` is unclosed, so that a deeper list lands inside it.
   */
  hasOpenItem: boolean;
}

const QUOTE = /^\s*>\s?/;
/**
 * Four or more marks don't match, so such a line becomes a paragraph.
 */
const HEADING = /^(#{1,3}) (.*)$/;
/** "3.1 处理结果" */
const SECTION_NUMBER = /^(\d+(?:\.\d+)*)\.?\s/;
/** "  - 姓名" */
const BULLET = /^(\s*)-\s+(\S.*)$/;
/** "2) 机构" */
const NUMBERED = /^(\s*)\d+[.)]\s+(\S.*)$/;

/** Turns the packaged legal texts into markup. Numbered items carry the number of their section. */
export function renderLegalMarkdown(text: string | null | undefined): string {
  const lists: OpenList[] = [];
  let html = '';
  let isInQuote = false;
  let sectionNumber: string[] = [];

  const closeQuote = () => {
    if (isInQuote) html += '</blockquote>';
    isInQuote = false;
  };
  const closeItem = (list: OpenList) => {
    if (list.hasOpenItem) html += '</li>';
    list.hasOpenItem = false;
  };
  const closeList = () => {
    const list = lists.pop();
    if (!list) return;
    closeItem(list);
    html += `</${list.tag}>`;
  };
  const closeLists = () => {
    while (lists.length > 0) closeList();
  };

  const addItem = (tag: OpenList['tag'], indent: number, content: string) => {
    // Afterwards the innermost list is at most as deep as the item: after indents 0 and 4, an item
    // at 2 closes the list at 4 and opens a new one inside the item at 0.
    while ((lists.at(-1)?.indent ?? 0) > indent) closeList();
    let list = lists.at(-1);
    if (list?.indent === indent) {
      if (list.tag === tag) closeItem(list);
      else {
        closeList();
        list = undefined;
      }
    } else list = undefined;
    if (!list) {
      const parent = lists.at(-1);
      if (parent && !parent.hasOpenItem) {
        html += '<li>';
        parent.hasOpenItem = true;
      }
      list = { tag, indent, count: 0, hasOpenItem: false };
      lists.push(list);
      html += `<${tag}>`;
    }
    // Counted before the number is built, so the first item gets 1.
    list.count += 1;
    list.hasOpenItem = true;
    html += '<li>';
    if (tag === 'ol') {
      // Bullet lists on the way down add no digit: in section 3, the first item below the second
      // one gives 3.2.1.
      const counters = lists.filter((open) => open.tag === 'ol').map((open) => open.count);
      html += `<span class="number">${[...sectionNumber, ...counters].join('.')}.</span> `;
    }
    html += renderInline(content);
  };

  for (const rawLine of (text ?? '').replaceAll('\r\n', '\n').split('\n')) {
    const line = rawLine.trimEnd();
    // Lists stay open here, so items parted by blank lines keep counting.
    if (line === '') {
      closeQuote();
      continue;
    }
    if (QUOTE.test(line)) {
      closeLists();
      if (!isInQuote) html += '<blockquote>';
      isInQuote = true;
      html += `<p>${renderInline(line.replace(QUOTE, ''))}</p>`;
      continue;
    }
    closeQuote();
    if (line.trim() === '---') {
      closeLists();
      html += '<hr>';
      continue;
    }
    const heading = HEADING.exec(line);
    if (heading) {
      const [, marks = '', title = ''] = heading;
      closeLists();
      // A first-level heading leaves the section number alone; a deeper one without a number
      // clears it, and its items start at plain 1.
      if (marks.length > 1) sectionNumber = SECTION_NUMBER.exec(title)?.[1]?.split('.') ?? [];
      html += `<h${marks.length}>${renderInline(title)}</h${marks.length}>`;
      continue;
    }
    const bullet = BULLET.exec(line);
    const item = bullet ?? NUMBERED.exec(line);
    if (item) {
      addItem(bullet ? 'ul' : 'ol', indentOf(item[1] ?? ''), item[2] ?? '');
      continue;
    }
    closeLists();
    html += `<p>${renderInline(line)}</p>`;
  }
  closeLists();
  closeQuote();
  return html;
}

/** A tab counts as two blanks. */
function indentOf(blanks: string): number {
  return blanks.replaceAll('\t', '  ').length;
}

function renderInline(text: string): string {
  // Escaping comes first; afterwards it would also escape the tags inserted here.
  return escapeHtml(text)
    .replace(/\*\*(.+?)\*\*/g, '<strong>$1</strong>')
    .replace(/`(.+?)`/g, '<code>$1</code>');
}
