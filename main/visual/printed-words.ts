// Large or ornate print looks like a bar code, a signature or a small seal to the detectors, and its mask would hide what
// people are meant to read. What was read there tells: a heading, the name of a prize, the label of a form.
import { wordsOf } from '#main/entities/dictionary.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { areaOf, charBoxesBounds, holdsCentre, intersectionArea } from '#shared/geometry/box-math.ts';
import type { Rect, SourceCharBox } from '#shared/geometry/boxes.ts';
import { withoutSpace } from '#shared/without-space.ts';

export interface ReadLine {
  text: string;
  box: Rect;
  /** Where they are known. The box of a line that lies askew also holds what stands above and below it. */
  characters?: readonly Rect[];
}

export const charactersIn = (boxes: readonly SourceCharBox[] = []): Rect[] =>
  boxes.flatMap((box) => charBoxesBounds([box]) ?? []);

/** Recognition makes no such line of bars. */
const HEADING = /[\u4e00-\u9fff]{4}/;
/** 二等奖, 荣誉证书, 聘书: nobody signs so. Any other word may be what recognition makes of a signature. */
const AWARD = /^(?:[\u4e00-\u9fff]{1,5}(?:奖|奖状|证书|聘书)|奖状|证书|聘书)$/;
const LABEL = /^[\u4e00-\u9fff]{2,5}$/;
/** The boxes of detectors are wider than the print. */
const COVERED = 0.35;
/** Seals are round or square, or lie as a flat stamp; a label of a form may stand upright in a narrow cell. */
const NARROW = 2;

function isCoveredBy(lines: readonly ReadLine[], mark: Rect): boolean {
  return lines.some(({ box, characters = [] }) => {
    const parts = characters.length > 0 ? characters : [box];
    return parts.reduce((sum, part) => sum + intersectionArea(part, mark), 0) >= COVERED * areaOf(mark);
  });
}

/** 购买方信息 */
const LABEL_END = /信息$/;

/** 课程, 销售方: a word of the language and at most one character more, and nobody's name. */
function isPlainWord(text: string): boolean {
  if (!LABEL.test(text) || isPlausibleShortName(text)) return false;
  const [first, ...others] = wordsOf(text.replace(LABEL_END, '') || text).map(({ word }) => word);
  return first.length > 1 && others.length <= 1 && !others.some(isPlausibleShortName);
}

/** Whatever could be read stays a code: others can read it too. */
export const isLikelyCode = ({ format, isRead }: { format: string; isRead?: boolean }): boolean =>
  format !== 'Barcode' || isRead === true;

export function withoutHeadings<Code extends Rect & { format: string; isRead?: boolean }>(
  codes: readonly Code[],
  lines: readonly ReadLine[],
): Code[] {
  const headings = lines.filter(({ text }) => HEADING.test(withoutSpace(text)));
  return codes.filter((code) => isLikelyCode(code) || !isCoveredBy(headings, code));
}

export function withoutAwards<Mark extends Rect>(
  signatures: readonly Mark[],
  lines: readonly ReadLine[],
): Mark[] {
  const awards = lines.filter(({ text }) => AWARD.test(withoutSpace(text)));
  return signatures.filter((signature) => !isCoveredBy(awards, signature));
}

export function withoutUprightLabels<Mark extends Rect>(
  seals: readonly Mark[],
  lines: readonly ReadLine[],
): Mark[] {
  // Each of its characters may have been read as a line.
  const textIn = (seal: Rect) =>
    lines
      .filter(({ box }) => holdsCentre(seal, box))
      .sort((a, b) => a.box.y - b.box.y)
      .map(({ text }) => text)
      .join('');
  return seals.filter(
    (seal) => seal.height < NARROW * seal.width || !isPlainWord(withoutSpace(textIn(seal))),
  );
}
