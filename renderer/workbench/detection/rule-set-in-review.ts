// Picking a black and white list while documents are under review.
import { defineStore } from 'pinia';
import { shallowRef, watch } from 'vue';
import { dataOf, pelno } from '#renderer/shell/back-end.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { excelMarkIdentityKey } from '#renderer/views/sheet-review/draft/marks.ts';
import { reopenRecognition } from '#renderer/views/sheet-review/draft/recognition-updates.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import type { RuleEntryV1, RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import { type BatchItem, isBeingDetected, isSpreadsheet } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useReviewRules } from '../documents/review-rules.ts';
import { useSession } from '../documents/session.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { loadExcelDocument } from '../kinds/tables/table-session.ts';
import { isReviewed } from '../unified/audit/document-edits.ts';
import {
  blackListForms,
  formerlyListed,
  formerTextTest,
  imposeRuleSet,
  isListedIn,
  releasedEntries,
} from '../unified/audit/rule-set-edits.ts';
import { useMappingSync } from '../unified/mapping-sync.ts';
import { useProjectNotice } from '../unified/project-notice.ts';
import { useFurtherRecognition } from './further-recognition.ts';
import { useDetectionQueue } from './queue.ts';
import { ruleSetChanges } from './rule-set-changes.ts';

export const useRuleSetInReview = defineStore('workbench-rule-set-in-review', () => {
  const documents = useDocuments();
  const rules = useReviewRules();
  const queue = useDetectionQueue();
  const further = useFurtherRecognition();
  const review = useActiveReview();
  const notice = useProjectNotice();
  const toast = useToastStore();
  const confirm = useConfirmStore();
  const session = useSession();

  let running = new AbortController();
  /** Their runs, or those that read their pictures, began under the list before. */
  const late = shallowRef<readonly BatchItem[]>([]);
  /** Lists that some document may still have been read under. */
  let earlier: (RuleSetV1 | null)[] = [];

  /** Of large tables: what the user had deleted, and the list in force masks all the same. */
  const regained = new WeakMap<BatchItem, readonly TableEntity[]>();

  /**
   * Only the back end reads a large table. The new run keeps what the user has decided, but the list wins over an earlier
   * deletion, which comes back when the list goes. Answers how many it wins over.
   */
  function readAgain(item: BatchItem): number {
    const listed = new Set(
      rules.inForce?.entries.flatMap(({ enabled, kind, pattern }) =>
        enabled && kind === 'forceDetect' ? normalizeRuleMatchText(pattern) : [],
      ),
    );
    const isListed = ({ text }: TableEntity) => listed.has(normalizeRuleMatchText(text));
    const earlier = regained.get(item) ?? [];
    const returning = earlier.filter((mark) => !isListed(mark));
    const places = new Set(returning.map(excelMarkIdentityKey));
    let overruled: readonly TableEntity[] = [];
    review.editSheet(item, (draft) => {
      overruled = draft.entities.filter((mark) => mark.deleted && isListed(mark));
      const going = new Set(overruled);
      const staying = draft.entities.filter(
        (mark) => !going.has(mark) && (mark.manual || !places.has(excelMarkIdentityKey(mark))),
      );
      return reopenRecognition({ ...draft, entities: [...staying, ...returning] });
    });
    regained.set(item, [...earlier.filter(isListed), ...overruled]);
    rules.dropped.unread.delete(item);
    void queue.enqueue([item]);
    return overruled.length;
  }

  /** A table of a review file is opened when it is first looked at. */
  async function isReadable(item: BatchItem, signal: AbortSignal): Promise<boolean> {
    if (!isSpreadsheet(item) || item.excelDocument) return true;
    return loadExcelDocument(item, undefined, signal).then(
      () => true,
      () => false,
    );
  }

  /**
   * What detection has left out for a white list is unknown to the page. From the first change of lists on, all that a
   * list leaves out of a document is known, as long as that reads the same.
   */
  const settled = new WeakMap<BatchItem, string>();
  const unsettledListsOf = (item: BatchItem) => (settled.get(item) === item.documentText ? [] : earlier);

  /**
   * What an earlier list left readable or masked is as detection alone would have it. Answers how many more places are
   * masked then.
   */
  function findWithoutLists(
    item: BatchItem,
    released: readonly RuleEntryV1[],
    former: ReturnType<typeof formerlyListed>,
    signal: AbortSignal,
  ) {
    const types = released.map(({ entityType }) => entityType);
    const isFormer = formerTextTest(former);
    return further.findAgain(
      item,
      former.length > 0 ? 'all' : types,
      (match) => isListedIn(released, match) || isFormer(match),
      signal,
      new Set(former.map(({ id }) => id)),
    );
  }

  /** Answers nothing when another list was picked meanwhile, or the review has ended. */
  async function imposeOn(items: readonly BatchItem[]): Promise<string | null> {
    const { signal } = running;
    const total = { masked: 0, regained: 0, left: 0, released: 0, readAgain: 0 };
    const unplaced: string[] = [];
    review.syncActiveReviewIntoItem();
    for (const [index, item] of items.entries()) {
      if (signal.aborted) return null;
      if (!documents.batchItems.includes(item)) continue;
      notice.show(`正在按黑白名单核对 ${index + 1}/${items.length}`);
      if (!(await isReadable(item, signal))) {
        unplaced.push(`${item.file.name}：表格暂时无法读取`);
        continue;
      }
      if (item.excelDocument?.book.paged) {
        const count = readAgain(item);
        total.masked += count;
        total.regained += count;
        total.readAgain++;
        continue;
      }
      const effect = await imposeRuleSet(item, rules.inForce, signal);
      total.masked += effect.masked;
      total.regained += effect.regained;
      total.left += effect.left;
      total.released += effect.released;
      if (effect.unplaced.length > 0) unplaced.push(`${item.file.name}：${effect.unplaced.join('、')}`);
      if (signal.aborted) return null;
      const lists = unsettledListsOf(item);
      const released = releasedEntries(item, lists, rules.inForce);
      const former = formerlyListed(item, lists, rules.inForce);
      if (released.length + former.length > 0) {
        if (isSpreadsheet(item)) {
          readAgain(item);
          total.readAgain++;
          continue;
        }
        const found = await findWithoutLists(item, released, former, signal).catch(() => null);
        if (signal.aborted) return null;
        if (found === null) {
          unplaced.push(`${item.file.name}：原名单内容未能重新识别`);
          continue;
        }
        total.masked += Math.max(0, found);
        total.released += Math.max(0, -found);
      }
      // What both lists mask in a table may be there for the earlier one alone.
      const isShared = isSpreadsheet(item) && formerlyListed(item, lists, null).length > 0;
      if (!isShared) settled.set(item, item.documentText);
      rules.dropped.unread.delete(item);
    }
    if (signal.aborted) return null;
    if (late.value.length === 0 && unplaced.length === 0) earlier = [];
    await useMappingSync().rebuildUnifiedMapping();
    if (unplaced.length > 0)
      toast.warning('部分名单内容未能定位，请人工核查', { description: unplaced.join('；') });
    const summary = [
      total.masked > 0 && `新增脱敏 ${total.masked} 处`,
      total.regained > 0 && `其中 ${total.regained} 处此前被删除`,
      total.left > 0 && `按白名单保留 ${total.left} 处`,
      total.released > 0 && `${total.released} 处不再按黑名单脱敏`,
      total.readAgain > 0 && `${total.readAgain} 份表格正在重新识别`,
    ]
      .filter(Boolean)
      .join('，');
    notice.show(summary ? `已按黑白名单核对：${summary}` : '已按黑白名单核对，没有需要改动的内容');
    return summary;
  }

  /** Resolves when it holds in all documents that have been read. Answers what has changed in them, for the user. */
  async function use(ruleSet: RuleSetV1 | null): Promise<string | null> {
    running.abort();
    running = new AbortController();
    earlier.push(rules.inForce);
    rules.pick(ruleSet);
    late.value = documents.batchItems.filter((item) => isBeingDetected(item) || further.isRunning(item));
    const reviewed = documents.batchItems.filter(isReviewed);
    const { texts, unread } = rules.dropped;
    for (const form of earlier.flatMap(blackListForms)) texts.add(form);
    for (const form of blackListForms(ruleSet)) texts.delete(form);
    for (const item of [...reviewed, ...late.value]) unread.add(item);
    return imposeOn(reviewed);
  }

  /** A stored review has a copy of its list. The user may have changed the list itself since. */
  async function offerChanged(): Promise<void> {
    const { inForce } = rules;
    const sessionId = session.id;
    if (!inForce) return;
    const stored = await dataOf(pelno().rulesets.get({ id: inForce.id })).catch(() => null);
    const details = stored ? ruleSetChanges(inForce, stored.ruleSet) : [];
    if (!stored || details.length === 0 || session.id !== sessionId) return;
    const answer = await confirm.open({
      title: '黑白名单在这份审查保存后有更改',
      description: `“${inForce.name}”的更改还没有用于这份审查。暂不采用时，仍按保存时的名单脱敏和保留。`,
      details,
      confirmText: '采用现在的名单',
      cancelText: '暂不采用',
      variant: 'warning',
      icon: 'warning',
    });
    if (answer === true && session.id === sessionId) await use(stored.ruleSet);
  }

  watch(
    () => late.value.filter((item) => item.detectStatus === 'ready' && !further.isRunning(item)),
    (ready) => {
      if (ready.length === 0) return;
      late.value = late.value.filter((item) => !ready.includes(item));
      void imposeOn(ready);
    },
  );

  session.onReset(() => {
    running.abort();
    late.value = [];
    earlier = [];
  });

  return { use, offerChanged };
});
