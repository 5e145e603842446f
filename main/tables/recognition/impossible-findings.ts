// 中共党员 under 政治面貌 is no organisation and 全职 under 员工类型 nobody, whatever the engine makes of a cell alone.
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import { isPlausibleShortName, matchSurname } from '#main/entities/people/surnames.ts';
import { isForeignName } from '#main/entities/people/transliterated-names.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isWantedByUser } from '#shared/user-rules/forced-finding.ts';
import { isShopName, mayBeNameAmongGoods } from './goods-columns.ts';
import { GOODS, NOTHING } from './header-fields.ts';
import { takesInHeading } from './heading-cells.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';

const CANNOT_HOLD: Readonly<Record<string, readonly string[]>> = {
  [NOTHING]: ['name_cn', 'org_name', 'contract_amount'],
  产品名称: ['name_cn', 'contract_amount'],
  [GOODS]: ['name_cn', 'contract_amount'],
};
/** 深圳市云帆智联科技有限公司, but not 工商银行, by which somebody has paid */
const SHORTEST_REGISTERED = 7;

/** Somebody may have been entered in the wrong column. */
const MAY_STAND: Readonly<Record<string, (text: string) => boolean>> = {
  name_cn: (text) => isFullName(text) || isForeignName(text),
  org_name: (text) => (text.length >= SHORTEST_REGISTERED && hasOrgSuffix(text)) || isShopName(text),
  // 500元/月
  contract_amount: (text) => /[元￥¥$€£]/.test(text),
};

/** 张伟 and 仇兆庆; 连 and 祖 begin more words than names, and 管理部 is no Mr 管. */
function isFullName(text: string): boolean {
  const isLikely = text.length > 2 ? !/[部组室处]$/.test(text) : matchSurname(text) !== undefined;
  return isLikely && isPlausibleShortName(text) && !isDictionaryWord(text);
}

/** 微信红 of 微信红包 is as wrong as the whole. */
const MOSTLY = 0.7;

const NAMES: readonly string[] = ['name_cn', 'org_name', 'address'];

/** Without what takes a cell for something that its column can't hold. */
export function withoutImpossible(chunk: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  return findings.filter((match) => {
    const span = match.position && spanAround(chunk.spans, match.position);
    return !span || mayStandIn(span, match) || isWantedByUser(match) || isForcedFinding(match);
  });
}

function mayStandIn(span: RecognitionSpan, match: PIIMatch): boolean {
  const { type, position, meta } = match;
  if (span.isHeading && NAMES.includes(type)) return !takesInHeading(span.value, position.end - span.start);
  if (span.isGoods && meta?.ner && !mayBeNameAmongGoods(match)) return false;
  if (!span.isUnderHeader || !CANNOT_HOLD[span.field ?? '']?.includes(type)) return true;
  const text = match.original.trim();
  const isWhole = text.length >= MOSTLY * span.value.trim().length;
  return !isWhole || MAY_STAND[type](text);
}
