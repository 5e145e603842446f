// 《灵禾账务》软件产品, 花木问答网设计合同: what a party calls its program or its site leads to it.

import { findPatternMatches } from '#main/entities/literal-finder.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isProperName, orgMatch } from '../named-by-text/named-organisations.ts';
import { shortFormOf } from '../named-by-text/org-short-forms.ts';
import { withWholeFindings } from './whole-findings.ts';

/** Neither 《财务管理》软件, whose characters make words, nor 《微信》软件, which everybody has */
const PROGRAM =
  /《(?<name>(?!微信|抖音|快手|小红书|支付宝|钉钉|飞书|淘宝|微博|知乎|美团|滴滴|高德|国家|全国)[\u4e00-\u9fa5]{3,8})》(?=软件|小程序|APP(?![A-Za-z]))/gi;

const HEAD_LENGTH = 300;
/** The head of a contract on a site; the other nets are no sites. */
const SITE =
  /^[ \t]*(?:关于)?(?<name>(?:(?!政府|政务|智慧)[\u4e00-\u9fa5]){2,8}(?<!互联|物联|校园|门户|信息|局域|[官内外专电管路水热光])网)(?=[^\n，。]{0,16}(?:开发|设计|建设|运营|推广|维护)[^\n，。]{0,10}(?:合同|协议)书?[ \t]*$)/gm;
/** What only a site has: 金属过滤网 has none of it. */
const OF_SITE = /^\s?(?:软件|网站|logo|VI(?![A-Za-z])|APP|小程序)/i;
const CONFIDENCE = 0.88;

export function withProductNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const programs = [...text.matchAll(PROGRAM)].map(({ groups }) => groups!.name!).filter(isProperName);
  const sites = [...text.slice(0, HEAD_LENGTH).matchAll(SITE)].map(({ groups }) => groups!.name!);
  if (programs.length + sites.length === 0) return [...matches];
  const found = findPatternMatches(text, [...new Set([...programs, ...sites])]);
  const places = [...found].flatMap(([name, spans]) => {
    const isKnown =
      programs.includes(name) || spans.some(({ end }) => OF_SITE.test(text.slice(end, end + 6)));
    return isKnown ? spans.map((span) => orgMatch(text, span, CONFIDENCE, shortFormOf(name))) : [];
  });
  return withWholeFindings(matches, places);
}
