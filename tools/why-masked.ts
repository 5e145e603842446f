// The program behind `why.mjs`: detects as the application does and listens to the steps.
import { readFile } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { leastScoreOf } from '#main/engine/names/dropped/guesses.ts';
import { disposeNerService } from '#main/engine/ner/ner-service.ts';
import { listenToStages } from '#main/engine/stages.ts';
import { spansOverlap } from '#main/engine/text/span-index.ts';
import { MarkdownInputAdapter } from '#main/markdown/markdown-input-adapter.ts';
import { extractTextOnly } from '#main/pdf/text/text-layer.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';

const [file, wanted] = process.argv.slice(2);
const AROUND = 12;

interface Step {
  stage: string;
  before: readonly PIIMatch[];
  after: readonly PIIMatch[];
}

/**
 * Filled by the listener while detection runs, in the order the steps report. The listener has to
 * be in place before detect() is called, or earlier steps would be lacking below.
 */
const steps: Step[] = [];
listenToStages((stage, before, after) => steps.push({ stage, before, after }));

/**
 * Returns the matches together with the very string that was searched, since the loop below
 * compares offsets in that text with the positions of the matches.
 */
async function detect(): Promise<{ text: string; matches: PIIMatch[] }> {
  const engine = await new EngineFactory(null).forTask();
  // Of pictures nothing is asked here.
  engine.faceDetectionEnabled = false;
  engine.qrCodeDetectionEnabled = false;
  const bytes = await readFile(file);
  const name = basename(file);
  const kind = extname(file).toLowerCase();
  if (kind === '.docx') {
    const { success, error, originalText = '', matches } = await engine.processDocx(bytes, name);
    // A failed run is reported in the result, so it is thrown here rather than passing for a
    // document without matches.
    if (!success) throw new Error(error);
    return { text: originalText, matches };
  }
  if (kind === '.md' || kind === '.markdown') {
    const { scanText } = new MarkdownInputAdapter().parse(name, bytes);
    const { matches } = await engine.processTextInput(scanText, name, { sourceKind: 'markdown' });
    return { text: scanText, matches };
  }
  const text = kind === '.pdf' ? (await extractTextOnly(bytes)).fullText : bytes.toString('utf8');
  return { text, matches: (await engine.processTextInput(text, name)).matches };
}

const describe = ({ type, original, confidence, meta }: PIIMatch): string => {
  // Compared with undefined, so that a score of 0 is still shown.
  const score = meta.ner?.score === undefined ? '' : `, score of the model ${meta.ner.score.toFixed(2)}`;
  const changed = meta.changedBy ? `, changed last by ${meta.changedBy}` : '';
  const source = meta.source ? ` (${meta.source})` : '';
  return `${type} "${original}", found by ${meta.foundBy ?? 'a step of its own'}${source}${changed}${score}, confidence ${confidence.toFixed(2)}`;
};

/**
 * Matches without a position are left out, as they can't be tied to a place.
 */
const at = (matches: readonly PIIMatch[], span: TextSpan): PIIMatch[] =>
  matches.filter(({ position }) => position && spansOverlap(position, span));

const { text, matches } = await detect();
let places = 0;
// Places don't overlap: "aa" in "aaaa" is found at 0 and 2, not at 1. An empty text would never
// end the loop; `why.mjs` refuses it.
for (let start = text.indexOf(wanted); start >= 0; start = text.indexOf(wanted, start + wanted.length)) {
  places += 1;
  const span = { start, end: start + wanted.length };
  // Without Math.max, a start of 5 would give slice(-7, 5), which counts from the end of the text.
  const around = `${text.slice(Math.max(0, start - AROUND), start)}[${wanted}]${text.slice(span.end, span.end + AROUND)}`;
  console.log(`\n${places}. …${around.replace(/\s+/g, ' ')}…`);
  const found = at(matches, span);
  for (const match of found) console.log(`   masked: ${describe(match)}`);
  if (found.length > 0) continue;
  // A step counts only if it leaves nothing on the place; replacing one match by another there is
  // no drop. Several steps can qualify if the place was found again in between.
  const drops = steps.filter(
    ({ before, after }) => at(before, span).length > 0 && at(after, span).length === 0,
  );
  if (drops.length === 0) console.log('   readable: no step has found anything here');
  for (const { stage, before, after } of drops) {
    for (const match of at(before, span)) {
      // Looks at the whole match, which can reach beyond the wanted text. With the text at 0–4 and
      // a match at 0–10, a remaining match at 5–10 means the place was cut out of it.
      const did = at(after, match.position).length > 0 ? 'took the place out of' : 'dropped';
      const least = stage === 'dropGuesses' ? `, asked for ${leastScoreOf(match, text)}` : '';
      console.log(`   readable: ${stage} ${did} ${describe(match)}${least}`);
    }
  }
}
if (places === 0) console.log(`The text of this document doesn't hold "${wanted}".`);
disposeNerService();
