// Adds one text wherever it stands.
import { containsEntity, isSameType } from '#renderer/review/model/entities/conflicts/nesting.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { ReviewSelection } from '#renderer/review/model/units/review-selection.ts';
import { useBatchAddQuestion } from '#renderer/review/screen/batch-add-question.ts';
import type { Feedback } from '#renderer/review/screen/feedback.ts';
import type { RuleScope, TypedText } from '#renderer/review/screen/view-contract.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { cannotBeParted } from '../findings/markdown-coordinates.ts';
import {
  idStamp,
  missedFinding,
  pictureSpotOf,
  type Spot,
  spotAt,
  typedTextOf,
} from '../findings/missed-findings.ts';
import {
  buildEntityTextAuditCoverageIndex,
  collectPictureMatches,
  collectTextMatches,
  findEntityTextAuditCoveringEntity,
} from '../findings/text-audit.ts';
import { withoutOverlaps } from '../findings/text-matches.ts';
import type { Findings } from './findings.ts';
import type { Pane } from './pane.ts';

interface Needs {
  findings: Findings;
  selection: ReviewSelection;
  feedback: Feedback;
  pane: Pick<Pane, 'notice'>;
}

interface AddRequest extends TypedText {
  /** Where the user selected the text. */
  spot?: Spot;
}

const spanOfSpot = ({ startOffset: start, endOffset: end }: Spot) => ({ start, end });

export function useBatchAdd({ findings, selection, feedback, pane }: Needs) {
  const isConfirmed = useBatchAddQuestion();
  const toast = useToastStore();

  /** One finding for each occurrence that no finding of this type holds yet. */
  function missedFindingsOf({ text, type, spot: chosen }: AddRequest): ReviewEntity[] {
    const document = findings.document.value;
    const coverage = buildEntityTextAuditCoverageIndex(findings.masked.value);
    const stamp = idStamp();
    const spots = withoutOverlaps(collectTextMatches(document, text)).flatMap(
      (span) => spotAt(document, span) ?? [],
    );
    // A cell may be written otherwise than it reads ("A&amp;B"), and then the search misses what the user selected.
    if (
      chosen &&
      !spots.some((spot) => spot.startOffset < chosen.endOffset && chosen.startOffset < spot.endOffset)
    )
      spots.push(chosen);
    const inText = spots.flatMap((spot) => {
      const id = `entity-batch-${stamp}-${spot.startOffset}`;
      const added = missedFinding(id, spot, type, '用户一键补录（漏报）');
      const around = [...coverage.inText.overlapping(spanOfSpot(spot))];
      return around.some(({ entity }) => isSameType(entity, added) && containsEntity(entity, added))
        ? []
        : added;
    });
    const inPictures = collectPictureMatches(document, text)
      .filter((match) => findEntityTextAuditCoveringEntity(match, type, text, coverage)?.kind !== 'same')
      .map((match) => {
        const id = `entity-batch-img-${stamp}-${match.imageIndex}-${match.lineIndex}-${match.offset}`;
        return missedFinding(id, pictureSpotOf(match), type, '用户补录（图片OCR漏报）');
      });
    return [...inText, ...inPictures];
  }

  function countUnplaced({ text }: TypedText): number {
    const { markdown } = findings.document.value;
    if (!markdown) return 0;
    return collectTextMatches(findings.document.value, text).filter((span) => cannotBeParted(markdown, span))
      .length;
  }

  function reportNothingToAdd({ text, spot }: AddRequest): void {
    const unplaced = countUnplaced({ text, type: '' });
    if (unplaced > 0) {
      toast.warning('无法补录', {
        description: `“${text}”有 ${unplaced} 处所在的 Markdown 内容无法单独替换，未新增敏感信息。请先保存审查，在原文件中处理后重新导入，并沿用本次审查记录。`,
      });
      return;
    }
    const [place] = spot ? [spanOfSpot(spot)] : collectTextMatches(findings.document.value, text);
    const cover =
      place &&
      findings.masked.value.find(
        ({ startOffset, endOffset }) => startOffset <= place.start && place.end <= endOffset,
      );
    if (cover) {
      selection.selectEntity(cover.id);
      pane.notice.value = `“${text}”已在清单中，未新增敏感信息`;
    } else toast.warning('未找到可补录内容', { description: `当前文档中未找到“${text}”，未新增敏感信息。` });
  }

  async function batchAddSameText(request: AddRequest, scope: RuleScope): Promise<void> {
    const wanted = { ...typedTextOf(request), spot: request.spot };
    if (!wanted.text) return;
    let added = missedFindingsOf(wanted);
    if (added.length > 1) {
      if (!(await isConfirmed(wanted, added.length))) return;
      // The list may have changed while the question stood.
      added = missedFindingsOf(wanted);
    }
    void feedback.sendRuntimeRuleUpdate(wanted, scope);
    if (added.length === 0) return reportNothingToAdd(wanted);
    selection.clearSelection();
    selection.setCurrentSelection(added[0].id);
    findings.add(added);
    const unplaced = countUnplaced(wanted);
    pane.notice.value = `已补录 ${added.length} 处${unplaced > 0 ? `，另有 ${unplaced} 处无法补录` : ''}`;
    void feedback.sendReviewFeedback('FN', [
      { entity: added[0], notes: `用户一键补录（漏报，共 ${added.length} 处）` },
    ]);
  }

  return { batchAddSameText };
}

export type BatchAdd = ReturnType<typeof useBatchAdd>;
