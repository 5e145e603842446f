import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { setNerService } from '#main/engine/ner/ner-service.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { newNameSearch } from '#tests/helpers/documents/tables.ts';
import {
  anchorMatchesToMarkdownSource,
  detectMarkdownTableEntities,
  partMatchesAtCells,
  withoutExcludedCells,
} from './detection-mapping.ts';
import { MarkdownInputAdapter } from './markdown-input-adapter.ts';

const parse = (source: string) => new MarkdownInputAdapter().parse('合同.md', Buffer.from(source));

function finding(original: string, start: number, end = start + original.length): PIIMatch {
  return { type: 'name_cn', original, masked: '*', position: { start, end }, confidence: 1, meta: {} };
}

describe('detectMarkdownTableEntities', () => {
  beforeAll(() =>
    setNerService({
      init: async () => true,
      isReady: () => true,
      waitForReady: async () => true,
      predict: async () => ({ entities: [], version: 'test' }),
      predictFull: async () => [],
    }),
  );
  afterAll(() => setNerService(undefined));

  it('places what it finds in pipe tables and HTML tables', async () => {
    const source =
      '正文\n\n| 联系电话 | 备注 | 付款金额 |\n|--|--|--|\n| 13800138000 或 13800138000 | | 1,200 .00元 |\n' +
      '| 无 | | （500.00） |\n\n' +
      '<table><tr><th>邮箱<td>电话：<b>139</b>00139000</table>';
    const parsed = parse(source);
    const matches = await detectMarkdownTableEntities(parsed, newNameSearch());
    const found = new Map(matches.map(({ original, meta }) => [original, meta.markdownTableCellId]));
    expect(found).toEqual(
      new Map([
        ['13800138000', 'markdown-table-0-cell-1-0'],
        ['1,200 .00元', 'markdown-table-0-cell-1-2'],
        ['（500.00）', 'markdown-table-0-cell-2-2'],
        ['13900139000', 'markdown-table-1-cell-0-1'],
      ]),
    );
    for (const { original, position } of matches) {
      expect(parsed.scanText.slice(position.start, position.end)).toBe(original);
    }
  });

  it.each([
    ['姓名', '李少恒', 'name_cn'],
    ['联系电话', '13800138000', 'mobile'],
  ])('finds every cell of the %s in boxes', async (label, value, type) => {
    const parsed = parse(`| ${[label, ...value].join(' | ')} |\n|${'--|'.repeat(value.length + 1)}`);
    const matches = partMatchesAtCells(parsed, await detectMarkdownTableEntities(parsed, newNameSearch()));
    expect(matches.map((match) => [match.type, match.original])).toEqual(
      [...value].map((character) => [type, character]),
    );
  });
});

it('takes no word for a name where the header says that there are none', () => {
  const parsed = parse('连帽\n\n| 姓名 | 款式 |\n|--|--|\n| 江河 | 连帽 |\n| 王建国 | 王建军 |');
  const { scanText } = parsed;
  const [shirt, river, person] = [
    finding('连帽', scanText.lastIndexOf('连帽')),
    finding('江河', scanText.indexOf('江河')),
    finding('王建军', scanText.indexOf('王建军')),
  ];
  const aside = finding('连帽', 0);
  expect(withoutExcludedCells(parsed, [aside, shirt, river, person])).toEqual([aside, river, person]);
});

it('makes no number of two cells', () => {
  const parsed = parse('| 账号 | 面积 |\n|--|--|\n| 719665555608 | 126㎡ |');
  const start = parsed.scanText.indexOf('7196');
  const both = { ...finding(parsed.scanText.slice(start, start + 16), start), type: 'bank_card' };
  expect(withoutExcludedCells(parsed, [both])).toEqual([]);
});

it('parts a finding that leaves its table cell, and drops none', () => {
  // The scanned text has "甲乙", "张三丰", "李四" and "王五" on a line each.
  const parsed = parse('甲乙\n\n| 张三丰 | 李`四` | 王五 |\n|--|--|--|');
  const inside = [finding('甲乙', 0)];
  const across = [finding('李四', 7), finding('三丰\n李', 4), finding('四\n王五', 8)];
  const found = partMatchesAtCells(parsed, [...inside, ...across]);
  expect(found.map(({ original, position }) => [original, position.start])).toEqual([
    ['甲乙', 0],
    ['李', 7],
    ['四', 8],
    ['三丰', 4],
    ['王五', 10],
  ]);
});

it('makes one of two lines of a drawn cell only where neither is known by itself', () => {
  const parsed = parse('+--+----+\n|甲|陈敏|\n|  |韩磊|\n+--+----+\n|乙|欧阳|\n|  |明慧|\n+--+----+');
  const at = (text: string) => finding(text, parsed.scanText.indexOf(text));
  const found = partMatchesAtCells(parsed, ['陈敏\n韩磊', '陈敏', '韩磊', '欧阳\n明慧', '明慧'].map(at));
  expect(found.map(({ original }) => original)).toEqual(['陈敏', '韩磊', '欧阳\n明慧']);
});

it('keeps the figure of a sum whose unit has the next cell', () => {
  const parsed = parse('| 服务 | 5 | 万元 |\n|--|--|--|');
  const across = { ...finding('5\n万元', parsed.scanText.indexOf('5')), type: 'contract_amount' };
  expect(partMatchesAtCells(parsed, [across]).map(({ original }) => original)).toEqual(['5', '万元']);
  const repeat = { ...across, meta: { source: 'document_entity_consistency' as const } };
  expect(partMatchesAtCells(parsed, [repeat]).map(({ original }) => original)).toEqual(['万元']);
});

it('keeps the key of a front matter apart from the name behind it', () => {
  const parsed = parse('---\nclient: 驼铃汽车租赁站\n张三: 李四\n---\n\n正文');
  const across = [finding('client\n驼铃汽车租赁站', 0), finding('张三\n李四', 15)];
  const found = partMatchesAtCells(parsed, across);
  expect(found.map(({ original }) => original)).toEqual(['驼铃汽车租赁站', '张三', '李四']);
});

it('keeps the text of a link apart from its address', () => {
  const parsed = parse('见 https://shop.example.cn/12/\n');
  const address = 'https://shop.example.cn/12';
  const across = finding(`${address}/\n${address}`, 2);
  expect(parsed.scanText).toContain(across.original);
  const found = partMatchesAtCells(parsed, [across]);
  expect(found.map(({ original }) => original)).toEqual([`${address}/`, address]);
});

describe('anchorMatchesToMarkdownSource', () => {
  it.each([
    ['a name in a strong span', '甲**张三**乙', finding('张三', 1), '张三', true],
    ['a name around a mark', '甲张**三**乙', finding('张三', 1), '张**三', true],
    ['a finding slightly off its place', '甲乙张三', finding('张三', 0), '张三', true],
    ['a finding with two places near', '张三甲张三', finding('张三', 2), '甲张', false],
    ['a finding over a line end', '张三\n李四', finding('三\n李', 1), '三\n李', false],
    ['a name in the second line of a quote', '> 甲 \r\n> 乙张三', finding('张三', 4), '张三', true],
    ['a name in the second line of an item', '- 甲\n  乙张三', finding('张三', 3), '张三', true],
    ['text with a reference', '甲&amp;张三', finding('张三', 2), '张三', true],
    ['a name around a reference', '甲A&amp;B公司', finding('A&B公司', 1), 'A&amp;B公司', true],
    ['a word across a picture', '张![](a.png)三', finding('张三', 0), '张![](a.png)三', false],
  ])('leads to the source of %s', (_name, source, match, expected, exact) => {
    const [{ meta }] = anchorMatchesToMarkdownSource(parse(source), [match]);
    expect(source.slice(meta.markdownSourceStart as number, meta.markdownSourceEnd as number)).toBe(expected);
    expect(meta).toMatchObject({ coordinateSpace: 'markdown_source', markdownSourceExact: exact });
  });

  it('names a known name as it is written where a line ends within it, also beside a place where it is whole', () => {
    const [match] = anchorMatchesToMarkdownSource(parse('青州银行与《青州\n银行协议》'), [
      finding('青州银行', 6, 11),
    ]);
    expect(match).toMatchObject({ original: '青州\n银行', position: { start: 6, end: 11 } });
  });

  it('hands back what has no place', () => {
    const matches = [finding('', 0, 0), finding('张三', 50)];
    expect(anchorMatchesToMarkdownSource(parse('甲'), matches)).toEqual(matches);
  });
});
