// Names beside a kinship word, in a bracketed list, or after a victim's or witness's role

import { indexNames, isSurnameValid } from '#main/engine/names/known/name-consistency.ts';
import { nameMatch } from '#main/engine/names/matches.ts';
import type { FindingSource } from '#shared/entities/finding-source.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

interface AnchorForm {
  source: FindingSource;
  pattern: RegExp;
  /** The names in the captured stretch, with their places in it. */
  names(captured: string): { name: string; index: number }[];
}

const NOT_NAME_ENDING =
  /(?:公司|集团|银行|企业|法院|检察|公安|医院|学校|大学|学院|研究所|研究院|委员会|协会|基金会|事务所|政府|局|厅|部)$/;

const ANCHOR_FORMS: readonly AnchorForm[] = [
  {
    // 张三丰之母
    source: 'kinship-suffix-name',
    pattern:
      /(?<names>[\u4e00-\u9fa5]{2,6})之(?:母亲|父亲|配偶|妻子|丈夫|父母|子女|亲属|继承人|[母父妻夫子女])/dg,
    names: longestNameAtEnd,
  },
  {
    // 其父亲张三丰，
    source: 'kinship-prefix-name',
    pattern:
      /(?:其父亲|其母亲|其父|其母|父亲|母亲|配偶|丈夫|妻子|儿子|女儿|长子|长女|胞兄|胞弟|胞姐|胞妹|生父|生母|养父|养母|岳父|岳母|公公|婆婆)(?<names>[\u4e00-\u9fa5]{2,4})(?<!称)(?=[，,。；！？、的与和系经因又称])/dg,
    names: (captured) => [{ name: captured, index: 0 }],
  },
  {
    // （张三丰、李四光）
    source: 'paren-name-list',
    pattern: /[（(](?<names>[\u4e00-\u9fa5]{2,4}(?:、[\u4e00-\u9fa5]{2,4}){1,5})[）)]/dg,
    names: (captured) =>
      [...captured.matchAll(/[^、]+/g)].map((part) => ({ name: part[0], index: part.index })),
  },
  {
    // 被害人张三丰，证人李四光称
    source: 'legal-role-anchor-name',
    pattern:
      /(?:死者|被害人|受害人|被继承人|证人|鉴定人|上诉人)(?<names>[\u4e00-\u9fa5]{2,4})(?<!称)(?=[，,。；！？的因又系称])/dg,
    names: (captured) => [{ name: captured, index: 0 }],
  },
];

function longestNameAtEnd(run: string): { name: string; index: number }[] {
  for (const length of [4, 3, 2]) {
    const name = run.slice(-length);
    if (name.length === length && !NOT_NAME_ENDING.test(name) && isSurnameValid(name)) {
      return [{ name, index: run.length - length }];
    }
  }
  return [];
}

export function detectKinshipAndRoleNames(matches: PIIMatch[], text: string): PIIMatch[] {
  if (!text || text.length < 20) return matches;
  const known = indexNames(matches);
  const added = new Map<string, PIIMatch>();
  for (const { source, pattern, names } of ANCHOR_FORMS) {
    for (const found of text.matchAll(pattern)) {
      const from = found.indices!.groups!.names![0];
      for (const { name, index } of names(found.groups!.names!)) {
        const span = { start: from + index, end: from + index + name.length };
        const key = `${span.start}-${span.end}`;
        if (added.has(key) || known.firstContaining(span)) continue;
        if (NOT_NAME_ENDING.test(name) || !isSurnameValid(name)) continue;
        added.set(key, nameMatch(text, span, 0.86, source));
      }
    }
  }
  return [...matches, ...added.values()];
}
