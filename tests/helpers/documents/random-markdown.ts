// Documents for tests: the same seed gives the same document, made of everything that makes a text lie elsewhere in
// its source than it seems.

const WORDS = [
  '张三',
  '李四有限公司',
  '13800138000',
  '𠮷野家',
  'a_b',
  '甲方：',
  '，',
  ' ',
  '网址：www.a.cn',
  'x@b.cn',
];
const PIECES = [
  '&amp;',
  '&#20013;',
  '\\*',
  '\\|',
  '\\\\',
  '[^1]',
  '<br>',
  '<b>',
  '</b>',
  '<!-- 张三 -->',
  '*',
  '~',
  '`',
  '==',
];
const REPEATS = 3;

type Random = (below: number) => number;

/** A linear congruential generator: good enough to mix pieces. */
function seededRandom(seed: number): Random {
  let state = seed * 2654435761;
  return (below) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

const pick = <T>(random: Random, items: readonly T[]): T => items[random(items.length)];

function inline(random: Random, depth = 0): string {
  let text = '';
  for (let count = 1 + random(REPEATS); count > 0; count--) {
    const inner = () => (depth < 2 ? inline(random, depth + 1) : pick(random, WORDS));
    const forms = [
      ...Array(6).fill(() => pick(random, WORDS)),
      () => pick(random, PIECES),
      () => `**${inner()}**`,
      () => `*${inner()}*`,
      () => `~~${inner()}~~`,
      () => `\`${pick(random, WORDS)}\``,
      () => `[${inner()}](https://张三.cn/a "标题")`,
      () => `[${inner()}][r]`,
      () => `![${pick(random, WORDS)}](a.png)`,
    ];
    text += pick(random, forms)();
  }
  return text;
}

function block(random: Random): string {
  const line = () => inline(random);
  const forms = [
    line,
    line,
    () => `## ${line()}`,
    () => `${line()}  \n${line()}\\\n${line()}`,
    () => `${line()}\n${line()}`,
    () => `- ${line()}\n  ${line()}\n  1. ${line()}\n- [x] ${line()}`,
    () => `> ${line()}\n> ${line()}\n>\n> - ${line()}`,
    () => `|${line()}|${line()}|\n|-|-|\n|${line()}|${line()}|\n|${line()}`,
    () => `\`\`\`${pick(random, ['text', 'js', '张三'])}\n${line()}\n  ${line()}\n\`\`\``,
    () => `    ${line()}\n\t${line()}`,
    () =>
      `<table><tr><th>甲&nbsp;乙<td rowspan=2>${pick(random, WORDS)}\n<tr><td>张三<br/>丙</table><p>丁</p>`,
    () => `[^1]: ${line()}\n    ${line()}`,
    () => '[r]: <https://b.cn/李四> "张三"',
  ];
  return pick(random, forms)();
}

export function randomMarkdown(seed: number): string {
  const random = seededRandom(seed);
  const frontMatter =
    random(4) === 0
      ? `---\n作者: ${pick(random, WORDS)}\n"a\\u5f20": '李四'\n电话: 13800138000 # 张三\n---\n`
      : '';
  const blocks = Array.from({ length: 1 + random(6) }, () => block(random));
  const source = `${frontMatter}${blocks.join('\n\n')}\n`;
  return random(3) === 0 ? source.replaceAll('\n', '\r\n') : source;
}
