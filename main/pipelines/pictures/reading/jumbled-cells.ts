// A licence has no rules between its fields, and what looks like one cell of a table may hold several of them. A name that
// was put together across them has a box that hides their labels, while the text has found each value by itself.
import type { OcrTextLine } from '#main/canonical/ocr-canonical-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { holdsCentre } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { withoutSpace } from '#shared/without-space.ts';

const NAMES: readonly string[] = ['name_cn', 'org_name'];
/** 经营者名称： */
const LABEL = /^.{0,12}[:：]/;

const boxesOf = ({ meta: { bbox, bboxes } }: PIIMatch): readonly Rect[] => bboxes ?? (bbox ? [bbox] : []);

/** The matches have their boxes. */
export function withoutJumbledCells(matches: readonly PIIMatch[], lines: readonly OcrTextLine[]): PIIMatch[] {
  const isJumbled = (match: PIIMatch) => {
    const [box, ...others] = boxesOf(match);
    if (!match.meta.visualTableBBox || !NAMES.includes(match.type) || !box || others.length > 0) return false;
    const name = withoutSpace(match.original);
    const isForeign = ({ text }: OcrTextLine) => {
      const value = withoutSpace(text).replace(LABEL, '');
      return value !== '' && !name.includes(value) && !value.includes(name);
    };
    const inBox = lines.filter((line) => holdsCentre(box, line.bbox));
    const isInOneLine = inBox.some(({ text }) => withoutSpace(text).includes(name));
    const isFoundAgain = matches.some((other) => other !== match && withoutSpace(other.original) === name);
    // 青禾 above its telephone: only the cell has shown that it is a name.
    if (isInOneLine && !isFoundAgain) return false;
    return (
      inBox.some(isForeign) &&
      matches.some(
        (other) =>
          other !== match &&
          withoutSpace(other.original) !== name &&
          boxesOf(other).some((part) => part.height < box.height / 1.5 && holdsCentre(box, part)),
      )
    );
  };
  return matches.filter((match) => !isJumbled(match));
}
