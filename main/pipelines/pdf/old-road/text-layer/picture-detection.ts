// Searches the text that was recognised in the pictures of a document's pages.
import { doInTurns } from '#main/base/long-work.ts';
import { detectRelationDiagramEntities } from '#main/canonical/document-tables/diagrams/equity-diagrams.ts';
import { mergeVisualTableMatches } from '#main/canonical/document-tables/visual/visual-merge.ts';
import { detectVisualTableEntities } from '#main/canonical/document-tables/visual/visual-table-entities.ts';
import {
  addLearned,
  anchorAddresses,
  cleanUp,
  dropSkipped,
  readOfficialLetter,
  type StagesOfModes,
} from '#main/engine/detection-order.ts';
import type { StrategySelection } from '#main/engine/routing/document-type-router.ts';
import { searchAgain } from '#main/engine/rule-mode/rule-mode.ts';
import { runStages, type StageRun } from '#main/engine/stages.ts';
import {
  addedDocumentEntityOccurrences,
  completeDocumentEntityOccurrences,
  type DocumentEntityRegistry,
  registerDocumentEntitySeeds,
} from '#main/entities/document-occurrences.ts';
import { ocrLinesToLayoutTokens } from '#main/ocr/pages/layout-tokens.ts';
import { runStrategy } from '#main/pipelines/pdf/text/detection/run-strategy.ts';
import { type TextPdfRun, throwIfCancelled } from '#main/pipelines/pdf/text/text-pdf-run.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { mapMatchToPagePicture, type RecognizedPage } from './picture-boxes.ts';

const STAGES: StagesOfModes = {
  model: [addLearned, dropSkipped],
  rules: [addLearned, readOfficialLetter, dropSkipped, searchAgain, anchorAddresses],
};

export class PictureDetection {
  readonly #run: TextPdfRun;
  readonly #selection: StrategySelection;
  readonly #registry: DocumentEntityRegistry = new Map();
  /** By page text: a letterhead says the same on every page. */
  readonly #memo = new Map<string, PIIMatch[]>();
  readonly #pages: { page: RecognizedPage; matches: PIIMatch[] }[] = [];

  /** `seeds`: what the text layer names is looked for in the pictures too. */
  constructor(run: TextPdfRun, selection: StrategySelection, seeds: readonly PIIMatch[]) {
    this.#run = run;
    this.#selection = selection;
    registerDocumentEntitySeeds(seeds, this.#registry);
  }

  /** Answers the findings of the page as far as they are known by now. */
  async add(page: RecognizedPage): Promise<PIIMatch[]> {
    const { text, lines, ranges, frame } = page;
    if (text.trim() === '') return [];
    const tokens = ocrLinesToLayoutTokens(lines, frame.pageNumber, 'pdf-ocr', ranges);
    const inText = await this.#searchText(page);
    let { matches } = mergeVisualTableMatches(
      inText,
      await detectVisualTableEntities(tokens, text, 'pdf_ocr', this.#run.engine.nameSearch),
    );
    const ofDiagrams = detectRelationDiagramEntities(tokens, text, 'pdf_ocr');
    if (ofDiagrams.length > 0) {
      matches = mergeVisualTableMatches(matches, { matches: ofDiagrams, amountExclusions: [] }).matches;
    }
    matches = this.#complete(page, cleanUp(matches, this.#stageRun(text)));
    this.#pages.push({ page, matches });
    return matches.map((match) => mapMatchToPagePicture(match, page));
  }

  /** What a later page names is also marked on the earlier ones. */
  finish(): PIIMatch[] {
    return this.#pages.flatMap(({ page, matches }) => {
      throwIfCancelled(this.#run);
      const completed = this.#complete(page, matches);
      const dropped = new Set(addedDocumentEntityOccurrences(completed, matches));
      return [
        ...matches.filter((match) => !dropped.has(match)),
        ...addedDocumentEntityOccurrences(matches, completed),
      ].map((match) => mapMatchToPagePicture(match, page));
    });
  }

  async #searchText({ text, frame }: RecognizedPage): Promise<PIIMatch[]> {
    const known = this.#memo.get(text);
    if (known) return structuredClone(known);
    const run = this.#run;
    const found = await runStrategy(run, this.#selection.strategy, text, { pageNumber: frame.pageNumber });
    const work = runStages(STAGES[run.engine.detectionMode], found, this.#stageRun(text));
    const matches = await doInTurns(work, () => throwIfCancelled(run));
    this.#memo.set(text, structuredClone(matches));
    return matches;
  }

  #stageRun(text: string): StageRun {
    const { engine, fileName } = this.#run;
    return { engine, fileName, text, documentType: this.#selection.detection.type };
  }

  #complete({ text, frame }: RecognizedPage, matches: PIIMatch[]): PIIMatch[] {
    const options = { registry: this.#registry, pageNumber: frame.pageNumber };
    return this.#run.engine.applyWorkspaceForceSkip(
      completeDocumentEntityOccurrences(text, matches, options),
    );
  }
}
