// Reading the rows of a glossary, which define the short name of an organisation: 甲公司 | 指 | 某某科技有限公司

import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { words } from '#main/entities/word-matching.ts';
import { compactCellText } from '../table-grid.ts';

const DEFINITION_MARKERS: ReadonlySet<string> = new Set(words('指 系指 是指 即'));

const GENERIC_REFERENCE_WORDS: ReadonlySet<string> = new Set(
  words(`
    本次 本公司 本集团 本预案 本报告 本协议 本合同 公司 集团 集团公司 持股平台 上市公司 本企业 目标公司 标的公司 标的企业 标的资产
    标的股权 标的股份 交易对方 交易对手 关联方 发行人 认购方 转让方 受让方 出让方 交易标的 业绩承诺 业绩承诺方
  `),
);

const ORG_ENDINGS = [
  ...words('股份有限公司 有限责任公司 集团有限公司 有限合伙企业'),
  '(?:合伙企业|投资中心|中心|基金|企业)[(（]有限合伙[)）]',
  ...words(`
    合伙企业 有限公司 集团公司 公司 集团 证券交易所 交易所 委员会 中心 基金 银行 证券 事务所 研究院 研究所 协会 学校 学院 医院 办公室
    管理局
  `),
  '[业交传利务化境安战护政术村法游源理织络育设输防障]部',
];
const GLOSSARY_ORG_NAME = `[\\u4e00-\\u9fa5A-Za-z0-9()（）·-]{2,64}?(?:${ORG_ENDINGS.join('|')})`;
/** A full name: 深圳市某某投资中心(有限合伙) */
const GLOSSARY_ORG_NAME_PATTERN = new RegExp(GLOSSARY_ORG_NAME);
const EVERY_GLOSSARY_ORG_NAME = new RegExp(GLOSSARY_ORG_NAME, 'g');

const LONGEST_DEFINITION = 90;

/** Takes the compact text of a cell. */
export function isDefinitionMarker(compact: string): boolean {
  return DEFINITION_MARKERS.has(compact);
}

export function splitAliasList(text: string): string[] {
  return normalizeForMatch(text)
    .split(/[、，,/／;；\s]+/)
    .map((piece) => piece.replace(/[：:]+$/, '').trim())
    .filter((piece) => piece !== '');
}

/** Whether a short name says too little to stand for one organisation. */
export function isUnusableAlias(alias: string): boolean {
  const name = compactCellText(alias);
  return (
    name.length < 2 ||
    name.length > 16 ||
    name.startsWith('《') ||
    name.endsWith('》') ||
    GENERIC_REFERENCE_WORDS.has(name) ||
    /^(?:[一二三四五六七八九十]+|\d+)$/.test(name)
  );
}

/** Whether the full name holds the characters of the alias in their order. */
export function aliasFitsFullName(alias: string, fullName: string): boolean {
  const short = compactCellText(alias);
  const full = compactCellText(fullName);
  if (!short || !full) return false;
  let matched = 0;
  for (let index = 0; index < full.length; index++) if (full[index] === short[matched]) matched++;
  return matched === short.length;
}

/** The organisations that a definition names, the longest first. */
export function extractGlossaryOrgNames(text: string): string[] {
  const definition = compactCellText(text);
  if (definition.includes('《') || definition.length > LONGEST_DEFINITION) return [];
  const names = (definition.match(EVERY_GLOSSARY_ORG_NAME) ?? []).filter(
    (name) => name.length >= 4 && name.length <= 70,
  );
  return [...new Set(names)].sort((a, b) => b.length - a.length);
}

export function holdsGlossaryOrgName(text: string): boolean {
  return GLOSSARY_ORG_NAME_PATTERN.test(text);
}
