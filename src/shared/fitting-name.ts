/** What a file name may have on every system, with room for the number that a taken one gets: "合同 (12).docx" */
const MOST_BYTES = 255 - 8;
const encoder = new TextEncoder();

/** The title is cut to fit, never its ending: "很长的名…_已脱敏.docx" without the dots. */
export function fittingName(title: string, ending: string): string {
  const characters = [...title];
  while (characters.length > 1 && encoder.encode(characters.join('') + ending).length > MOST_BYTES)
    characters.pop();
  return characters.join('') + ending;
}
