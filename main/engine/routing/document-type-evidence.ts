// What speaks for each kind of document: its file name, weighted phrases of its text, and how it begins.

import type { DocumentType, DocumentTypeScores } from '#shared/document-type.ts';
import { countPhrases } from '../text/phrase-count.ts';

/**
 * What the router's decisions look at, gathered once per document so that they need not search the
 * text again for the common signs. The flags are independent of each other, and several can hold
 * at once.
 */
export interface DocumentEvidence {
  text: string;
  fileName: string;
  /** The kind that the file name speaks for. */
  fileType: DocumentType | undefined;
  /**
   * Plain weighted sums without an upper limit, with the weight of the file name and the bonus for
   * a letter's layout already added.
   */
  scores: DocumentTypeScores;
  hasLetterLayout: boolean;
  isProsecution: boolean;
  hasReasoning: boolean;
  hasJudgmentTitle: boolean;
  isTranscript: boolean;
  isDisclosure: boolean;
}

// ---- file names ----

const RULING_TITLE = /判决书|裁定书|裁判文书/;
/**
 * Wider than the title pattern above by 调解书. A name with that word is not taken for a judgment by
 * its title, but it does keep 笔录 from making the file a complaint.
 */
export const RULING_OR_MEDIATION = /判决书|裁定书|调解书|裁判文书/;

/**
 * A case number in a name marks a judgment even when no title word is there. The last two shapes
 * have underscores where brackets would stand.
 */
const CASE_NUMBER_IN_NAME: readonly RegExp[] = [
  /[（(]20\d{2}[)）].*?[民刑行].*?[终申再初辖抗]/, // （2024）沪01民终12号
  /[（(]20\d{2}[)）].*?(?:民|刑|行|知|商|破).*?号/, // （2024）沪01破12号
  /__20\d{2}_.*?[刑民行].*?[初终申再辖抗]?\d+号/, // __2024_沪01民初12号
  /_(?:刑初|刑终|刑申|刑再|刑抗)\d+号/, // _刑初12号
];

/**
 * The order of the rules matters, because a name may fit several. The type of the rule that fits
 * becomes the file type, and its weight is added to that type's score.
 */
interface FileNameRule {
  type: DocumentType;
  weight: number;
  fits: (name: string) => boolean;
}

/** The first rule that fits counts. */
const FILE_NAME_RULES: readonly FileNameRule[] = [
  { type: 'complaint', weight: 30, fits: (name) => /起诉状|申请书/.test(name) },
  { type: 'complaint', weight: 35, fits: (name) => name.includes('笔录') && !RULING_OR_MEDIATION.test(name) },
  { type: 'reply', weight: 30, fits: (name) => name.includes('答辩状') },
  {
    type: 'complaint',
    weight: 30,
    // Ruling titles are excluded here because this rule stands before the one for judgments:
    // 撤销之诉判决书 must fall through to it.
    fits: (name) =>
      !RULING_TITLE.test(name) &&
      /反诉状|申请执行书|申请财产保全|申请证人出庭|代理词|证据目录|证据清单|人身安全保护令|保护令|撤销之诉/.test(
        name,
      ),
  },
  {
    type: 'judgment',
    weight: 30,
    // Either a title or a case number is enough.
    fits: (name) => RULING_TITLE.test(name) || CASE_NUMBER_IN_NAME.some((shape) => shape.test(name)),
  },
  {
    type: 'contract',
    weight: 30,
    // A contract that is merely the subject of a dispute does not count: 买卖合同纠纷 contains 合同, but
    // 纠纷 rules it out. Agreements with users and licences are kept out in the same way.
    fits: (name) =>
      /合同|协议/.test(name) && !/服务协议|用户协议|许可协议|纠纷|判决|裁定|裁判文书/.test(name),
  },
  {
    type: 'official_letter',
    weight: 30,
    // 清单 is broad, but 证据清单 never gets this far, since a complaint rule above takes it. 发货清单 does,
    // and counts as a letter.
    fits: (name) =>
      /公证书|尽职调查报告/.test(name) ||
      (!name.includes('监理合同') &&
        /所函|律师函|律师事务所函|公函|检察院函|法院函|通知书|决定书|清单|工作证明|任命通知/.test(name)),
  },
  { type: 'contract', weight: 30, fits: (name) => name.includes('法律意见书') },
  { type: 'reply', weight: 30, fits: (name) => name.includes('辩护词') },
  { type: 'complaint', weight: 30, fits: (name) => /刑事起诉书|民事上诉状|刑事上诉状/.test(name) },
];

/**
 * Drops a Word or PDF ending before the rules are tried. Other endings stay, which does no harm
 * because the rules search anywhere in the name. The result is undefined when no rule fits.
 */
function readFileName(fileName: string): FileNameRule | undefined {
  const name = fileName.replace(/\.(?:docx?|pdf)$/i, '');
  return FILE_NAME_RULES.find(({ fits }) => fits(name));
}

// ---- scores ----

interface Clue {
  /**
   * Multiplied by the number of occurrences for phrases, and added a single time for a pattern
   * under "once".
   */
  weight: number;
  /** "原告…诉称": the second part stands behind the first on the same line. */
  phrases?: readonly string[];
  /** Counts once, however often it occurs. */
  once?: RegExp;
}

/**
 * "other" has no clues. It gets a fixed score of 1 when the evidence is gathered.
 */
type ScoredType = Exclude<DocumentType, 'other'>;

/**
 * Goes into a character class, so each character stands for itself. Both round signs for zero are
 * listed because texts use either.
 */
const CHINESE_NUMERALS = '〇○零一二三四五六七八九十百千';

/**
 * The lists overlap on purpose of the comparison: one 公诉机关 adds 8 to the complaint and 6 to the
 * judgment, so a change of one weight shifts the balance between types. The limits in the
 * decisions are measured against these sums and have to be adjusted along with them.
 */
const CLUES: Readonly<Record<ScoredType, readonly Clue[]>> = {
  complaint: [
    { weight: 60, once: /^(?:(?:民事|刑事|行政)?(?:起诉状|申请书)|上诉状|诉讼请求|事实[和与]理由)/m },
    { weight: 5, phrases: ['具状人', '原告…诉称', '诉讼请求如下', '上诉人…上诉称'] },
    { weight: 8, once: /^此致|人民法院$/m },
    { weight: 8, phrases: ['人民检察院…起诉', '公诉机关', '公诉人', '犯罪事实'] },
    { weight: 6, phrases: ['离婚纠纷', '请求判令…离婚', '婚姻…破裂', '感情…破裂'] },
    { weight: 5, phrases: ['上诉人', '上诉请求', '请求…撤销.{0,500}?判决'] },
  ],
  reply: [
    { weight: 20, once: /^(?:(?:民事|刑事|行政)?答辩状|答辩意见)/m },
    { weight: 3, phrases: ['答辩人', '被告…答辩称', '被答辩人', '答辩称…驳回', '驳回…诉讼请求'] },
    { weight: 4, phrases: ['行政复议', '复议机关', '被申请人…答辩', '维持…决定'] },
    { weight: 3, phrases: ['答辩理由', '答辩如下', '答辩称', '特作如下答辩'] },
  ],
  judgment: [
    { weight: 1, phrases: ['原告', '被告', '上诉人', '被上诉人', '申请人', '被申请人'] },
    { weight: 3, phrases: ['审判长', '审判员', '书记员', '法官助理', '人民陪审员'] },
    { weight: 10, phrases: ['本院认为', '经审理查明', '综上所述', '依照…判决如下', '裁定如下'] },
    { weight: 2, phrases: ['一审', '二审', '终审', '再审', '上诉', '裁判文书'] },
    { weight: 4, phrases: ['案件受理费…负担', '驳回…诉讼请求', '撤销…判决'] },
    { weight: 3, phrases: ['[（(]20\\d{2}[)）]…号', '案号…20\\d{2}'] },
    {
      weight: 6,
      phrases: [
        '公诉机关',
        '人民检察院…指控',
        '公诉人',
        '被告人…犯',
        '犯罪事实',
        '经审理查明…事实',
        '上述事实…证据',
        '本院…认定.{0,500}?事实',
      ],
    },
    {
      weight: 4,
      phrases: [
        '判处',
        '并处罚金',
        '有期徒刑',
        '拘役',
        '管制',
        '缓刑',
        '免予刑事处罚',
        '责令退赔',
        '追缴…违法所得',
      ],
    },
    { weight: 3, phrases: ['证人…证言', '鉴定意见', '勘验…笔录', '辨认笔录', '户籍证明', '抓获经过'] },
  ],
  contract: [
    { weight: 2, phrases: ['甲方', '乙方', '丙方', '丁方'] },
    { weight: 3, phrases: ['本合同', '本协议', '双方约定', '协议条款', '合同条款'] },
    { weight: 2, phrases: ['违约责任', '守约方', '违约方', '违约金'] },
    { weight: 1, phrases: ['第[一二三四五六七八九十\\d]+条', '签订日期', '生效日期', '合同编号'] },
    {
      weight: 2,
      phrases: ['出让方|受让方|转让方|承租人|出租人|借款人|出借人|委托人|受托人|买方|卖方'],
    },
    { weight: 5, phrases: ['协议人[：:]'] },
    { weight: 4, phrases: ['(?:分配|股权|租赁|买卖|借款|服务|劳动|保密|竞业|并购|采购)协议'] },
    { weight: 5, once: /^.{0,20}协议书/m },
    { weight: 5, phrases: ['监理合同|工程监理|监理单位|监理工程师|监理人|发包人|承包人'] },
    { weight: 5, phrases: ['离婚协议|财产分配|子女抚养|共同财产|婚前财产'] },
    {
      weight: 5,
      phrases: [
        '证券代码|股票代码|证券简称|股票简称|本公司及董事会全体成员|信息披露义务人|指定信息披露|临时公告|公告编号|巨潮资讯网|' +
          '发行股份购买资产|重大资产重组|独立财务顾问',
      ],
    },
  ],
  official_letter: [
    { weight: 10, phrases: ['律师事务所函|所函|律师函|检察院函|法院函'] },
    { weight: 10, phrases: ['[（(]\\d{4}[)）][^）)]{0,20}[律检]?[函诉刑民行]字第[\\s\\d]*号'] },
    { weight: 5, phrases: ['[^。]{0,30}人民法院[\\s：:]'] },
    { weight: 4, phrases: ['贵院受理|已委托本所|律师为其代理人|特此函告|请予配合|请协助'] },
    { weight: 3, phrases: ['执业证号|律师执业证|授权委托书'] },
    {
      // 二〇二四年三月一日
      weight: 2,
      phrases: [
        `(?<![${CHINESE_NUMERALS}])[${CHINESE_NUMERALS}]+年[${CHINESE_NUMERALS}]+月[${CHINESE_NUMERALS}]+日`,
      ],
    },
    { weight: 8, phrases: ['立案决定书|调取证据通知书|证据移送清单|工作证明|任命通知|通知书|决定书'] },
    { weight: 5, phrases: ['人民检察院'] },
    { weight: 8, phrases: ['检刑诉|检公诉|检民诉|公刑立|公刑侦'] },
    { weight: 5, phrases: ['本院在侦查', '因查证', '根据…刑事诉讼法', '犯罪嫌疑人'] },
  ],
};

/**
 * Sums weight times count over the clues of one type. Each clue must have either phrases or a
 * "once" pattern, which the non-null assertion relies on. The "once" patterns carry no global
 * flag, so a test leaves no position behind for the next document.
 */
function scoreOf(text: string, type: ScoredType): number {
  return CLUES[type].reduce((sum, { weight, phrases, once }) => {
    const count = once ? Number(once.test(text)) : countPhrases(text, phrases!);
    return sum + weight * count;
  }, 0);
}

/** Requests to a court count for a complaint, unless the sentence reports what somebody else requested. */
function scoreCourtRequests(text: string): number {
  // 请求贵院及人民法院支持 is one request and none reported, which gives 5. In 根据当事人的请求，人民法院支持 the same
  // request is also a reported one, so 1 - 1 gives 0. The maximum keeps surplus reports from
  // taking points off the complaint.
  const requests = countPhrases(text, ['请求…人民法院']);
  const reported = countPhrases(text, ['(?:当事人|根据[^。]{0,20})的?请求[^。]{0,50}人民法院']);
  return 5 * Math.max(0, requests - reported);
}

// ---- the beginning of the document ----

const BEGINNING = 1600;

/**
 * Asks for the angular brackets 〔〕, which keeps case numbers in round brackets from passing as
 * numbers of official documents.
 */
const DOCUMENT_NUMBER = /[\u4e00-\u9fa5]{1,12}〔20\d{2}〕\d{1,6}号/; // 某政发〔2024〕12号
/**
 * The dot does not cross a line break, so 关于 and the word for the kind of document must stand on
 * one line.
 */
const SUBJECT_LINE =
  /关于.{1,100}(?:通知|通告|公告|确认函|函|意见|决定)|(?:人事)?任命通知|工作证明|在职证明|情况说明|告知书|通报/;
/**
 * Without the multiline flag the anchor means the start of the document, so a company named
 * further down is not an issuer. Blank lines before it are allowed.
 */
const ISSUER =
  /^\s*[\u4e00-\u9fa5A-Za-z0-9（）()·]{2,60}(?:人民政府|委员会|商务局|教育局|发展和改革委员会|有限责任公司|股份有限公司|有限公司|集团有限公司|集团|银行)/;
/**
 * The colon is required; without it, any mention of a company or department would look like an
 * addressee.
 */
const ADDRESSEE =
  /(?:各[\u4e00-\u9fa5、，,]{1,40}|[\u4e00-\u9fa5A-Za-z0-9（）()·]{2,40}(?:项目部|分行|部门|单位|企业))[：:]/; // 各项目部：
const CERTIFICATE = /^(?:工作证明|在职证明)\s/;

/**
 * The layout lowers the score that a letter needs, while the bonus goes into that score even when
 * the layout does not hold.
 */
interface LetterLayout {
  holds: boolean;
  bonus: number;
}

/**
 * Two of number, subject and issuer make the layout; the addressee adds points but does not count
 * towards the two. With 某政发〔2024〕12号 and a line 关于放假的通知 the layout holds and the bonus is 10 + 8 =
 * 18. The subject line alone gives 8 and no layout. A certificate needs just its title at the very
 * start.
 */
function readLetterLayout(text: string): LetterLayout {
  const beginning = text.slice(0, BEGINNING);
  const hasNumber = DOCUMENT_NUMBER.test(beginning);
  const hasSubject = SUBJECT_LINE.test(beginning);
  const hasIssuer = ISSUER.test(beginning);
  const twoOfThree = Number(hasNumber) + Number(hasSubject) + Number(hasIssuer) >= 2;
  return {
    holds: twoOfThree || CERTIFICATE.test(beginning),
    bonus:
      (hasNumber ? 10 : 0) + (hasSubject ? 8 : 0) + (hasIssuer ? 5 : 0) + (ADDRESSEE.test(beginning) ? 3 : 0),
  };
}

/**
 * The title must open a line and be followed by white space or the end. A judgment that lists 辨认笔录
 * among its evidence in the middle of a sentence therefore does not match.
 */
const TRANSCRIPT_TITLE =
  /^[^\S\n]*(?:第[一二三四五六七八九十\d]{1,5}次)?(?:讯问|询问|辨认|勘验|检查|搜查|庭审|调查|谈话|听证|调解)?笔录(?:\s|$)/m;
/**
 * Each sign counts once, so a hundred questions and answers are still one sign.
 */
const TRANSCRIPT_SIGNS: readonly RegExp[] = [
  /^[问答][：:]/m,
  /(?:讯问|询问|记录)人[：:]/,
  /被讯问人|被询问人|犯罪嫌疑人/,
  /讯问时间|询问时间|开始时间|结束时间|讯问地点|询问地点/,
];

/**
 * Needs the title and two different signs. 讯问笔录 followed by lines with 问： and 犯罪嫌疑人 has both signs
 * and passes; the title with questions alone does not.
 */
function isTranscript(text: string): boolean {
  const beginning = text.slice(0, BEGINNING);
  if (!TRANSCRIPT_TITLE.test(beginning)) return false;
  return TRANSCRIPT_SIGNS.filter((sign) => sign.test(beginning)).length >= 2;
}

/**
 * The title must fill its line, so a sentence that mentions 服务协议 does not count.
 */
const LICENCE_TITLE = /^[^\S\n]*(?:用户许可协议|软件许可协议|服务协议|用户协议|使用协议|授权协议)[^\S\n]*$/m;
const COURT_WORDS = /人民法院|本院认为|判决如下|裁定如下|审判员|书记员/;

/**
 * Six digits have to follow, with nothing but colons and white space between.
 */
const SECURITIES_CODE = /证券代码[：:\s]*\d{6}/;
const DISCLOSURE_WORDS =
  /深圳证券交易所|上海证券交易所|自律监管指引|独立董事|审计委员会|本公司及董事会|信息披露义务人|述职报告|监督职责/;

/**
 * Either a securities code together with a label of such announcements, or a company limited by
 * shares together with typical wording. Neither half is enough alone, since contracts and
 * judgments name such companies too.
 */
function isDisclosure(text: string): boolean {
  const beginning = text.slice(0, BEGINNING);
  return (
    (SECURITIES_CODE.test(beginning) && /公告编号|证券简称|股票简称/.test(beginning)) ||
    (beginning.includes('股份有限公司') && DISCLOSURE_WORDS.test(beginning))
  );
}

// ---- all of it ----

/** Nothing when the document is one of the licence agreements that come with software. */
export function gatherEvidence(text: string, fileName: string): DocumentEvidence | undefined {
  // Without a file name, or when no rule fits, the text has to decide alone.
  const nameRule = fileName ? readFileName(fileName) : undefined;
  const fileType = nameRule?.type;
  const hasLicenceTitle = LICENCE_TITLE.test(text.slice(0, 1000));
  // The title is sought near the beginning but the court words in the whole text, so a judgment
  // that quotes a licence agreement early on is still scored.
  if (hasLicenceTitle && fileType !== 'judgment' && !COURT_WORDS.test(text)) return undefined;
  const layout = readLetterLayout(text);
  const scores: DocumentTypeScores = {
    complaint: scoreOf(text, 'complaint') + scoreCourtRequests(text),
    reply: scoreOf(text, 'reply'),
    judgment: scoreOf(text, 'judgment'),
    contract: scoreOf(text, 'contract'),
    official_letter: scoreOf(text, 'official_letter') + layout.bonus,
    other: 1,
  };
  // Added before the decisions run, so a name also lifts the confidence. An empty text named 民事判决书
  // has 30 for the judgment against 1 for "other".
  if (nameRule) scores[nameRule.type] += nameRule.weight;
  return {
    text,
    fileName,
    fileType,
    scores,
    hasLetterLayout: layout.holds,
    isProsecution: countPhrases(text, ['人民检察院…(?:起\\s*诉\\s*书|公\\s*诉)']) > 0,
    hasReasoning: countPhrases(text, ['本院认为', '判决如下', '裁定如下', '依照…规定', '经审理查明']) >= 2,
    hasJudgmentTitle:
      /判决书|裁定书|调解书/.test(text.slice(0, 600)) &&
      countPhrases(text, ['原告|被告|上诉人|被上诉人|申请人|被申请人']) >= 2,
    isTranscript: (fileType === 'complaint' && fileName.includes('笔录')) || isTranscript(text),
    isDisclosure: isDisclosure(text),
  };
}
