// 中共党员 under 政治面貌 is no organisation and 全职 under 员工类型 nobody, whatever the engine makes of a cell alone.
import { BEGINS_WITH_REGION, TRADES_ONLY } from '#main/engine/named-by-text/org-name-start.ts';
import { wordsOf } from '#main/entities/dictionary.ts';
import { isWrongInField } from '#main/entities/fields/field-values.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isWantedByUser } from '#shared/user-rules/forced-finding.ts';
import { isShopName, mayBeNameAmongGoods } from './goods-columns.ts';
import { GOODS, NOTHING } from './header-fields.ts';
import { takesInHeading } from './heading-cells.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';

/** 微信红 of 微信红包 is as wrong as the whole. */
const MOSTLY = 0.7;

/** Of 青科173班 under 班级 the engine makes somebody called 青科; 林晓舟0312 under 用途 is somebody. */
const REST_OF_CODE = /^\d{2,4}班?\s*$/;
/** 2024318802, the number of a class beside that of a student */
const SHORT_NUMBER = /^\s*\d{1,10}\s*$/;

const ONE_CHARACTER = /^\p{Script=Han}$/u;
/** These say what a firm does as 贸易 and 科技 do. */
const TRADE = /(?:建材|五金|电器|百货|经营部|门市部)$/;

/** 上海云舟 and 青禾商贸, since neither 云舟 nor 青禾 is a word; but not 工商银行, by which somebody has paid */
function isShortFirm(name: string): boolean {
  const parts = wordsOf(name).map(({ word }) => word);
  const isCoined = parts.some(
    (part, index) => ONE_CHARACTER.test(part) && ONE_CHARACTER.test(parts[index + 1]),
  );
  return isCoined && (BEGINS_WITH_REGION.test(name) || TRADE.test(name) || TRADES_ONLY.test(name.slice(-2)));
}

const NAMES: readonly string[] = ['name_cn', 'org_name', 'address'];
const NOTHING_PAID = /^-?0+(?:\.0+)?$/;

/** Without what takes a cell for something that its column can't hold. */
export function withoutImpossible(chunk: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  let named: ReadonlySet<string> | undefined;
  // 高峰, whom a column of names holds, may have brought the client of another row.
  const isNamed = ({ type, original }: PIIMatch) => {
    named ??= new Set(
      chunk.spans
        .filter(({ field, isUnderHeader }) => field === '姓名' && isUnderHeader)
        .map(({ value }) => value.trim()),
    );
    return type === 'name_cn' && named.has(original.trim());
  };
  return findings.filter((match) => {
    const span = match.position && spanAround(chunk.spans, match.position);
    return (
      !span || mayStandIn(span, match) || isNamed(match) || isWantedByUser(match) || isForcedFinding(match)
    );
  });
}

function mayStandIn(span: RecognitionSpan, match: PIIMatch): boolean {
  const { type, position, meta } = match;
  if (span.isHeading && NAMES.includes(type)) return !takesInHeading(span.value, position.end - span.start);
  if (span.isGoods && meta?.ner && !mayBeNameAmongGoods(match)) return false;
  if (span.field === NOTHING && span.isUnderHeader && !meta?.occurrenceCompletion) {
    const isCode = type === 'name_cn' && REST_OF_CODE.test(span.value.slice(position.end - span.start));
    if (isCode && isWrongInField(span.field, match)) return false;
    if (type === 'cert_no' && SHORT_NUMBER.test(span.value)) return false;
  }
  const original = match.original.trim();
  if (type === 'contract_amount' && NOTHING_PAID.test(original)) return false;
  if (!span.isUnderHeader || original.length < MOSTLY * span.value.trim().length) return true;
  // A bill may name the shop under 商品, and 青禾水果店 is one anywhere.
  if (type === 'org_name' && (span.field !== NOTHING || isShopName(original) || isShortFirm(original)))
    return true;
  return !isWrongInField(span.field === GOODS ? '产品名称' : span.field, { type, original });
}
