// What the user is asked before anything is written. Each answers true to go on.
import { nextTick } from 'vue';
import { summarizeUnlocatedEntities } from '#renderer/review/model/entities/pages/unlocated.ts';
import { type ConfirmDetail, useConfirmStore } from '#renderer/shell/confirm-store.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { changedSinceImport } from '#renderer/workbench/documents/sources.ts';
import { lacksSealCheck, largePagesNoteOf } from '#renderer/workbench/documents/unchecked-parts.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import type { TokenCollision } from '#renderer/workbench/kinds/export/export-plan.ts';
import { UNSEARCHED, unexaminedNoticesOf } from '../result/unexamined.ts';
import type { ConfirmedDocument } from '../write/write-documents.ts';
import { useUnlocatedGate } from './unlocated-gate.ts';

const LISTED_COLLISIONS = 3;

/** @param offersReading For documents that came up without that offer: "read" is to have them read first. */
export async function confirmUnrecognizedImages(
  items: readonly BatchItem[],
  offersReading = false,
): Promise<boolean | 'read'> {
  const counts = items.map((item) => kindOf(item).unreadPictures(item)).filter((count) => count > 0);
  if (counts.length === 0) return true;
  const count = counts.reduce((sum, own) => sum + own, 0);
  const subject = items.length === 1 ? '这份文档' : `其中 ${counts.length} 份文档`;
  const answer = await useConfirmStore().open({
    title: '图片内容尚未识别',
    description: `${subject}包含 ${count} 张图片。当前导出将主要基于正文审查结果处理，图片中的文字可能未被覆盖。若图片可能包含敏感信息，建议先尝试识别图片文字，或导出后人工复核图片区域。`,
    ...(offersReading ? { confirmText: '尝试识别', extraText: '继续导出' } : { confirmText: '继续导出' }),
    cancelText: '返回审查',
    variant: 'warning',
  });
  return answer === 'extra' || (answer && offersReading ? 'read' : answer);
}

/** The export takes the text that was reviewed, which need not be what the user has in his folder by now. */
export async function confirmChangedOriginals(items: readonly BatchItem[]): Promise<boolean> {
  const changed = await changedSinceImport(items);
  if (changed.length === 0) return true;
  const answer = await useConfirmStore().open({
    title: '原始文件已修改',
    description:
      '以下文档在加入后已被修改，导出的仍是加入时的版本。如需处理新版本，请返回并重新加入这些文档。',
    details: changed.map(({ file }) => ({ label: '文档', value: file.name })),
    confirmText: '仍导出旧版本',
    cancelText: '返回',
    icon: 'warning',
    variant: 'warning',
  });
  return answer === true;
}

export async function confirmSharedTokens(collisions: readonly TokenCollision[]): Promise<boolean> {
  if (collisions.length === 0) return true;
  const listed = collisions
    .slice(0, LISTED_COLLISIONS)
    .map(
      ({ token, originals }) => `「${token}」同时对应 ${originals.map((text) => `“${text}”`).join(' 与 ')}`,
    )
    .join('；');
  const more = collisions.length > LISTED_COLLISIONS ? ` 等 ${collisions.length} 处` : '';
  const subject = collisions.every(({ isName }) => isName) ? '人名假名串' : '假名串';
  const answer = await useConfirmStore().open({
    title: `${subject}对应多个原文`,
    description: `检测到 ${collisions.length} 个${subject}被多个不同原文共用（${listed}${more}）。回填还原时将统一使用其中最长的原文，可能造成张冠李戴。请返回审查修正共用假名，或深知影响后确认继续导出。`,
    confirmText: '仍要导出',
    cancelText: '返回检查',
    variant: 'warning',
  });
  return answer === true;
}

const ask = async (title: string, description: string, confirmText: string, cancelText: string) =>
  (await useConfirmStore().open({ title, description, confirmText, cancelText, variant: 'warning' })) ===
  true;

const confirmUnexamined = async (title: string, description: string, details?: ConfirmDetail[]) =>
  (await useConfirmStore().open({
    title,
    description,
    details,
    confirmText: '继续导出',
    cancelText: '返回检查',
    variant: 'warning',
    prefersCancel: true,
  })) === true;

const confirmSeals = (description: string) =>
  ask('请确认已人工检查印章', description, '已检查，继续导出', '返回人工检查');

/** Before the dialog of a batch opens, whose rows say the rest. */
export async function confirmUncheckedSeals(items: readonly BatchItem[]): Promise<boolean> {
  const count = items.filter((item) => item.detectStatus === 'ready' && lacksSealCheck(item)).length;
  const text = `有 ${count} 份文档的印章自动检查未完成。请先在审查页人工检查印章，并手动标注自动检查遗漏的印章；确认完成后仍可正常导出。`;
  return count === 0 || confirmSeals(text);
}

/**
 * As above, of what else nobody has looked at. `isSearched`: once more when the search for missed texts is done, of those
 * documents alone that the user hasn't let go incomplete already.
 */
export async function confirmUnexaminedDocuments(
  items: readonly BatchItem[],
  isSearched = false,
): Promise<boolean> {
  const details = items
    .filter(({ detectStatus }) => detectStatus === 'ready')
    .flatMap((item) => {
      const notices = unexaminedNoticesOf(item);
      const before = notices.filter(({ title }) => title !== UNSEARCHED);
      if (isSearched && before.length > 0) return [];
      const texts = (isSearched ? notices : before).map(({ text }) => text);
      return texts.length > 0 ? { label: '文档', value: `${item.file.name}：${texts.join('')}` } : [];
    });
  if (details.length === 0) return true;
  return confirmUnexamined(
    '部分文档未完整识别',
    '以下文档仅应用已有遮盖，其余内容保留原样。请先重新识别或人工检查，确认后再导出。',
    details,
  );
}

export async function confirmUncheckedParts(item: BatchItem): Promise<boolean> {
  // A picture has no search for seals that could be repeated by itself.
  const wayOut = item.pages.sealProgress ? '请先补检印章，或人工检查并标注' : '请人工检查，并标注';
  const sealText = largePagesNoteOf(item) || `印章自动检查未完成。${wayOut}遗漏印章后继续导出。`;
  if (lacksSealCheck(item) && !(await confirmSeals(sealText))) return false;
  const notices = unexaminedNoticesOf(item);
  if (notices.length === 0) return true;
  const title = notices.length === 1 ? notices[0].title : '部分内容未完整识别';
  return confirmUnexamined(title, notices.map(({ text }) => text).join(''));
}

/** Who chooses to draw the boxes is taken to the first finding that lacks one. */
export async function confirmUnlocated(
  confirmed: readonly ConfirmedDocument[],
  leave = () => {},
): Promise<boolean> {
  const open = confirmed.filter(({ plan }) => plan.unlocated.length > 0);
  const summary = summarizeUnlocatedEntities(
    open.map(({ item, plan }) => ({ fileId: item.id, fileName: item.file.name, entities: plan.unlocated })),
  );
  const outcome = await useUnlocatedGate().openUnlocatedExportGate(summary);
  if (outcome === 'manual') {
    const activeReview = useActiveReview();
    leave();
    await activeReview.showDocument(open[0].item);
    await nextTick();
    activeReview.view?.focusFirstUnlocatedEntity?.();
  }
  return outcome === 'export';
}
