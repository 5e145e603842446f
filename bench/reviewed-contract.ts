// What the benchmarks know of a contract with ten people for each page, and of its review.
import type { MarkdownExportRequest } from '#main/markdown/copy/records/export-request.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

const SURNAMES = '赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨朱秦尤许';
const GIVEN = '伟芳娜敏静丽强磊军洋勇艳杰娟涛明超秀兰霞平刚桂英华建国志文晓';

export const CLAUSE =
  '应当自本合同签订之日起三十日内，按照附件所列的付款计划向对方支付第一期款项，并在收到对方开具的合法有效的' +
  '发票后五个工作日内完成转账；逾期付款的，每逾期一日应按逾期金额的万分之五支付违约金，违约金不足以弥补损失的，' +
  '还应赔偿对方因此遭受的全部损失，包括诉讼费、律师费、保全费和差旅费。';

export const peopleOf = (pages: number): number => 10 * pages;

/** Of the first 17,000 people no two have the same. */
export function nameOf(index: number): string {
  const given = Math.trunc(index / SURNAMES.length);
  return (
    SURNAMES[index % SURNAMES.length] +
    GIVEN[given % GIVEN.length] +
    GIVEN[Math.trunc(given / GIVEN.length) + 1]
  );
}

export const maskOf = (name: string): string => `${name[0]}**`;

/** For a Markdown copy, with every name in the text reviewed. */
export function copyRequest(
  pages: number,
  { originalText = '', ...more }: Partial<MarkdownExportRequest>,
): MarkdownExportRequest {
  return {
    sourceKind: 'text-pdf',
    fileName: '合同.pdf',
    originalText,
    matches: findNames(originalText, pages),
    preserveSourcePages: true,
    fullStar: false,
    allowExpandedRedaction: true,
    exemptedOriginals: [],
    ...more,
  };
}

function findNames(text: string, pages: number): PIIMatch[] {
  const names = Array.from({ length: peopleOf(pages) }, (_, index) => nameOf(index));
  return Array.from(text.matchAll(new RegExp(names.join('|'), 'g')), ({ 0: name, index: start }) => ({
    type: 'name_cn',
    original: name,
    masked: maskOf(name),
    position: { start, end: start + name.length },
    confidence: 1,
    meta: {},
  }));
}
