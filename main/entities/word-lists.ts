import { existsSync, readFileSync } from 'node:fs';
import { getConfigPath } from '#main/base/paths.ts';
import { toSimplified } from '#shared/entities/traditional-script.ts';
import { isObject } from '#shared/unknown-values.ts';
import { parseWordFile } from './word-file.ts';

const NAME_FILE = 'name_blacklist.yaml';
const NER_FILE = 'ner_fp_blacklist.yaml';
const ORG_FILE = 'org_name_blacklist.yaml';

const PARTY_LIST_CATEGORY = 'partylist_blacklist';

/** Institutions named in general by announcements and charters; in a litigation they may well name a party. */
const NON_LITIGATION_CATEGORIES = [
  'announcement_generic_orgs_round3',
  'disclosure_legal_opinion_and_charter_generic_orgs',
];

const SEMANTIC_NOISE_TEXT_PATTERN =
  /交付房屋|单方委托|多处出现|全部诉讼|交付手续|交付违约|应当携带|继续履行|保修范围|保修期限|房屋贬值|房屋阳台|综合认定|任用前|任用中|任用终|安全要求|解其职责|高级职员|全体董事|会议以上|前述人士|公司改制|保密资料|构成相|开放相|不排除其|创始人有|材料|记录|诉讼|证明|提交/;

const ROLE_WORD_SUBSTRING_PATTERN =
  /投资人|创始人|受益人|发起人|出资人|控制人|高级职员|全体董事|前述人士|会员/;

const SEMANTIC_NOISE_PATTERN =
  /材料|出现|记录|提交|证明|诉讼|单方|问题|情况|安排|处置|综合认定|请求|主张|判决|裁定/;

type WordFile = ReadonlyMap<string, readonly string[]>;

/** A damaged or missing list leaves detection without this filter, which costs clicks but discloses nothing. */
function readWordFile(fileName: string): WordFile {
  const categories = new Map<string, string[]>();
  try {
    const file = getConfigPath(fileName);
    if (!existsSync(file)) return categories;
    const content = parseWordFile(readFileSync(file, 'utf8'));
    if (!isObject(content)) return categories;
    for (const [category, items] of Object.entries(content)) {
      if (!Array.isArray(items)) continue;
      const texts = items.filter((item): item is string => typeof item === 'string');
      categories.set(
        category,
        texts.map((text) => text.trim()).filter((text) => text !== ''),
      );
    }
  } catch {
    categories.clear();
  }
  return categories;
}

function wordsOf(file: WordFile, accepts: (category: string) => boolean = () => true): Set<string> {
  return new Set([...file].filter(([category]) => accepts(category)).flatMap(([, texts]) => texts));
}

let instance: BlacklistManager | undefined;

/** The packaged lists of words that detectors take for names and organisations and that are none, in either script. */
export class BlacklistManager {
  readonly nameBlacklist: ReadonlySet<string>;
  readonly nerFpBlacklist: ReadonlySet<string>;
  readonly orgNameBlacklist: ReadonlySet<string>;
  readonly orgNameNonLitigationBlacklist: ReadonlySet<string>;
  readonly partyListBlacklist: ReadonlySet<string>;
  readonly combinedNameBlacklist: ReadonlySet<string>;
  /** List words that spoil every text in which they occur. */
  private readonly noiseWords: readonly string[];

  private constructor() {
    const names = readWordFile(NAME_FILE);
    const organisations = readWordFile(ORG_FILE);
    const isNonLitigation = (category: string) => NON_LITIGATION_CATEGORIES.includes(category);

    this.nameBlacklist = wordsOf(names);
    this.nerFpBlacklist = wordsOf(readWordFile(NER_FILE));
    this.orgNameBlacklist = wordsOf(organisations, (category) => !isNonLitigation(category));
    this.orgNameNonLitigationBlacklist = wordsOf(organisations, isNonLitigation);
    this.partyListBlacklist = wordsOf(names, (category) => category === PARTY_LIST_CATEGORY);
    this.combinedNameBlacklist = new Set([...this.nameBlacklist, ...this.nerFpBlacklist]);
    this.noiseWords = [...this.nameBlacklist].filter(
      (word) => word.length >= 2 && SEMANTIC_NOISE_PATTERN.test(word),
    );
  }

  static getInstance(): BlacklistManager {
    instance ??= new BlacklistManager();
    return instance;
  }

  /** Reads the lists again. Whoever holds the earlier instance keeps the earlier lists. */
  static reload(): BlacklistManager {
    instance = new BlacklistManager();
    return instance;
  }

  isNameBlacklisted(text: string): boolean {
    return this.combinedNameBlacklist.has(toSimplified(text));
  }

  /** For short texts such as table cells: also refuses a text that only contains a telling word. */
  isNameBlacklistedStrict(original: string): boolean {
    const text = toSimplified(original);
    return (
      this.nameBlacklist.has(text) ||
      SEMANTIC_NOISE_TEXT_PATTERN.test(text) ||
      ROLE_WORD_SUBSTRING_PATTERN.test(text) ||
      this.noiseWords.some((word) => text.includes(word))
    );
  }

  isOrgBlacklisted(text: string): boolean {
    return this.orgNameBlacklist.has(toSimplified(text));
  }

  isOrgBlacklistedNonLitigationOnly(text: string): boolean {
    return this.orgNameNonLitigationBlacklist.has(toSimplified(text));
  }

  /** For callers outside the application. */
  isPartyListBlacklisted(text: string): boolean {
    return this.partyListBlacklist.has(toSimplified(text));
  }

  isBlacklisted(text: string): boolean {
    return this.nameBlacklist.has(toSimplified(text)) || this.isOrgBlacklisted(text);
  }
}
