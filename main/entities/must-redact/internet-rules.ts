import type { TextSpan } from '#shared/entities/pii-match.ts';
import { findSpacedLabeledEmails, findWebsiteUrls } from '../fields/contact-extractors.ts';
import { PUBLIC_HOST } from '../fields/public-hosts.ts';
import { contains } from '../matches/match-list.ts';
import { debugData } from './debug-data.ts';
import type { MustRedactRule } from './findings.ts';

const EMAIL_LOCAL_CHARACTER = /[a-z0-9._%+-]/i;
/** mail.example.com, and example,com, where a comma was typed for the dot. Recognition reads EXAMPLE.C0M and 163com. */
const EMAIL_DOMAIN =
  /(?:[a-z0-9-]+\.)+c0m(?:\.cn)?(?![\w@-])|(?:qq|163|126|139|189|gmail|foxmail|hotmail|outlook|sina|sohu|aliyun)c[o0]m(?![\w.@-])|[a-z0-9-]+(?:\.[a-z0-9-]+)*[,，。](?:com|cn|net|org|edu)(?:\.cn)?(?![\w.@-])|[a-z0-9.-]+\.[a-z]{2,}/iy;
const UP_TO_NEXT = /[a-z0-9._%+-]+(?=@)/iy;
// example.comwang@example.com: nothing stands between two addresses
const END_BEFORE_NEXT =
  /(?:\.(?:com|net|org|edu|gov)(?:\.(?:cn|hk|tw))?|\.(?:cn|hk|tw)|\.[a-z]{2})(?=[a-z\d._%+-])/i;
/** liming@example.comQQ：12345 */
const LABEL_BEHIND = /(?<=\.(?:com|net|org|cn))[A-Z]/;
const GLUED_MOBILE = /^1[3-9]\d{9}(?=[a-z])/i; // 13800138000zhang
/** The 00 of 2031-05-07T23:15:00@office.example.com: a calendar makes the names of its entries from their time. */
const TIME_BEFORE = /T\d\d:\d\d:$/;
const SECONDS = /^\d\d@/;
const EMAIL_PATTERN = '[a-z0-9._%+-]+@[a-z0-9.-]+\\.[a-z]{2,}';

/** Walks from one at sign to the next, since a search from every letter would read long words over and over. */
function findEmailSpans(text: string): TextSpan[] {
  const spans: TextSpan[] = [];
  let searchedTo = 0;
  for (let at = text.indexOf('@'); at >= 0; at = text.indexOf('@', at + 1)) {
    let start = at;
    while (start > searchedTo && EMAIL_LOCAL_CHARACTER.test(text[start - 1])) start--;
    EMAIL_DOMAIN.lastIndex = at + 1;
    if (start === at || !EMAIL_DOMAIN.test(text)) continue;
    const domain = text.slice(at + 1, EMAIL_DOMAIN.lastIndex);
    searchedTo = at + 1 + (LABEL_BEHIND.exec(domain)?.index ?? domain.length);
    UP_TO_NEXT.lastIndex = at + 1;
    const first = END_BEFORE_NEXT.exec(UP_TO_NEXT.exec(text)?.[0] ?? '');
    if (first) searchedTo = at + 1 + first.index + first[0].length;
    spans.push({ start, end: searchedTo });
  }
  return spans;
}

export const findEmails: MustRedactRule = (text, findings) => {
  for (const span of findEmailSpans(text)) {
    let { start } = span;
    const mobile = GLUED_MOBILE.exec(text.slice(start, start + 12))?.[0];
    if (mobile && findings.hasSpan({ start, end: start + mobile.length }, 'mobile', 'phone')) {
      start += mobile.length;
    }
    const original = text.slice(start, span.end);
    if (SECONDS.test(original) && TIME_BEFORE.test(text.slice(Math.max(0, start - 7), start))) continue;
    const at = original.indexOf('@');
    findings.add({
      rule: 'email',
      ruleId: 'email',
      type: 'email',
      original,
      start,
      confidence: 0.97,
      meta: debugData(EMAIL_PATTERN, () => [
        'Baseline email detection',
        `User: ${at} chars, Domain: ${original.slice(at + 1)}`,
        'Confidence: 0.97',
      ]),
    });
  }
};

export const findSpacedEmails: MustRedactRule = (text, findings) => {
  for (const { start, end, original, compact } of findSpacedLabeledEmails(text)) {
    const earlier = findings.overlapping({ start, end }, 'email');
    const isKnown = earlier.some(
      ({ position }) =>
        original === compact ||
        !contains({ start, end }, position) ||
        position.end - position.start === end - start,
    );
    if (isKnown) continue;
    for (const match of earlier) findings.remove(match);
    findings.add({
      rule: 'email_ocr_spaced',
      ruleId: 'email_ocr_spaced',
      type: 'email',
      original,
      start,
      confidence: 0.9,
    });
  }
};

/** (at), [at], AT and # stand for the sign in an address that robots shall not read. */
const AT_IN_WORDS =
  /\s?[(（[【<{]\s?(?:at|@)\s?[)）\]】>}]\s?|\sat\s|[#＃](?=(?:qq|163|126|139|189|gmail|foxmail|hotmail|outlook|sina|sohu|aliyun|yahoo)\.c)/gi;
const NAME_BEFORE = /(?<![\w.+-])(?:[a-z]|\d(?=\d{4}))[\w.+-]{1,30}$/i;
const DOT = '(?:\\s?[(（[【<{]\\s?(?:dot|点|\\.)\\s?[)）\\]】>}]\\s?|\\sdot\\s|\\.)';
const HOST_BEHIND = new RegExp(
  `^[a-z\\d-]{1,30}(?:${DOT}[a-z\\d-]{1,30}){0,3}${DOT}[a-z]{2,10}(?![a-z\\d])`,
  'i',
);
/** "look at example.com" is a sentence: brackets, a dot in words, a name like song_yu or a label show an address. */
const IS_PLAIN = /^(?:[A-Za-z]+|\d+) at [A-Za-z\d.-]+$/;
const MAIL_LABEL = /(?:mail|邮[箱件址]|信箱)[：:\s]*$/i;

export const findSpelledEmails: MustRedactRule = (text, findings) => {
  for (const { 0: sign, index } of text.matchAll(AT_IN_WORDS)) {
    const [name] = NAME_BEFORE.exec(text.slice(Math.max(0, index - 32), index)) ?? [];
    const end = index + sign.length;
    const [host] = HOST_BEHIND.exec(text.slice(end, end + 100)) ?? [];
    if (!name || !host) continue;
    const original = name + sign + host;
    const start = index - name.length;
    // https://example.com/page#qq.com
    if (/[#＃]/.test(sign) && text[start - 1] === '/') continue;
    if (IS_PLAIN.test(original) && !MAIL_LABEL.test(text.slice(Math.max(0, start - 8), start))) continue;
    findings.add({
      rule: 'email_in_words',
      ruleId: 'email',
      type: 'email',
      original,
      start,
      confidence: 0.9,
    });
  }
};

/** *****@example.com, 姓名全拼@example.com: whom the address of a form belongs to shows its host. */
const HOST_WITHOUT_USER =
  /(?<=(?:^|[^\w.%+-])[@＠])(?:[a-z\d][a-z\d-]{0,62}\.){1,4}(?:com|cn|net|org|edu)(?![\w@-]|\.[a-z\d])/gim;

export const findHostsWithoutUsers: MustRedactRule = (text, findings) => {
  for (const { 0: original, index: start } of text.matchAll(HOST_WITHOUT_USER)) {
    const isKnown = findings.overlapping({ start, end: start + original.length }).length > 0;
    if (isKnown || PUBLIC_HOST.test(original)) continue;
    const finding = { rule: 'website_url:mail-host', ruleId: 'website_url', type: 'website_url' };
    findings.add({ ...finding, original, start, confidence: 0.9 });
  }
};

export const findWebAddresses: MustRedactRule = (text, findings) => {
  for (const { value, start, source, confidence } of findWebsiteUrls(text)) {
    // 邮箱：zhangsan#example.com
    const span = { start, end: start + value.length };
    if (findings.overlapping(span, 'email').some(({ position }) => contains(position, span))) continue;
    findings.add({
      rule: `website_url:${source}`,
      ruleId: 'website_url',
      type: 'website_url',
      original: value,
      start,
      confidence,
    });
  }
};

const PROFILE = '(?:github|gitee|gitlab|gitcode|codeberg|bitbucket)\\.(?:com|org|net)\\/';
const HAS_PROFILE = new RegExp(PROFILE, 'i');
/** sunny626 https://github.com/sunny626: a log-in beside the page that it opens */
const BESIDE_PROFILE = new RegExp(
  `(?<![\\w@./=-])(?<name>[A-Za-z][\\w-]{2,38})[\\s|：:（(<[\\]]{1,8}(?:https?:\\/\\/)?(?:www\\.)?${PROFILE}(?<profile>[\\w-]{3,39})\\/?(?![\\w./-]*\\w)`,
  'gi',
);
/** So many of them make a column, in which somebody may be called otherwise than his page. */
const FEWEST_IN_COLUMN = 3;
/** What else a link is called */
const NO_LOG_IN =
  /^(?:licen[cs]e|download|website|homepage|home|page|source|code|docs?|documentation|github|gitee|gitlab|repo|repository|profile|blog|link|url|author|contributors?|team|organi[sz]ation|wiki|demo|releases?|follow|contact|visit|see|at|on)$/i;

export const findProfileNames: MustRedactRule = (text, findings) => {
  if (!HAS_PROFILE.test(text)) return;
  const found = [...text.matchAll(BESIDE_PROFILE)];
  const isSame = ({ groups }: RegExpMatchArray) =>
    groups!.name!.toLowerCase() === groups!.profile!.toLowerCase();
  const isColumn = found.filter(isSame).length >= FEWEST_IN_COLUMN;
  for (const match of found) {
    const original = match.groups!.name!;
    if (!isSame(match) && (!isColumn || NO_LOG_IN.test(original))) continue;
    // A word is looked for nowhere else.
    const confidence = /[\d_-]/.test(original) ? 0.88 : 0.78;
    const finding = { rule: 'profile_name', ruleId: 'wechat_id', type: 'wechat_id', confidence };
    findings.add({ ...finding, original, start: match.index });
  }
};
