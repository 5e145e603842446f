import { nameStart } from '#main/engine/names/bounds/org-name-start.ts';
import { placesOf } from '#main/engine/text/span-index.ts';
import { textAround } from '#main/engine/text/text-windows.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

// 在临园路东段72号门口: the people of a town leave its name out.
const STREET_DOOR =
  /(?<stem>[\u4e00-\u9fa5]{2,12})(?:路|街|大道|大街|巷|弄)(?:[东西南北中]段)?\d{1,5}号(?:院|楼)?/g;

// 位于佳木斯市郊区长青乡万兴村的仓库
const VILLAGE =
  /(?<stem>[\u4e00-\u9fa5]{2,12}?)[市县区旗][\u4e00-\u9fa5]{1,8}?(?:乡|镇|街道)[\u4e00-\u9fa5]{1,6}?(?:村|社区|屯|嘎查)(?!民)(?:委会)?(?:[\d一二三四五六七八九十]{1,3}[组社队])?/g;

const SHORTEST_NAME = 2;

export function findUnlabeledPlaces(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = placesOf(matches);
  return [...text.matchAll(STREET_DOOR), ...text.matchAll(VILLAGE)].flatMap(({ index, 0: place, groups }) => {
    const start = index + nameStart(groups!.stem!);
    const span = { start, end: index + place.length };
    if (index + groups!.stem!.length - start < SHORTEST_NAME || taken.overlaps(span)) return [];
    const original = text.slice(span.start, span.end);
    return [
      {
        type: 'address',
        original,
        position: span,
        confidence: 0.86,
        context: textAround(text, span.start, span.end, 20),
        meta: { source: 'unlabeled_place' },
      },
    ];
  });
}
