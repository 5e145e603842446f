import { NON_PERSON_NAME_WORDS } from '#main/entities/people/non-person-name-words.ts';
import { withoutPartyRole } from './party-name-cleaning.ts';

/** A stretch of the text with the person names found in it. */
export interface PartyNameBlock {
  /** Offsets into the normalised text, `end` exclusive. */
  start: number;
  end: number;
  text: string;
  names: string[];
}

/** 张明, 欧阳明华, 张某某 */
const PARTY_NAME_SHAPE = /^(?:[一-鿿]{2,4}|[一-鿿]某{1,3})$/;

export function isPartyName(text: string): boolean {
  return PARTY_NAME_SHAPE.test(text) && !NON_PERSON_NAME_WORDS.has(text);
}

/** 。张明、李华在 */
const SENTENCE_LIST = /[。；]\s*([一-龥]{2,4}(?:[。、，]\s*[一-龥]{2,4})+)(?=[。、，于在与和及从向对经])/g;
/** ，与张明、李华， */
const COMPANION_LIST = /[，。；]\s*[与和及同]\s*([一-龥]{2,4}(?:[、，]\s*[一-龥]{2,4})*)(?=[，。、；])/g;
const NOT_A_COMPANION =
  /^(?:法律?|原因?|身份?|人员?|客户?|双方?|损害?|权益?|依据?|证明?|调查?|关系?|事实?|结果?|代表?|理由?|说明?|情况?)$/;

const SENTENCE_TAIL = /[共却带介其请向对为认属]$/;
const ACTION_TAIL = /[共却带介其请向对为认属一]$/;

/** 张明、李华共同: a run of ideographs that begins with a name and goes on with what all of them did. */
const LAST_OF_ACTORS = /^([一-龥]{2,4})(?:共同|等人|一起|均|分别|各自|分头)/;

function namesOf(runs: readonly string[], tail: RegExp): string[] {
  const names = runs
    .filter(isPartyName)
    .map((run) => run.replace(tail, ''))
    .filter((name) => name.length >= 2);
  return [...new Set(names)];
}

interface Run {
  text: string;
  start: number;
}

/** Groups the runs of ideographs that only a comma or an enumeration comma keeps apart. */
function joinedRuns(text: string): Run[][] {
  const groups: Run[][] = [];
  let isJoined = false;
  let previousEnd = -1;
  for (const { 0: token, index } of text.matchAll(/[一-龥]+|[、，]\s*|[^一-龥、，]+/g)) {
    if (!/^[一-龥]/.test(token)) {
      isJoined = /^[、，]/.test(token) && previousEnd === index;
      continue;
    }
    if (isJoined) groups.at(-1)!.push({ text: token, start: index });
    else groups.push([{ text: token, start: index }]);
    isJoined = false;
    previousEnd = index + token.length;
  }
  return groups;
}

/** 张明、李华共同 */
function actorLists(text: string): PartyNameBlock[] {
  const blocks: PartyNameBlock[] = [];
  for (const runs of joinedRuns(text)) {
    let first = 0;
    let last: { index: number; end: number } | undefined;
    const close = () => {
      if (!last) return;
      const opening = runs[first];
      const start = opening.start + Math.max(0, opening.text.length - 4);
      const members = runs.slice(first, last.index + 1).map((run) => run.text);
      members[0] = withoutPartyRole(members[0].slice(-4));
      const names = namesOf(
        members.map((member) => LAST_OF_ACTORS.exec(member)?.[1] ?? member),
        ACTION_TAIL,
      );
      if (names.length >= 2) blocks.push({ start, end: last.end, text: text.slice(start, last.end), names });
      last = undefined;
    };
    runs.forEach((run, index) => {
      const actors = index > first ? LAST_OF_ACTORS.exec(run.text) : null;
      if (actors) last = { index, end: run.start + actors[0].length };
      if (run.text.length >= 2 && run.text.length <= 4) return;
      // No name by its length: the list ends here. The end of a longer run may open the next one.
      close();
      first = run.text.length > 4 ? index : index + 1;
    });
    close();
  }
  return blocks;
}

/** Persons listed in the narrative of a judgment. The text is the normalised one. */
export function findNarrativeNameLists(text: string): PartyNameBlock[] {
  const listed = (pattern: RegExp, isName: (run: string) => boolean, fewest: number): PartyNameBlock[] =>
    [...text.matchAll(pattern)].flatMap((match) => {
      const runs = match[1].match(/[一-龥]{2,4}/g) ?? [];
      const names = namesOf(runs.filter(isName), SENTENCE_TAIL);
      const block = { start: match.index, end: match.index + match[0].length, text: match[0], names };
      return names.length >= fewest ? [block] : [];
    });
  return [
    ...listed(SENTENCE_LIST, () => true, 2),
    ...listed(COMPANION_LIST, (run) => !NOT_A_COMPANION.test(run), 1),
    ...actorLists(text),
  ];
}
