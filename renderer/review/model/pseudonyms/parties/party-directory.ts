// Who the parties of a document are, read from declarations such as 被上诉人（原审被告）：张三.
import { groupBy } from '#shared/group-by.ts';
import {
  normalizePartyName,
  type OrgName,
  orgNatureOf,
  readNameAfterRole,
  readOrgAfterRole,
} from './party-names.ts';
import { mainPartyTerm, nameStartAfterColon, readPartyTerms, skipBlanks } from './role-terms.ts';

interface PartySubject {
  name: string;
  mainTitle: string | null;
}

interface PartyOrg extends OrgName {
  mainTitle: string;
  declarationStart: number;
}

export interface PartyDirectory {
  subjects: ReadonlyMap<string, PartySubject>;
  orgs: ReadonlyMap<string, PartyOrg>;
  of(name: string): PartySubject | null;
  ofOrg(name: string, position: number): PartyOrg | null;
}

interface Declaration {
  sentence: string;
  /** Into the sentence. */
  nameStart: number;
  /** Into the document. */
  start: number;
  title: string | null;
  /** Blanks stand in the place of the colon. */
  isWeak: boolean;
}

const SENTENCE = /[^。\n\r；;！？]+/g;
/** Also behind a case number or a title: …民初123号原告：张三 */
const DECLARATION_START = /^|(?<=[号书决定])(?=\S)/g;
const RUNNING_TEXT = /[与和及或将于在向按就对从由跟同兼]/; // 原告 与被告协商
const LINE_BREAK = /[ \t\u3000]{0,3}\r?\n[ \t\u3000]*/y;

function* declarationsOf(text: string): Generator<Declaration> {
  for (const { 0: sentence, index: sentenceStart } of text.matchAll(SENTENCE)) {
    for (const { index } of sentence.matchAll(DECLARATION_START)) {
      const terms = readPartyTerms(sentence, skipBlanks(sentence, index));
      if (!terms) continue;
      const afterColon = nameStartAfterColon(sentence, terms.end);
      const nameStart = afterColon ?? skipBlanks(sentence, terms.end);
      const isWeak = afterColon === null;
      if (isWeak && (index > 0 || nameStart === terms.end || RUNNING_TEXT.test(sentence.charAt(nameStart))))
        continue;
      yield { sentence, nameStart, start: sentenceStart + index, title: mainPartyTerm(terms), isWeak };
    }
  }
}

function continuesOnNextLine(text: string, head: string, headStart: number, rest: string): boolean {
  if (headStart < 0 || !text.startsWith(head, headStart)) return false;
  LINE_BREAK.lastIndex = headStart + head.length;
  return LINE_BREAK.test(text) && text.startsWith(rest, LINE_BREAK.lastIndex);
}

function orgFinder(text: string, orgs: ReadonlyMap<string, PartyOrg>): PartyDirectory['ofOrg'] {
  const orgsByForm = groupBy(orgs.values(), ({ name }) => normalizePartyName(name));
  const single = (found: PartyOrg[]) => (found.length === 1 ? found[0] : null);

  /** A line break may have cut the mention, or the declaration. */
  function acrossLineBreak(name: string, form: string, position: number): PartyOrg[] {
    const nature = orgNatureOf(form);
    const found: PartyOrg[] = [];
    for (const [declared, sharing] of orgsByForm) {
      for (const org of sharing) {
        if (!declared || (nature && org.nature)) continue;
        if (declared.startsWith(form)) {
          if (continuesOnNextLine(text, name, position, declared.slice(form.length))) found.push(org);
        } else if (form.startsWith(declared)) {
          const start = text.indexOf(org.name, org.declarationStart);
          if (continuesOnNextLine(text, org.name, start, form.slice(declared.length))) {
            found.push({ ...org, nature: org.nature ?? nature });
          }
        }
      }
    }
    return found;
  }

  return (name, position) => {
    const exact = orgs.get(name);
    if (exact) return exact;
    const form = normalizePartyName(name);
    if (form.length < 2) return null;
    return single(orgsByForm.get(form) ?? acrossLineBreak(name, form, position));
  };
}

export function buildPartyDirectory(text: string): PartyDirectory {
  const subjects = new Map<string, PartySubject>();
  const orgs = new Map<string, PartyOrg>();

  function registerOrg({ sentence, nameStart, start, title }: Declaration, strict: boolean): boolean {
    const candidate = title && readOrgAfterRole(sentence, nameStart, strict);
    if (!candidate) return false;
    for (const form of [candidate, candidate.alias, candidate.annotated]) {
      if (!form || orgs.has(form.name)) continue;
      orgs.set(form.name, {
        name: form.name,
        nature: form.nature,
        mainTitle: title,
        declarationStart: start,
      });
    }
    return true;
  }

  for (const declaration of declarationsOf(text)) {
    if (registerOrg(declaration, true)) continue;
    const name = readNameAfterRole(declaration.sentence, declaration.nameStart)?.name;
    if (name) subjects.set(name, { name, mainTitle: subjects.get(name)?.mainTitle ?? declaration.title });
    else if (!declaration.isWeak) registerOrg(declaration, false);
  }
  return { subjects, orgs, of: (name) => subjects.get(name) ?? null, ofOrg: orgFinder(text, orgs) };
}

let latest: { text: string; directory: PartyDirectory } | undefined;

/** For callers that ask once per finding or per change: the text is read again only when it is another. */
export function partyDirectoryOf(text: string): PartyDirectory {
  if (latest?.text !== text) latest = { text, directory: buildPartyDirectory(text) };
  return latest.directory;
}

/** A document's text must not stay in memory after the document has gone. */
export function forgetPartyDirectory(): void {
  latest = undefined;
}
