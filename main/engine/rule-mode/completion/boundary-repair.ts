import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

const LEGAL_COMPANY_ENDING = /(?:有限责任公司|股份有限公司|有限公司|集团有限公司|集团公司)$/;

/** Sentences that a detector took for an organisation because they end like one. */
const SENTENCES_ENDING_LIKE_ORGS = [
  // 判令被告某某公司
  /(?:侵害了|损害了|影响了|削弱|严重削弱|实际控制|可能实际控制|不可能实际控制|属于|承担|支付|转账形式存入|加速|抽逃|认定|确认|判令|驳回).{0,16}公司$/,
  // 应当向人民法院
  /(?:应当|必须|需要|可以|不得).{0,8}人民法院$/,
];

const ORG_FRAGMENTS = [
  /^(?:出资人或依公司|关于人民法院)$/,
  /^责任任公司(?:[（(][^（）()]*[）)])?$/,
  /^(?:关于|依据|根据|依照).{0,8}人民法院$/,
  /(?:出资人|自然人投资|或依).{0,8}公司$/,
];

const ORG_CHARACTER = '[\u4e00-\u9fa5A-Za-z0-9（）()·-]';
const ORG_ENDING =
  '(?:有限责任公司|股份有限公司|有限公司|集团有限公司|集团公司|公司|律师事务所|会计师事务所' +
  '|银行[\u4e00-\u9fa5]{0,18}(?:支行|分行))';

/** The organisation closes the text; the first form that fits gives it. */
const POLLUTED_FORMS = [
  // 以下简称甲乙公司）与北京丙丁科技有限公司
  new RegExp(`(?:以下简称|下称|简称).{1,24}[）)]?[与和及、](${ORG_CHARACTER}{2,48}${ORG_ENDING})$`),
  // 甲乙公司中国工商银行深圳分行
  new RegExp(`${ORG_CHARACTER}{2,24}公司([\u4e00-\u9fa5]{2,20}银行[\u4e00-\u9fa5]{0,20}(?:支行|分行))$`),
  // 本院认为某某科技有限公司
  new RegExp(`^(?:在?本院执行|本院受理|本院审理|本院认为|经本院查明)(${ORG_CHARACTER}{2,60}${ORG_ENDING})$`),
];

/** Drops organisations whose edges swallowed a sentence, or trims them to the organisation inside. */
export function applyFinalOrgBoundaryGate(matches: PIIMatch[]): PIIMatch[] {
  return matches.flatMap((match) => {
    const name = match.original.trim();
    if (match.type !== 'org_name' || !name || isSureFinding(match)) return [match];
    return isSentence(name) || ORG_FRAGMENTS.some((pattern) => pattern.test(name)) ? [] : [trimToOrg(match)];
  });
}

function isSentence(name: string): boolean {
  return !LEGAL_COMPANY_ENDING.test(name) && SENTENCES_ENDING_LIKE_ORGS.some((pattern) => pattern.test(name));
}

function trimToOrg(match: PIIMatch): PIIMatch {
  const name = match.original.trim();
  const form = POLLUTED_FORMS.find((pattern) => pattern.test(name));
  const org = form?.exec(name)?.[1];
  if (!org || org.length < 4) return match;
  const start = match.position.start + match.original.indexOf(org);
  return {
    ...match,
    original: org,
    position: { start, end: start + org.length },
    meta: {
      ...match.meta,
      boundaryNormalizedFrom: name,
      boundaryNormalizedReason: 'final-org-polluted-boundary',
    },
  };
}
