import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { wordsOf } from '../dictionary.ts';
import { isPlausibleShortName } from '../people/surnames.ts';
import { BlacklistManager } from '../word-lists.ts';

// Recognised payment screenshots run labels and values together: 付款方微信号zhang_san张三收款方…

const SIGNALS: readonly RegExp[] = [
  /申请方|申请时间|申请人/,
  /转账|支付|电子凭证|交易记录/,
  /收款方|付款方|转账对方|对方微信号/,
];

const RECEIPT_WORD =
  /申请|收款|付款|转账|微信|支付|时间|明细|记录|场景|说明|状态|金额|方式|类型|单号|时段|具体|交易/;
const HAN_NAME = '[\\u4e00-\\u9fa5·]{2,4}';
const LABEL_PAIR = new RegExp(
  '(?<label>付款方|收款方|申请方|申请人|转账对方)(?:姓名)?(?:微信号)?(?<id>[A-Za-z0-9_*-]{5,20})(?:姓名)?' +
    // 张三 alone of 张三交易时间
    `(?<name>(?:(?!${RECEIPT_WORD.source})[\\u4e00-\\u9fa5·]){2,4})` +
    '(?=收款方|付款方|申请方|转账对方|交易|元|说明|状态|时间|$)', // 付款方微信号zhang_san张三收款方
  'g',
);
const TIME_AND_NAME = new RegExp(
  `(?<time>\\d{4}-\\d{2}-\\d{2}\\s+\\d{2}:\\d{2}:\\d{2})(?<name>${HAN_NAME})`, // 2024-05-01 12:30:00张三
  'g',
);
const STANDALONE_ID = /__[A-Za-z0-9_-]{3,18}__|[a-z][a-z*]{4,18}[a-z]{1,2}/g; // __zhang__, zha***san

const VOUCHER_WORD =
  /证明|对方|信息|修改|涂改|参考|账户|订单|余额|附言|备注|流水|编号|收货|发货|买家|卖家|发票|理由|分类|成功|到账|提现|退款|扣款|取现|冲正|结息|手续费|银联|转出|送达/;
const LETTER_OR_DIGIT = /[A-Za-z0-9]/;

function isTransferReceipt(text: string, hint: string | undefined): boolean {
  if (!text.includes('微信号') && hint !== 'screenshot') return false;
  return SIGNALS.filter((signal) => signal.test(text)).length >= 2;
}

type Add = (type: string, original: string, start: number, confidence: number, meta: PIIMatchMeta) => void;

function findLabelPairs(text: string, add: Add): void {
  for (const match of text.matchAll(LABEL_PAIR)) {
    const { label = '', id = '', name = '' } = match.groups ?? {};
    if (/^\d+$/.test(id) || !LETTER_OR_DIGIT.test(id)) continue;
    const source = 'transfer_receipt_wechat_name_pair';
    const idStart = match.index + match[0].indexOf(id);
    const nameStart = match.index + match[0].length - name.length;
    add('wechat_id', id, idStart, 0.95, { source, label });
    add('name_cn', name, nameStart, 0.95, { source, label, wechatId: id });
  }
}

/** 12:30:45消费, 12:30:45现金存入 in the statement of a bank */
function saysWhatWasDone(text: string): boolean {
  const lists = BlacklistManager.getInstance();
  const parts = wordsOf(text).map(({ word }) => word);
  const isWord = parts.length === 1 && !isPlausibleShortName(text);
  return isWord || [text, ...parts].some((part) => part.length > 1 && lists.isNameBlacklisted(part));
}

function findTimesWithName(text: string, add: Add): void {
  for (const match of text.matchAll(TIME_AND_NAME)) {
    const { time = '', name = '' } = match.groups ?? {};
    if (RECEIPT_WORD.test(name) || VOUCHER_WORD.test(name) || saysWhatWasDone(name)) continue;
    const meta: PIIMatchMeta = { source: 'transfer_receipt_timestamp_name', timestamp: time };
    add('name_cn', name, match.index + time.length, 0.85, meta);
  }
}

function findStandaloneIds(text: string, add: Add): void {
  for (const { 0: id, index: start } of text.matchAll(STANDALONE_ID)) {
    if (!LETTER_OR_DIGIT.test(id) || !(id.startsWith('__') || id.includes('*'))) continue;
    add('wechat_id', id, start, 0.95, { source: 'transfer_receipt_standalone_wechat' });
  }
}

/**
 * Adds the names and WeChat ids of a transfer receipt; any other text gets its own list back. A text that was read in a
 * picture needs less to count as one.
 */
export function enhanceWithTransferReceiptRules(
  text: string,
  matches: PIIMatch[],
  { hint }: { hint?: string } = {},
): PIIMatch[] {
  if (!isTransferReceipt(text, hint)) return matches;
  const found = [...matches];
  const taken = new Set(matches.map(({ position }) => `${position.start}-${position.end}`));
  const add: Add = (type, original, start, confidence, meta) => {
    const end = start + original.length;
    const span = `${start}-${end}`;
    if (taken.has(span)) return;
    taken.add(span);
    found.push({ type, original, position: { start, end }, confidence, meta });
  };
  findLabelPairs(text, add);
  findTimesWithName(text, add);
  findStandaloneIds(text, add);
  return found;
}
