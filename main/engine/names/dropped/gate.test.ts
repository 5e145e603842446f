import { expect, test } from 'vitest';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { finalizeDetectedTextMatches } from './gate.ts';
import { withoutGuesses } from './guesses.ts';

function matchIn(text: string, type: string, original: string, meta: PIIMatchMeta = {}): PIIMatch {
  const start = text.indexOf(original);
  const position = { start, end: start + original.length };
  return { type, original, masked: '', position, confidence: 0.9, meta };
}

const byModel = (type: string, score: number): PIIMatchMeta => ({
  source: 'ner_direct',
  ner: { supported: true, type, score },
});

const keeps = (text: string, type: string, original: string, meta?: PIIMatchMeta, documentType = 'other') =>
  finalizeDetectedTextMatches([matchIn(text, type, original, meta)], text, documentType).length > 0;

test.each([
  ['name_cn', '原告 经理 设计人 施工员 平台 全日制 证言 不详 [待补充] Invoice 吉林 联系电话', '付款'],
  [
    'org_name',
    '项目部 有限责任公司 发证机关 开户行 □股份有限公司☑基金会 人民币 杭州 Kubernetes 火锅店 待定',
    '青州',
  ],
  ['address', '一楼会议室 ××省××市 十字路口 （请填写地址） 厨房东侧 深圳', '住'],
])('the closed lists drop each of these as %s', (type, words) => {
  expect(words.split(' ').filter((word) => keeps(`在${word}处`, type, word, byModel(type, 0.9)))).toEqual([]);
});

test.each([
  ['name_cn', '王建中 李福来 任志强 王建设 额尔德木图 Klaus 兜兜'],
  [
    'org_name',
    '口子窖股份有限公司 青禾公司 老边火锅店 西坪项目部 兆瓦 NordTool 东风配件 青州市公司 新兴酒店',
  ],
  ['address', '云帆大厦会议室 海宁路8号农产品交易平台 青州市××路3号'],
])('no other word is dropped as %s, whatever it looks like', (type, words) => {
  const all = words.split(' ');
  expect(all.filter((word) => keeps(`在${word}处`, type, word, byModel(type, 0.9)))).toEqual(all);
});

test.each<[string, PIIMatchMeta]>([
  ['the text defines', { glossaryEvidence: { definedFullOrg: '青禾有限公司', confirmedByDefinition: true } }],
  ['stands behind the label of a party', { source: 'role_line', ner: { introduced: true } }],
  ['the name model is sure of', byModel('name_cn', 0.98)],
  ['the user wants', { forceDetected: true }],
])('what %s is never dropped, and neither are its other places', (_, meta) => {
  const text = '被告：平台。平台称已付款';
  const other = {
    ...matchIn(text, 'name_cn', '平台', byModel('name_cn', 0.3)),
    position: { start: 6, end: 8 },
  };
  const matches = [matchIn(text, 'name_cn', '平台', meta), other];
  const kept = finalizeDetectedTextMatches(withoutGuesses(matches, text), text, 'other');
  expect(kept).toHaveLength(2);
  expect(finalizeDetectedTextMatches(withoutGuesses([other], text), text, 'other')).toEqual([]);
});

test.each([
  ['org_name', '兰岛', 0.7, false],
  ['org_name', '兰岛', 0.85, true],
  ['org_name', '兰岛鞋厂', 0.7, true],
  ['name_cn', '沈岚', 0.65, true],
  ['name_cn', '首先', 0.85, false],
  ['name_cn', '小郗', 0.45, true],
  ['name_cn', '沈岚', 0.5, false],
  ['address', '云岭村三组', 0.55, true],
])('as %s, %s with a score of %d is believed: %s', (type, original, score, isKept) => {
  const match = matchIn(original, type, original, byModel(type, score));
  expect(withoutGuesses([match], original)).toHaveLength(isKept ? 1 : 0);
});

test.each([
  ['org_name', '青州兰岛水泥有限公司', '兰岛'],
  ['org_name', '青州方正物流有限公司', '方正'],
  ['org_name', '青州Kirmo科技有限公司', 'KIRMO'],
  ['name_cn', '柳依依', '依依'],
  ['name_cn', '粟勇', '老粟'],
  ['name_cn', 'Kumar Sandeep', 'Sandeep'],
])('a guess counts where the text names the same %s in full: %s, %s', (type, whole, short) => {
  const text = `${whole}与${short}`;
  const full = matchIn(text, type, whole, byModel(type, 0.99));
  const guess = matchIn(text, type, short, byModel(type, 0.35));
  expect(withoutGuesses([full, guess], text)).toHaveLength(2);
  expect(withoutGuesses([guess], text)).toEqual([]);
});

test('the national register on every licence stays readable, the pages of a province do not', () => {
  const isMasked = (url: string) => keeps(`网址：${url}`, 'website_url', url);
  expect(['http://www.gsxt.gov.cn', 'http://qz.gsxt.gov.cn'].map(isMasked)).toEqual([false, true]);
});

test.each<[string, string, boolean, PIIMatchMeta?]>([
  ['共计120件', '120', false],
  ['共计120元', '120元', true],
  ['增值税税率6%，价税合计106,000元', '106,000元', true],
  ['违约金120', '120', true],
  ['共计120', '120', true, { source: 'table_financial_amount_docx', amountKind: 'per_share' }],
])('in a contract saying %s, whether %s is a sum: %s', (text, original, isSum, meta) => {
  expect(keeps(text, 'contract_amount', original, meta, 'contract')).toBe(isSum);
});
