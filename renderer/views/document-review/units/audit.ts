// The full-text check of one text, and what its dialog can do about the places that are left.
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { useEntityTextAuditDialog } from '#renderer/review/model/units/text-audit-dialog.ts';
import type { Feedback } from '#renderer/review/screen/feedback.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { idStamp, missedFinding, pictureSpotOf, spotAt } from '../findings/missed-findings.ts';
import type { ReviewedText } from '../findings/reviewed-text.ts';
import {
  buildEntityTextAuditCoverageIndex,
  collectEntityTextAuditMatches,
  type EntityTextAuditMatch,
  findEntityTextAuditCoveringEntity,
} from '../findings/text-audit.ts';
import { withoutOverlaps } from '../findings/text-matches.ts';
import type { Deletion } from './deletion.ts';
import type { Findings } from './findings.ts';
import type { Navigation } from './navigation.ts';

interface Needs {
  findings: Findings;
  navigation: Navigation;
  deletion: Deletion;
  feedback: Feedback;
}

export function auditMissesOf(
  document: ReviewedText,
  matches: readonly EntityTextAuditMatch[],
  { type }: Pick<TypedText, 'type'>,
): ReviewEntity[] {
  const stamp = idStamp();
  const inText = withoutOverlaps(matches.filter((match) => match.source === 'text')).flatMap(
    (match, count) => {
      const spot = spotAt(document, match);
      return spot
        ? missedFinding(
            `entity-audit-${stamp}-${match.start}-${count}`,
            spot,
            type,
            '用户全文检查补录（漏报）',
          )
        : [];
    },
  );
  const inPictures = matches
    .filter((match) => match.source === 'image_ocr')
    .map((match) => {
      const id = `entity-audit-img-${stamp}-${match.imageIndex}-${match.lineIndex}-${match.offset}`;
      return missedFinding(id, pictureSpotOf(match), type, '用户全文检查补录（图片OCR漏报）');
    });
  return [...inText, ...inPictures];
}

export function useAudit({ findings, navigation, deletion, feedback }: Needs) {
  const dialog = useEntityTextAuditDialog({
    collectMatches: (text) => collectEntityTextAuditMatches(findings.document.value, text),
    buildCoverageIndex: () => buildEntityTextAuditCoverageIndex(findings.masked.value),
    findCoveringEntity: findEntityTextAuditCoveringEntity,
  });
  const audit = dialog.entityTextAuditDialog;

  function addMisses(added: ReviewEntity[]): void {
    if (added.length === 0) return;
    findings.add(added);
    navigation.selection.selectEntity(added[0].id);
    void feedback.sendReviewFeedback(
      'FN',
      added.map((entity) => ({ entity, notes: entity.meta.reviewState?.note ?? '' })),
    );
    void feedback.sendRuntimeRuleUpdate(audit.value, 'file');
    dialog.refreshEntityTextAuditDialog();
  }

  function addAll(): void {
    addMisses(auditMissesOf(findings.document.value, audit.value.uncoveredMatches, audit.value));
  }

  function replace(match: EntityTextAuditMatch & { entityId: string }): void {
    const added = auditMissesOf(findings.document.value, [match], audit.value);
    // Where nothing can take its place, the other finding stays.
    if (added.length > 0)
      deletion.markEntitiesAsFP([match.entityId], '用户全文检查：删除其他实体并补录目标实体');
    addMisses(added);
  }

  function goToSearch(): void {
    navigation.searchFor(audit.value.text);
    dialog.closeEntityTextAuditDialog();
  }

  return { ...dialog, addAll, replace, goToSearch };
}
