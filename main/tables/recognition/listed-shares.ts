// 600123.SH | 青禾股份: lists of shares give the short names of firms, which are made like any word. The code beside one
// tells, and would give the masked name away.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { SHARE_NAME } from './header-fields.ts';
import { type RecognitionChunk, rowOf } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

/** 600123.SH, 830123.OC */
const WITH_EXCHANGE = /^\s*\d{6}\.(?:SH|SZ|SS|BJ|OC|NQ)\s*$/i;
const PLAIN = /^\s*\d{6}\s*$/;
/** *ST青禾, 青禾A, KLM青禾 */
const SHORT_NAME = /^\s*(?:\*?ST)?[A-Z]{0,4}\p{Script=Han}{2}[\p{Script=Han}A-Z\d]{0,6}\s*$/u;
/** Of nobody's firm */
const FUND = /ETF|LOF|REIT|基金|国债|回购|指数/;
/** There no funds are traded: 青禾基金 manages some. */
const FIRMS_ONLY = /\.(?:BJ|OC|NQ)\s*$/i;

export function listedSharesIn({ spans }: RecognitionChunk): PIIMatch[] {
  return spans.flatMap((span, index) => {
    const code = spans[index - 1];
    if (!code || !isValue(code) || !isValue(span) || rowOf(code.cellRef) !== rowOf(span.cellRef)) return [];
    const isListed = WITH_EXCHANGE.test(code.value) || (span.field === SHARE_NAME && PLAIN.test(code.value));
    if (!isListed || !SHORT_NAME.test(span.value)) return [];
    if (FUND.test(span.value) && !FIRMS_ONLY.test(code.value)) return [];
    return [whole(code, 'cert_no'), whole(span, 'org_name')];
  });
}

const isValue = ({ target }: RecognitionSpan) => target === 'value';

const whole = ({ value, start, end }: RecognitionSpan, type: string): PIIMatch =>
  tableMatch(type, value, { start, end });
