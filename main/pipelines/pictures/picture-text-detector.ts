// The findings of the text that was read in a picture.
import { doInTurns } from '#main/base/long-work.ts';
import {
  anchorAddresses,
  inOrder,
  type StagesOfModes,
  spreadOrganisations,
} from '#main/engine/detection-order.ts';
import type { TextRecognitionCore } from '#main/engine/recognition-core.ts';
import type { DocumentTypeDetection } from '#main/engine/routing/document-type-router.ts';
import { searchAgain } from '#main/engine/rule-mode/rule-mode.ts';
import { runStages, type Stage, type StageEngine, type StageRun } from '#main/engine/stages.ts';
import { behindLabel, withPrintedFields } from '#main/entities/fields/printed-fields.ts';
import { addScreenshotFields } from '#main/entities/fields/screenshot-fields.ts';
import { withWholeSum } from '#main/entities/fields/whole-sums.ts';
import { applyLawyerLetterPatterns } from '#main/entities/lawyer-letter/lawyer-letter-patterns.ts';
import { TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type { DocumentOptions } from '../document-options.ts';
import { applyEvidenceScreenshotPatterns } from '../pdf/text/detection/evidence-patterns.ts';
import { withMisreadNames } from './misread-names.ts';
import { withSignedNames } from './signed-names.ts';

export interface PictureTextEngine extends StageEngine {
  readonly textRecognitionCore: TextRecognitionCore;
}

/**
 * `detection` and `isScreenshot` travel with the matches because the route of the picture is built
 * from them later.
 */
export interface PictureTextFindings {
  matches: PIIMatch[];
  detection: DocumentTypeDetection;
  isScreenshot: boolean;
}

/**
 * Misread names are added first, so that the search for signed names already has them among its
 * matches.
 */
const completeNames: Stage = (matches, { text }) => withSignedNames(text, withMisreadNames(matches, text));

/**
 * The model's mode gets just the spreading of organisations and the completing of names. The rules
 * also try the letter patterns and search again. In both, names are completed after the
 * organisations have been spread.
 */
const STAGES: StagesOfModes = {
  model: inOrder({ agreement: [spreadOrganisations, completeNames] }),
  rules: inOrder({
    sources: [readAnyOfficialLetter],
    agreement: [searchAgain, anchorAddresses, spreadOrganisations, completeNames],
  }),
};

/** Goes by the type alone, where `readOfficialLetter` also looks at the text and the file's name. */
function readAnyOfficialLetter(matches: PIIMatch[], { text, documentType }: StageRun): PIIMatch[] {
  return documentType === 'official_letter' ? applyLawyerLetterPatterns(text, matches) : matches;
}

/** 岗位证 below 编号：, where the line for the number was left empty */
const isWordForNumber = ({ type, original }: PIIMatch): boolean =>
  type === 'cert_no' && /^\p{Script=Han}+$/u.test(original);

/**
 * Recognition comes first, since its document type steers the later steps. Fields and screenshot
 * patterns then add to the matches, the stages of the engine's mode work on them, and the last two
 * lines correct and sift single matches.
 */
export async function detectPictureText(
  engine: PictureTextEngine,
  text: string,
  fileName: string,
  { overrideDocType, hint, cancelSignal }: DocumentOptions,
  senders: readonly TextSpan[] = [],
): Promise<PictureTextFindings> {
  const request = { text, fileName, overrideDocType, cancelSignal };
  const { detection, matches: recognized } = await engine.textRecognitionCore.recognize(request);
  // The inner call goes first: printed fields are sought with the screenshot's fields, and the
  // senders' places, already taken into account.
  const fields = withPrintedFields(text, addScreenshotFields(text, recognized, senders));
  const { matches, hinted } = applyEvidenceScreenshotPatterns(text, fields, detection, { hint });
  const run = { engine, text, fileName, documentType: detection.type };
  const work = runStages(STAGES[engine.detectionMode], matches, run);
  // The callback throws once the signal is aborted, which ends the stages with an error and not
  // with half a list.
  const found = await doInTurns(work, () => throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT));
  // The label is dealt with before the sum, so `withWholeSum` gets the match as `behindLabel` left
  // it.
  const whole = found.map((match) => withWholeSum(text, behindLabel(text, match)));
  // Sifted last, because the steps before may change what a match holds. A `cert_no` of 岗位证 goes,
  // while one with a digit in it stays.
  return { matches: whole.filter((match) => !isWordForNumber(match)), detection, isScreenshot: hinted };
}
