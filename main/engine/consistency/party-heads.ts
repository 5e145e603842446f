// 甲方：云帆-2队, and a form with 甲方 in one cell and K7+3 in the next: whatever stands there is the party's name, though nothing in it
// looks like one. 承租单位为砺岚健身 tells it in a sentence, and 果岭（下称“贵方”） above a letter.

import { isNoValue, typeInField } from '#main/entities/fields/field-values.ts';
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isProperName } from '../named-by-text/named-organisations.ts';
import { SpanIndex } from '../text/span-index.ts';
import { textAround } from '../text/text-windows.ts';
import { NEVER_SHORT_FORMS } from './org-abbreviations.ts';
import { withWholeFindings } from './whole-findings.ts';

const NAME = '(?<name>[^\\s：:，。；！？_（）()“”《》][^\\s：:，。；！？（）()“”《》]{1,19})';
/** 甲方（出租方）：…, or a line of its own with the next one */
const HEAD = new RegExp(
  `^[ \\t\\u3000]*(?<party>[甲乙])[ \\t\\u3000]?方(?:[（(][^（）()\\n]{1,10}[）)])?[ \\t\\u3000]*(?:[：:]|\\n\\s{0,4})[ \\t\\u3000]*${NAME}[ \\t\\u3000]*$`,
  'dgm',
);
const IN_SENTENCE = /(?:承租|中标)(?:单位|方|商户)[为是](?<name>[\u4e00-\u9fa5]{3,12})(?=[，。；\n])/dg;
/** norvatech（下称“贵司”）： above a letter */
const ADDRESSEE =
  /^[ \t\u3000]*(?:致[：:]?[ \t]*)?(?<name>[^\s：:，。；、（）()“”《》]{2,20})(?<!先生|女士|小姐|同志|老师)(?=[（(](?:以下|下)[简统]?称(?:为)?[：:]?[“"「]?[贵你][司方公单店位])/dgm;
/** 甲方：同意, 乙方：签章, 甲方 over 乙方, 收款后三日内, XXX */
const NO_NAME =
  /^(?:[甲乙丙丁双各买卖供需][方、]|Party|Yes|No|[xX×]{2}|续租|同意|负责|提供|支付|有权|[应须需可不在为是将按由请向本我])|[方者后内前]$|签[字名章]|盖章|代表|__|[的了吗呢吧已]/;
/** What else was found there is then no more than a piece of the name. */
const LONGEST_REST = 2;
const CONFIDENCE = 0.9;

const mayBeParty = (name: string): boolean =>
  !NO_NAME.test(name) &&
  !NEVER_SHORT_FORMS.has(name) &&
  !isNoValue(name) &&
  !isListedLabel(name) &&
  // 权利义务 over a column
  (/[A-Za-z]/.test(name) || isProperName(name));

function* partiesIn(text: string): Generator<TextSpan> {
  const heads = [...text.matchAll(HEAD)];
  // Later lines of these parties may hold what they say.
  const first = ['甲', '乙'].map((party) => heads.find(({ groups }) => groups!.party === party));
  const names = first.map((head) => head?.groups?.name ?? '');
  if (names[0] !== names[1] && names.every(mayBeParty))
    for (const head of first) yield toSpan(head!.indices!.groups!.name);
  for (const { groups, indices } of [IN_SENTENCE, ADDRESSEE].flatMap((place) => [...text.matchAll(place)]))
    if (mayBeParty(groups!.name!)) yield toSpan(indices!.groups!.name);
}

const toSpan = ([start, end]: [number, number]): TextSpan => ({ start, end });

export function withParties(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const spans = [...partiesIn(text)];
  if (spans.length === 0) return [...matches];
  const taken = new SpanIndex<PIIMatch>();
  for (const match of matches) taken.add(match.position, match);
  const parties = spans.flatMap((position): PIIMatch[] => {
    const { start, end } = position;
    const original = text.slice(start, end);
    if (taken.firstOverlapping(position, (match) => match.original.length < original.length - LONGEST_REST))
      return [];
    const type = typeInField('当事人', original) ?? 'org_name';
    const masked = generateMaskedText(type, original);
    const meta: PIIMatch['meta'] = {
      source: 'form_pattern',
      ner: { supported: true, type, introduced: true },
    };
    const context = textAround(text, start, end, 20);
    return [{ type, original, masked, position, confidence: CONFIDENCE, context, meta }];
  });
  return withWholeFindings(matches, parties);
}
