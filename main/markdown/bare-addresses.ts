// 登录http://www.example.com查询公告，由李明签署: Markdown reads a bare address on to the next blank, and Chinese writes none. The rest of
// the sentence would count as part of the address, and be read twice.

import type { Link, Nodes, Root, RootContent, Text } from 'mdast';

const RUNS_ON = /(?:https?:\/\/|www\.)[\x21-\x7e]{1,2000}[^\x00-\x7f]/i;
/** https://a.cn/公告/1.html goes on behind the stroke; behind a letter or a digit, and at a Chinese mark, the sentence does. */
const SENTENCE = /(?<=^[\x21-\x7e]*[A-Za-z\d])\p{Script=Han}|[，。、；：！？（）《》“”‘’【】「」]/u;
const MARKS_AT_END = /[.,;:!?'"()*_~]+$/;
const NAMES_HOST = /\w\.\w/;

export function endBareAddresses(tree: Root, source: string): Root {
  if (!RUNS_ON.test(source)) return tree;
  const open: Nodes[] = [tree];
  for (let node = open.pop(); node; node = open.pop()) {
    if (!('children' in node)) continue;
    const children = (node.children as RootContent[]).flatMap((child): RootContent[] =>
      child.type === 'link' ? splitLink(child, source) : [child],
    );
    node.children = children as typeof node.children;
    open.push(...children);
  }
  return tree;
}

/** The address and, as text of its own, what the sentence says behind it. */
function splitLink(link: Link, source: string): (Link | Text)[] {
  const { position, children, url } = link;
  const [label] = children;
  if (!position || children.length !== 1 || label.type !== 'text') return [link];
  // An address in brackets is written as its author wants it.
  if (source.slice(position.start.offset, position.end.offset) !== label.value) return [link];
  const behind = label.value.search(SENTENCE);
  const address = label.value.slice(0, Math.max(0, behind)).replace(MARKS_AT_END, '');
  if (!NAMES_HOST.test(address)) return [link];
  const rest = label.value.slice(address.length);
  // Beside a masked address it would be read as markup of its own.
  if (/https?:\/\/|www\.|[*_~`[\]&\\]/i.test(rest)) return [link];
  const end = () => ({
    line: position.start.line,
    column: position.start.column + address.length,
    offset: position.start.offset! + address.length,
  });
  const shown: Text = {
    type: 'text',
    value: address,
    position: { start: { ...position.start }, end: end() },
  };
  return [
    {
      ...link,
      url: url.slice(0, url.length - rest.length),
      children: [shown],
      position: { start: position.start, end: end() },
    },
    { type: 'text', value: rest, position: { start: end(), end: position.end } },
  ];
}
