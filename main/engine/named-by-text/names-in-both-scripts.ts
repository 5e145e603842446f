// 松果巧克力工厂⏎Pinecone Chocolate, 张志明Solstice: what a firm or somebody is called in Latin letters stands below or right
// behind the Chinese name, and gives it away when it stays readable.

import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { placesOf } from '../text/span-index.ts';
import { isProgram } from '../validators/org-noise.ts';
import { orgMatch } from './named-organisations.ts';
import { asIntroduced, nameMatch } from './named-people.ts';

const CONFIDENCE = 0.88;
const HAN = /[\u4e00-\u9fa5]/;
const LINE_BEFORE = /(?:^|\n)[ \t\u3000]*$/;
const WORD = "[A-Z][A-Za-z'&-]{0,20}";
const LATIN_LINE = new RegExp(
  `^([ \\t]*(?:\\r?\\n[ \\t]*){1,2})(${WORD}(?: (?:${WORD}|of|and|the|de)){1,5})[ \\t]*(?:\\r?\\n|$)`,
);
/** 云帆物流-托运单⏎YUNFAN LOGISTICS - WAY BILL: both lines say first who, and then what. */
const TITLED_LINE = new RegExp(
  `^([\\u4e00-\\u9fa5]{0,4}[ \\t]*[-－–—][ \\t]*[\\u4e00-\\u9fa5]{2,8}[ \\t]*(?:\\r?\\n[ \\t]*){1,2})(${WORD}(?: ${WORD}){0,3})(?=[ \\t]+[-－–—][ \\t]+[A-Z])`,
);
/** 松果巧克力 Pinecone Chocolate · 服务清单; in a career the post stands there, such as Vice President. */
const LATIN_BEHIND = new RegExp(
  '^([ \\t])(?![^·•]*(?:Engineer|Manag|Direct|Design|Develop|Intern|Assist|Analyst|Consult|Officer|Lead|Head|Sales|Special|Supervis|Archit|Associate|Edit|Team|Depart|(?:Owner|Scientist|Executive|President|Founder|Researcher|Fellow|Accountant|Programmer|Teacher)[ \\t]*[·•]))' +
    `(${WORD}(?: ${WORD}){1,3})(?=[ \\t]*[·•])`,
);
/** Sales Contract below the name of the seller says what the text is. */
const TITLE =
  /\b(?:Invoice|Contract|Agreement|Order|List|Certificate|Report|Letter|Notice|Note|Receipt|Statement|Quotation|Offer|Resume|Vitae|Form|Minutes|Application|Proof|Address|Date|Number|Page|Name|Signature|Dear|Sir|Re)\b/i;
/** 张志明Solstice, but not 张志明Java */
const GLUED = /^[A-Z][a-z]{2,14}(?![A-Za-z\d@._-]|[ \t]*[:：])/;
const LABEL =
  /^(?:Tel|Phone|Mobile|Fax|Email|Mail|Name|Sex|Male|Female|Age|Date|Address|Title|Position|Manager|Director|Sales|Engineer|Designer|Teacher|Doctor|Lawyer|Signature|Page|Web|Vip)$/;

export function findNamesInBothScripts(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = placesOf(matches);
  return matches.flatMap(({ type, original, position: { start, end } }) => {
    if (!HAN.test(original)) return [];
    if (type === 'org_name' && LINE_BEFORE.test(text.slice(Math.max(0, start - 8), start))) {
      const behind = text.slice(end, end + 100);
      const [, gap, name] =
        LATIN_LINE.exec(behind) ?? TITLED_LINE.exec(behind) ?? LATIN_BEHIND.exec(behind) ?? [];
      if (!name || TITLE.test(name)) return [];
      const span = { start: end + gap!.length, end: end + gap!.length + name.length };
      return taken.overlaps(span) ? [] : orgMatch(text, span, CONFIDENCE, { source: 'org_short_form' });
    }
    const nickname = type === 'name_cn' && GLUED.exec(text.slice(end, end + 20))?.[0];
    const span = { start: end, end: end + (nickname || '').length };
    if (!nickname || LABEL.test(nickname) || isProgram(nickname) || taken.overlaps(span)) return [];
    return asIntroduced(nameMatch(text, span, CONFIDENCE, 'nickname'));
  });
}
