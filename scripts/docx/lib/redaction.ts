/*
 * Turns a DOCX held in a buffer into its masked copy. The package is opened into one map of parts,
 * which the passes change in place one after another, and the save at the end writes what they
 * have left there. Text is masked first, then pictures, then metadata and hidden data. The
 * statistics object of the story redaction is shared: links, pictures and hidden data add their
 * findings to it, and it is returned with the occurrences.
 */
import { withoutPictureMetadata } from '#main/base/pictures/picture-metadata.ts';
import type {
  CommentHandlingMode,
  DocxMaskEntity,
  DocxMaskStats,
  LinePlace,
  OcrFallbackReport,
  ReplacementOccurrence,
} from '#shared/docx/masking-run.ts';
import { distinctEntities, sortEntities, textEntities } from './literals/masking-entities.ts';
import { MaskingError } from './masking-error.ts';
import { isPicture } from './package/embedded-files.ts';
import { openPackage, type PackageParts, treeOf } from './package/package-parts.ts';
import {
  commentParts,
  healDanglingFontRels,
  mainPartName,
  prepareDocxAcceptRevisions,
  storyParts,
} from './package/package-preparation.ts';
import { saveDocxPreservingParts } from './package/package-save.ts';
import { clearCroppedParts } from './pictures/cropped-pictures.ts';
import { blankUnusedPictures, type ImageRecords, redactEmbeddedImages } from './pictures/embedded-images.ts';
import { stripAllPackageImages } from './pictures/image-removal.ts';
import type { PictureOcr } from './pictures/picture-ocr.ts';
import { outputProgress } from './progress.ts';
import { bookmarksOf, settleFields } from './text/fields.ts';
import { removeHiddenData } from './text/hidden-data.ts';
import { redactHiddenText } from './text/hidden-text.ts';
import { ReadingAids } from './text/reading-aids.ts';
import { StoryRedaction } from './text/story-redaction.ts';
import { TellingLinks } from './text/telling-links.ts';
import { tellingTest } from './text/telling-names.ts';

/**
 * The picture pass gets this object whole; `allowOcrFallbackSkip`, `imageRecords` and `ocr` are
 * read only from there on, not in the function below.
 */
export interface RedactionOptions {
  stripHeaders: boolean;
  stripImages: boolean;
  commentMode: CommentHandlingMode;
  healFontRelationships: boolean;
  allowOcrFallbackSkip: boolean;
  imageRecords: ImageRecords;
  keptPlaces: readonly LinePlace[];
  markedPlaces: readonly LinePlace[];
  ocr: PictureOcr;
}

export interface RedactionResult {
  stats: DocxMaskStats;
  /** In the order in which the document is read. */
  occurrences: ReplacementOccurrence[];
  /**
   * Undefined when images are stripped, because the picture pass is then skipped.
   */
  ocrFallback?: OcrFallbackReport;
}

/** Writes the masked copy of a document. Everything happens in memory: no unmasked copy ever lies on the disk. */
export async function redactDocxPreserveFormat(
  document: Buffer,
  outputPath: string,
  entities: readonly DocxMaskEntity[],
  options: RedactionOptions,
): Promise<RedactionResult> {
  const parts = openPackage(document, { leavesOutUnused: true });
  if (options.healFontRelationships) healDanglingFontRels(parts);
  // Throws before any pass has run and long before the save, so a document without a usable body
  // yields no masked copy.
  checkMainPart(parts);
  const hadRevisions = prepareDocxAcceptRevisions(parts, options.commentMode);
  if (options.stripImages) stripAllPackageImages(parts);

  const bookmarks = bookmarksOf(parts);
  // Comments are settled along with the stories. What was removed is kept until the hidden data is
  // reported, and a part is flagged as changed only if it lost something.
  const fields = [...storyParts(parts), ...commentParts(parts)].flatMap((part) => {
    const removed = settleFields(treeOf(part), bookmarks);
    if (removed.length > 0) part.isTreeChanged = true;
    return removed;
  });

  // This list can be shorter than `entities`, so the passes that need the caller's count get
  // `entities.length` instead.
  const sorted = sortEntities(distinctEntities(textEntities(entities)));
  // Links and reading aids are set up while the text is still unmasked, but remove things only
  // after `stories.finish()`. Keep both halves on their side of the text passes.
  const links = new TellingLinks(parts);
  const readingAids = new ReadingAids(parts);
  const stories = new StoryRedaction(parts, sorted, entities.length);
  // Kept and marked places have to be known before the first text pass starts.
  stories.spare(options.keptPlaces);
  stories.mark(options.markedPlaces);
  stories.redactMainText();
  if (options.stripHeaders) stories.clearHeadersAndFooters();
  else stories.redactHeadersAndFooters();
  stories.redactTextBoxes();
  stories.redactNotes();
  stories.redactComments();
  stories.finish();
  readingAids.removeTelling();
  // Added to the count, not assigned, so that links already counted by the text passes stay in it.
  stories.stats.hyperlinks_removed += links.remove(sorted);
  if (links.keptSites.size > 0) stories.stats.sites_linked = [...links.keptSites];

  const ocrFallback = options.stripImages
    ? undefined
    : await redactEmbeddedImages(parts, entities, stories.stats, options);
  outputProgress(90, '图片文字处理完成', { phase: 'word-images' });
  // Runs after the picture pass, so that it works on the bytes that pass left behind.
  for (const part of parts.values()) {
    if (isPicture(part) || /\.emf$/i.test(part.name)) part.data = withoutPictureMetadata(part.data);
  }
  const harmless = { isTelling: tellingTest(sorted), shownTargets: links.shownTargets };
  // A set, since fields and hidden data can report the same kind twice. Revisions and a cropped
  // picture alone come out sorted as `cropped-pictures`, `revisions`.
  const hiddenData = new Set([...fields, ...removeHiddenData(parts, entities.length > 0, harmless)]);
  if (hadRevisions) hiddenData.add('revisions');
  const cropped = await clearCroppedParts(parts);
  if (cropped.length > 0) {
    hiddenData.add('cropped-pictures');
    stories.stats.images_cropped = cropped;
  }
  stories.stats.hidden_data_removed = [...hiddenData].sort();
  blankUnusedPictures(parts);
  stories.stats.files_emptied = await redactHiddenText(parts, sorted);

  outputProgress(95, '正在保存文档…', { phase: 'word-save' });
  // Changes made to the parts after this line would not reach the file.
  await saveDocxPreservingParts(parts, outputPath);
  outputProgress(100, '文档脱敏完成', { phase: 'word-done' });
  return { stats: stories.stats, occurrences: stories.occurrences(), ocrFallback };
}

/** A main part of another kind would go through all passes untouched, and so unmasked. */
function checkMainPart(parts: PackageParts): void {
  const name = mainPartName(parts);
  const main = parts.get(name);
  if (!main) throw new MaskingError('MAIN_PART_MISSING', `DOCX 缺少主文档内容（${name}）。`);
  const { root } = treeOf(main);
  // Only a direct child of the root counts. Text between elements is a plain string here and has
  // no tag to compare.
  if (!root.children.some((child) => typeof child !== 'string' && child.tag === 'w:body')) {
    throw new MaskingError('BODY_MISSING', 'DOCX 主文档中不存在可识别的正文结构。');
  }
}
