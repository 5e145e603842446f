/*
 * Masks the entities of a Word package: main text first, then headers and footers, text boxes,
 * notes and comments. The constructor reads all these parts at once and settles which texts run
 * across paragraphs; the places to keep or to mark come next, since the redacting passes read them
 * from the paragraphs. The passes share one set of statistics, flag the parts they change and
 * gather, per part, the links they took away. Once they are through, the relationships of those
 * links can go and the replacements can be listed.
 */
import type { XmlElement } from '#main/base/xml/xml-tree.ts';
import type {
  DocxMaskEntity,
  DocxMaskStats,
  LinePlace,
  ReplacementOccurrence,
} from '#shared/docx/masking-run.ts';
import { createLookup, type LiteralLookup } from '../literals/literal-lookup.ts';
import { entitiesOfStory, type Story } from '../literals/masking-entities.ts';
import { newStats } from '../masking-stats.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import { commentParts, partsWithRole } from '../package/package-preparation.ts';
import {
  dropUnusedRelationships,
  readRelationships,
  relationshipPartName,
  removeRelationships,
} from '../package/relationships.ts';
import { outputProgress } from '../progress.ts';
import { markedSpansIn, markKeptPlaces, markMaskedPlaces } from './kept-places.ts';
import { redactNotes } from './note-replacement.ts';
import { shareAcrossParagraphs } from './paragraph-breaks.ts';
import { redactParagraph } from './run-replacement.ts';
import { readStory, type StoryParagraph, type StoryTable, type StoryText, textOf } from './story-text.ts';

const PARAGRAPHS_PER_LINE = 50;
const TABLES_PER_LINE = 5;
/** Until headers, boxes and pictures had their turn, no progress figure goes beyond this one. */
const MAIN_TEXT_DONE = 80;

/** One part with text that a reader sees. */
interface StoryPart {
  part: PackagePart;
  text: StoryText;
  /**
   * Kept per part, because a relationship id means something only within its own part.
   */
  droppedLinks: Set<string>;
  /** Replacements in notes; those of paragraphs stand with the paragraph. */
  inNotes: ReplacementOccurrence[];
}

/** Replaces entity texts story by story, each with the entities that belong there. */
export class StoryRedaction {
  readonly stats: DocxMaskStats;
  readonly #parts: PackageParts;
  readonly #entities: readonly DocxMaskEntity[];
  /**
   * Filled on first use. Notes and comments don't go through it.
   */
  readonly #lookups = new Map<Story, LiteralLookup>();
  readonly #main: StoryPart;
  readonly #headers: StoryPart[];
  readonly #notes: StoryPart[];
  readonly #comments: StoryPart[];
  /**
   * Kept for the notes, which are masked from their tree and not from paragraphs that could carry
   * marks.
   */
  #marked: readonly LinePlace[] = [];

  /** The entities come longest first. */
  constructor(parts: PackageParts, entities: readonly DocxMaskEntity[], entityCount: number) {
    this.#parts = parts;
    this.#entities = entities;
    this.stats = newStats(entityCount);
    // Takes the first main part and relies on there being one: the main text is read further down
    // without a check.
    [this.#main] = partsWithRole(parts, 'main').map(openStory);
    // Also those that no section shows: their text is in the file all the same.
    this.#headers = partsWithRole(parts, 'footer', 'header').map(openStory);
    this.#notes = partsWithRole(parts, 'footnotes', 'endnotes').map(openStory);
    this.#comments = commentParts(parts).map(openStory);
    const inMainText = new Set(
      (['body', 'table', 'textbox'] as const).flatMap((story) => entitiesOfStory(entities, story)),
    );
    // Filtering the full list keeps the longest first and takes an entity of several stories once;
    // joining the three lists would do neither.
    const ofMainText = entities.filter((entity) => inMainText.has(entity));
    // Has to happen before any paragraph is redacted: the shares go into the search as places
    // already covered.
    shareAcrossParagraphs(this.#main.text.paragraphs, ofMainText);
    const ofHeaders = entitiesOfStory(entities, 'header_footer');
    for (const { text } of this.#headers) shareAcrossParagraphs(text.paragraphs, ofHeaders);
    for (const { text } of this.#comments) shareAcrossParagraphs(text.paragraphs, entities);
  }

  #lookup(story: Story): LiteralLookup {
    let lookup = this.#lookups.get(story);
    if (!lookup) this.#lookups.set(story, (lookup = createLookup(entitiesOfStory(this.#entities, story))));
    return lookup;
  }

  #redact(
    { part, droppedLinks }: StoryPart,
    paragraphs: readonly StoryParagraph[],
    lookup: LiteralLookup,
  ): void {
    for (const paragraph of paragraphs) {
      // The flag is only raised here. Body, tables and text boxes go over the same part, and a
      // pass without a hit must not undo what an earlier one reported.
      if (redactParagraph(paragraph, lookup, { stats: this.stats, droppedLinks })) part.isTreeChanged = true;
    }
  }

  spare(places: readonly LinePlace[]): void {
    const missed = markKeptPlaces(this.#main.text.paragraphs, places);
    if (missed > 0) this.stats.kept_places_missed = missed;
  }

  mark(places: readonly LinePlace[]): void {
    markMaskedPlaces(this.#main.text.paragraphs, places);
    for (const { text } of [...this.#headers, ...this.#comments]) {
      // The text is joined from the same pieces as in redactParagraph, so the offsets of the spans
      // fit there.
      for (const paragraph of text.paragraphs)
        paragraph.marked.push(...markedSpansIn(textOf(paragraph), places));
    }
    this.#marked = places;
  }

  redactMainText(): void {
    const { text } = this.#main;
    // Body, tables and text boxes split the main text without overlap: a table within a box counts
    // as box, a box within a table too. A paragraph in two passes would be counted twice.
    const paragraphs = text.paragraphs.filter(({ table, isInTextBox }) => !table && !isInTextBox);
    const tables = text.tables.filter(({ isInTextBox }) => !isInTextBox);
    // Nested tables are masked as well, but the announced number and the work estimate leave them
    // out.
    const topLevel = tables.filter(({ isTopLevel }) => isTopLevel);
    outputProgress(5, `开始处理文档，共 ${paragraphs.length} 个段落、${topLevel.length} 个表格`, {
      phase: 'word-start',
      paragraphCount: paragraphs.length,
      tableCount: topLevel.length,
    });
    this.#redactBody(paragraphs, paragraphs.length + estimateWork(text, topLevel));
    this.#redactTables(tables, topLevel.length);
  }

  #redactBody(paragraphs: readonly StoryParagraph[], work: number): void {
    const total = paragraphs.length;
    const lookup = this.#lookup('body');
    for (let done = 0; done < total; done += PARAGRAPHS_PER_LINE) {
      this.#redact(this.#main, paragraphs.slice(done, done + PARAGRAPHS_PER_LINE), lookup);
      const completed = done + PARAGRAPHS_PER_LINE;
      // With 130 paragraphs, figures appear after 50 and 100. The last 30 are already redacted
      // when 150 ends the loop, and the closing message covers them.
      if (completed > total) break;
      // With 130 paragraphs and an estimate of 20 for the rest, work is 150: 50 done gives 5 + 25
      // = 30 percent, 100 done gives 55.
      const percent = Math.min(MAIN_TEXT_DONE, Math.trunc(5 + (75 * completed) / Math.max(work, 1)));
      outputProgress(percent, `正在处理正文段落 ${completed}/${total}`, {
        phase: 'word-body',
        completed,
        total,
      });
    }
    outputProgress(40, `正文段落处理完成，共 ${total} 个`, { phase: 'word-body-done', total });
  }

  #redactTables(tables: readonly StoryTable[], topLevelCount: number): void {
    const lookup = this.#lookup('table');
    tables.forEach((table, index) => {
      // A table lists just the paragraphs nearest to it; those of a nested table come with its own
      // entry.
      this.#redact(this.#main, table.paragraphs, lookup);
      const completed = index + 1;
      const isLate = table.isTopLevel && completed >= topLevelCount;
      if (completed % TABLES_PER_LINE !== 0 && !isLate) return;
      // Nested tables count in completed but not in the divisor, hence the cap. With 10 at top
      // level, 5 done gives 52 percent; with 4, it stops at 65.
      const share = Math.min(completed / Math.max(topLevelCount, 1), 1);
      outputProgress(Math.min(MAIN_TEXT_DONE, Math.trunc(40 + 25 * share)), `已处理 ${completed} 个表格`, {
        phase: 'word-tables',
        completed,
      });
    });
    this.stats.tables_processed += tables.length;
    outputProgress(65, `表格处理完成，共 ${tables.length} 个`, {
      phase: 'word-tables-done',
      total: tables.length,
    });
  }

  redactHeadersAndFooters(): void {
    for (const story of this.#headers) {
      this.#redact(story, story.text.paragraphs, this.#lookup('header_footer'));
      // Blank paragraphs count here too, unlike in paragraphs_processed.
      this.stats.headers_footers_processed += story.text.paragraphs.length;
    }
    outputProgress(80, '页眉页脚处理完成', { phase: 'word-header-footer', action: 'redact' });
  }

  /** Leaves the paragraphs of headers and footers with nothing but their properties. */
  clearHeadersAndFooters(): void {
    for (const { part, text } of this.#headers) {
      for (const { element } of text.paragraphs) {
        // The paragraphs themselves stay, since a table cell needs one. What is cleared is not
        // recorded as an occurrence, so it is missing from the list for putting originals back.
        element.children = element.children.filter(
          (child) => typeof child !== 'string' && child.tag === 'w:pPr',
        );
      }
      part.isTreeChanged = true;
      // Without this a cleared letterhead would still have its logo in the package.
      const holder = this.#parts.get(relationshipPartName(part.name));
      if (holder) removeRelationships(holder, readRelationships(holder));
      this.stats.headers_footers_processed += text.paragraphs.length;
    }
    outputProgress(80, '页眉页脚清除完成', { phase: 'word-header-footer', action: 'clear' });
  }

  redactTextBoxes(): void {
    const boxes = this.#main.text.paragraphs.filter(({ isInTextBox }) => isInTextBox);
    // Includes paragraphs of tables that stand in a box, which the table pass left out.
    this.#redact(this.#main, boxes, this.#lookup('textbox'));
    outputProgress(83, '文本框处理完成', { phase: 'word-text-boxes' });
  }

  redactNotes(): void {
    for (const story of this.#notes) {
      // Any root other than footnotes is taken for endnotes, which decides the entities that
      // apply.
      const kind = treeOf(story.part).root.tag === 'w:footnotes' ? 'footnote' : 'endnote';
      const entities = entitiesOfStory(this.#entities, kind);
      const { droppedLinks, part } = story;
      const changes = { stats: this.stats, droppedLinks };
      // The replacements are kept here because the paragraphs read from a note part never get
      // occurrences of their own.
      story.inNotes = redactNotes(treeOf(part).root, entities, this.#marked, changes);
      if (story.inNotes.length > 0) part.isTreeChanged = true;
    }
  }

  /** Nobody reviewed the comments that are kept, so every entity counts there, wherever it was found. */
  redactComments(): void {
    if (this.#comments.length === 0) return;
    // Built from the same full list that the constructor used for texts across the paragraphs of
    // comments.
    const lookup = createLookup(this.#entities);
    for (const story of this.#comments) this.#redact(story, story.text.paragraphs, lookup);
  }

  /** Drops the targets of the hyperlinks that were taken away. */
  finish(): void {
    // Belongs after the last pass, as each one may still add links to these sets.
    for (const { part, droppedLinks } of this.#all())
      dropUnusedRelationships(this.#parts, part, droppedLinks);
  }

  /** Everything that was replaced, in the order in which the document is read when originals are put back. */
  occurrences(): ReplacementOccurrence[] {
    // Paragraphs are in document order, so a table's replacements stand between those of the body
    // around it, although they were made later.
    return this.#all().flatMap(({ text, inNotes }) => [
      ...text.paragraphs.flatMap(({ occurrences }) => occurrences),
      ...inNotes,
    ]);
  }

  #all(): StoryPart[] {
    // This order is also that of the occurrences, so changing it changes their sequence.
    return [this.#main, ...this.#headers, ...this.#notes, ...this.#comments];
  }
}

function openStory(part: PackagePart): StoryPart {
  // The paragraphs hold the elements of the tree itself; masking them edits the part in place.
  return { part, text: readStory(treeOf(part).root), droppedLinks: new Set(), inNotes: [] };
}

/** What the main text takes beyond its paragraphs: the cells of its tables, and each section's headers. */
function estimateWork({ sections }: StoryText, tables: readonly StoryTable[]): number {
  const childrenOf = (element: XmlElement, tag: string): number =>
    element.children.filter((child) => typeof child !== 'string' && child.tag === tag).length;
  const cells = tables.map(({ element }) => {
    const grid = element.children.find((child) => typeof child !== 'string' && child.tag === 'w:tblGrid');
    const columns = grid && typeof grid !== 'string' ? childrenOf(grid, 'w:gridCol') : 0;
    // Rows times grid columns: 3 rows on a grid of 4 make 12, merged cells or not. A table without
    // a grid adds nothing.
    return childrenOf(element, 'w:tr') * columns;
  });
  // Each section weighs as much as four paragraphs: that table and two sections make 12 + 8 = 20.
  return cells.reduce((sum, count) => sum + count, 0) + 4 * sections;
}
