// Letters, notices and decisions of authorities and companies. Their people and organisations stand in fixed places,
// which these rules know.

import { isPlausibleNameToken } from '#main/engine/validators/person-name.ts';
import { words } from '#main/entities/word-matching.ts';
import type { FindingSource } from '#shared/entities/finding-source.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { findLabeledNames, isNearStart, type LabeledNameOptions } from './labeled-names.ts';
import { RuleStrategy } from './rule-strategy.ts';

const OFFICIAL_ORG_SUFFIXES: readonly string[] = words(`
  有限责任公司 股份有限公司 有限公司 集团有限公司 集团 银行 人民政府 发展和改革委员会 委员会 商务局 教育局 人民检察院 检察院
  公安局分局 公安局 法院 办公室
`);

const LABELED_NAMES: readonly (Omit<LabeledNameOptions, 'type'> & { labels: string[] })[] = [
  { labels: words('签发人 审批人 批准人 负责人 经办人'), confidence: 0.9, source: 'official-signer' },
  { labels: words('抄送 主送 报送'), confidence: 0.85, source: 'official-recipient' },
  {
    labels: words('签字 被通知人 当事人 经办人签字 制表人'),
    confidence: 0.88,
    source: 'official-signatory',
  },
];

const ORG_CHARACTERS = '[\\u4e00-\\u9fa5A-Za-z0-9（）()·]';
const ORG_NAME = `(${ORG_CHARACTERS}{2,60}?(?:${OFFICIAL_ORG_SUFFIXES.join('|')}))`;
const NAME_OR_PLACEHOLDER = '(?:姓名\\d{1,9}|[\\u4e00-\\u9fa5]{2,4}?)';

interface PlaceRule {
  type: 'name_cn' | 'org_name';
  confidence: number;
  source: FindingSource;
  pattern: RegExp;
  /** Only this many characters before each of these places are looked at. */
  before?: { place: RegExp; reach: number };
}

const SUBJECT_OF_CERTIFICATE =
  /兹(?:证明|介绍)([\u4e00-\u9fa5]{2,4}?)(?=先生|女士|同志|同学|，|,|身份证|现任|系)/g;

const PLACE_RULES: readonly PlaceRule[] = [
  {
    // 某某市人民政府办公室文件某政发〔2024〕12号
    type: 'org_name',
    confidence: 0.98,
    source: 'official-header-org',
    pattern: new RegExp(
      `^${ORG_NAME}(?=(?:办公室)?(?:文件)?[\\u4e00-\\u9fa5]{1,12}〔20\\d{2}〕\\d{1,6}号|关于|人事任命通知)`,
      'g',
    ),
  },
  {
    // 某某有限公司行政人事部2024年03月01日
    type: 'org_name',
    confidence: 0.97,
    source: 'official-footer-org',
    pattern: new RegExp(`${ORG_NAME}(?:工程管理部|行政人事部|办公室)?$`, 'g'),
    before: { place: /20\d{2}年\d{2}月\d{2}日/g, reach: 80 },
  },
  {
    // 调取证据通知书某某银行某某支行：
    type: 'org_name',
    confidence: 0.96,
    source: 'official-recipient-org',
    pattern: new RegExp(
      `(${ORG_CHARACTERS}{3,60}?(?:人民检察院|检察院|公安局分局|公安局|人民法院|法院|` +
        '银行(?:[\\u4e00-\\u9fa5]{0,12}(?:分行|支行))?))$',
      'g',
    ),
    before: { place: /：/g, reach: 80 },
  },
  {
    // 制表人：李明审核
    type: 'name_cn',
    confidence: 0.95,
    source: 'official-staff-name',
    pattern: new RegExp(
      `(?:行政人事部|制表人|复核人|审核)[：:](${NAME_OR_PLACEHOLDER})(?=审核|复核|20\\d{2}年|印发|$)`,
      'g',
    ),
  },
  {
    // 本院在侦查李明涉嫌
    type: 'name_cn',
    confidence: 0.96,
    source: 'official-case-person',
    pattern: new RegExp(
      `(?:收到${NAME_OR_PLACEHOLDER}报案\\)|本院在侦查|你院交办/我局办理的|我局办理的)(${NAME_OR_PLACEHOLDER})(?=涉嫌)`,
      'g',
    ),
  },
  {
    // 犯罪嫌疑人李明（
    type: 'name_cn',
    confidence: 0.96,
    source: 'official-case-person',
    pattern: new RegExp(`犯罪嫌疑人(${NAME_OR_PLACEHOLDER})(?=[（(，,]|身份证|自20)`, 'g'),
  },
  {
    // 机构12024年
    type: 'org_name',
    confidence: 0.95,
    source: 'official-placeholder-org',
    pattern: /(机构\d{1,9}?)(?=20\d{2}年|日期\d)/g,
  },
];

const TITLE_INSIDE = /^.*?(?:证据移送清单|调取证据通知书|立案决定书|通知书|决定书)/;

export class OfficialLetterRules extends RuleStrategy {
  override readonly name = 'OfficialLetterRules';

  override applyTypeSpecificRules(text: string): PIIMatch[] {
    const found = LABELED_NAMES.flatMap(({ labels, confidence, source }) =>
      findLabeledNames(text, labels, { type: 'name_cn', confidence, source }),
    );
    const keyOf = ({ type, position }: PIIMatch) => `${type}:${position.start}:${position.end}`;
    const known = new Set(found.map(keyOf));
    const starts = new Set(found.map(({ position }) => position.start));
    const add = (match: PIIMatch) => {
      if (known.has(keyOf(match))) return;
      known.add(keyOf(match));
      found.push(match);
    };
    for (const match of findCertificateSubjects(text)) {
      if (isNearStart(starts, match.position.start)) continue;
      starts.add(match.position.start);
      add(match);
    }
    for (const rule of PLACE_RULES) for (const match of findPlaces(text, rule)) add(match);
    return found;
  }
}

function findCertificateSubjects(text: string): PIIMatch[] {
  return [...text.matchAll(SUBJECT_OF_CERTIFICATE)]
    .filter((match) => isPlausibleNameToken(match[1]))
    .map((match) => {
      const start = match.index + match[0].length - match[1].length;
      return toMatch(match[1], start, {
        type: 'name_cn',
        confidence: 0.96,
        source: 'official-cert-subject',
      });
    });
}

function* findPlaces(text: string, rule: PlaceRule): Iterable<PIIMatch> {
  for (const { part, shift } of partsToRead(text, rule)) {
    for (const match of part.matchAll(rule.pattern)) {
      const value = match[1];
      const title = rule.source === 'official-recipient-org' ? TITLE_INSIDE.exec(value)?.[0].length : 0;
      const name = value.slice(title ?? 0);
      if (name === '' || (rule.type === 'name_cn' && !isNameOrPlaceholder(name))) continue;
      const inMatch = match[0].lastIndexOf(value) + (title ?? 0);
      yield toMatch(name, shift + match.index + inMatch, rule);
    }
  }
}

/** A name is long and may begin anywhere; what follows it is rare. So the rare thing is looked for first. */
function* partsToRead(text: string, { before }: PlaceRule): Iterable<{ part: string; shift: number }> {
  if (!before) {
    yield { part: text, shift: 0 };
    return;
  }
  for (const { index } of text.matchAll(before.place)) {
    const shift = Math.max(0, index - before.reach);
    yield { part: text.slice(shift, index), shift };
  }
}

function isNameOrPlaceholder(text: string): boolean {
  return /^姓名\d/.test(text) || isPlausibleNameToken(text);
}

function toMatch(
  original: string,
  start: number,
  { type, confidence, source }: Pick<PlaceRule, 'type' | 'confidence' | 'source'>,
): PIIMatch {
  return {
    type,
    original,
    position: { start, end: start + original.length },
    confidence,
    meta: { source },
  };
}
