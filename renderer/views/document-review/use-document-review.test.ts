/*
 * Runs the whole document review without a component and checks what ends up masked, noticed,
 * reported and stored in the draft. `open` supplies props, stubs and stores, and the tests then
 * act through the returned units as the user or the surrounding screen would. A draft passed from
 * one `open` to the next stands for a later session, while a shared pinia carries the undo history
 * across documents. New props reach some of the state through watchers, so many tests wait a tick
 * before they look.
 */
import { createPinia, setActivePinia } from 'pinia';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { effectScope, nextTick, shallowReactive } from 'vue';
import { buildRecognitionToolbarState } from '#renderer/review/components/recognition/recognition-state.ts';
import { useReviewHistory } from '#renderer/review/screen/review-history.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { DocumentReviewProps } from './review-contract.ts';
import { useDocumentReview } from './use-document-review.ts';

/**
 * The offsets matter below: 张三 stands at 2 and 8, and again at 22 inside 张三丰. 王五 stands at 12,
 * broken by a line end, and at 16. 李四 occurs once, at 5.
 */
const TEXT = '原告张三诉李四。张三称，王\n五与王五均在场，张三丰不在。';

/**
 * Places the match at the first occurrence only. Further places, such as 张三 at 8, have to be found
 * by the review itself.
 */
function found(original: string, type = 'name_cn', text = TEXT): PIIMatch {
  const start = text.indexOf(original);
  return {
    type,
    original,
    masked: '某',
    position: { start, end: start + original.length },
    confidence: 0.9,
    meta: {},
  };
}

/**
 * Each call gets its own stores unless a pinia is passed in, and makes them the active ones. The
 * default three matches give four masked places, since 张三 counts twice.
 */
function open(given: Partial<DocumentReviewProps> = {}, pinia = createPinia()) {
  setActivePinia(pinia);
  const addBatch = vi.fn(async (_records: object[]) => {});
  // `getSelection` answers null, so closing a menu has no ranges to remove.
  vi.stubGlobal('window', { pelno: { feedback: { addBatch } }, getSelection: () => null });
  // Shallow: a test must assign a whole new value to a prop, as a change inside an array would go
  // unnoticed.
  const props = shallowReactive<DocumentReviewProps>({
    fileName: '判决.docx',
    documentText: TEXT,
    detectedEntities: [found('张三'), found('李四'), found('张三丰')],
    ...given,
  });
  const emit = vi.fn();
  // Gives the watchers and computed values an owner outside a component, so that they stop when
  // the test ends.
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  const review = scope.run(() => useDocumentReview(props, emit))!;
  // Compares the exact text, so `idsOf('王五')` leaves out the place where a line end splits the
  // name.
  const idsOf = (text: string) =>
    review.findings.masked.value.filter((entity) => entity.text === text).map(({ id }) => id);
  return {
    ...review,
    props,
    addBatch,
    idsOf,
    masked: () => review.findings.masked.value.map(({ text }) => text),
    remove: (text: string) =>
      review.deletion.handleTreeDelete({ level: 'group', ids: idsOf(text), typeKey: '' }),
    // The confirmation must come between submitting and awaiting, because the submission may wait
    // for the answer.
    async add(text: string, type: string) {
      Object.assign(review.manualAdd.manualTextAddRows.value[0], { text, type });
      const adding = review.manualAdd.submitManualTextAddDialog();
      useConfirmStore().confirm();
      await adding;
    },
    countCompletions: () => emit.mock.calls.filter(([name]) => name === 'review-complete').length,
  };
}

describe('decisions', () => {
  it('are taken from the moment at which all is found, while the card still says so', () => {
    const stateOf = (runState: 'running' | 'complete') => buildRecognitionToolbarState({ runState });
    const review = open({ recognition: stateOf('running') });
    // Refused while recognition runs, so all four places stay masked.
    review.remove('李四');
    expect([review.masked().length, review.blockedBy.value]).toEqual([4, '识别完成后可用']);
    // No tick is awaited here: the very next deletion must already go through.
    review.props.recognition = stateOf('complete');
    review.remove('李四');
    expect([review.masked().length, review.blockedBy.value]).toEqual([3, '']);
  });

  it('outlive a new detection', async () => {
    const review = open({ detectedEntities: [found('张三丰'), found('李四')] });
    review.remove('李四');
    // The blanks around the name are dropped, and both places of 王五 are found, the broken one
    // included.
    await review.add(' 王五 ', 'name_cn');
    review.props.detectedEntities = [found('李四'), found('张三'), found('张三丰')];
    await nextTick();
    expect(review.masked()).toEqual(['张三', '张三', '王\n五', '王五', '张三丰']);
    // Five masked places and the deleted 李四, which stays in the list so that the new detection
    // can't bring it back.
    expect(new Set(review.findings.entities.value.map(({ id }) => id)).size).toBe(6);
  });

  it('come back from a draft, also when every finding was deleted', () => {
    const first = open();
    for (const text of ['张三', '李四', '张三丰']) first.remove(text);
    // An empty result shows that the deletions were restored; falling back on the detected matches
    // would give four.
    expect(open({ initialReviewDraft: first.handle.getReviewDraft() }).masked()).toEqual([]);
    // A draft with an empty entity list holds no decisions, so the detected matches are used.
    expect(open({ initialReviewDraft: { entities: [] } }).masked()).toHaveLength(4);
  });

  it('keep a finding that was deleted and added again, in the list and in the draft', async () => {
    const review = open();
    review.remove('李四');
    await review.add('李四', 'name_cn');
    // Compares the whole masked list, so a second copy of 李四 or a changed order would fail as
    // well.
    expect(open({ initialReviewDraft: review.handle.getReviewDraft() }).masked()).toEqual(review.masked());
    expect(review.masked()).toContain('李四');
    review.remove('李四');
    expect(open({ initialReviewDraft: review.handle.getReviewDraft() }).masked()).not.toContain('李四');
  });

  it('are reported once, and a hidden type not at all', async () => {
    const review = open();
    review.deletion.markEntitiesAsFP(review.idsOf('李四'), '误报');
    // A deletion at type level hides the type, which says nothing about wrong findings and
    // therefore sends no feedback.
    review.deletion.handleTreeDelete({ level: 'type', ids: review.idsOf('张三'), typeKey: 'name_cn' });
    await review.handle.triggerConfirm();
    // From the outside in: one call, its one argument, and one record in that argument.
    expect(review.addBatch.mock.calls).toMatchObject([[[{ entityText: '李四', feedbackType: 'FP' }]]]);
  });
});

describe('Ctrl+Z', () => {
  const [start, end] = [0, TEXT.length];
  // Maps the text onto itself, so the Markdown run has the same offsets as the plain one.
  const sourceMap = [{ scanStart: start, scanEnd: end, sourceStart: start, sourceEnd: end, exact: true }];
  const MARKDOWN = {
    documentKind: 'markdown',
    markdownSourceSidecar: { sourceMap, regions: [], blockers: [] } as never,
  } as const;

  it.each([{}, MARKDOWN])(
    'takes back each change in turn, also after another document was shown (%#)',
    async (kind) => {
      // Shared by the three reviews below, so that the history of document a survives the visit to
      // b.
      const pinia = createPinia();
      const given = { ...kind, documentId: 'a', initialReviewDraft: { enablePseudonymization: true } };
      const first = open(given, pinia);
      // Collects the masked texts: at first, without 李四, with 王五 added, and without 张三.
      const states = [first.masked()];
      const note = async () => {
        await nextTick();
        states.push(first.masked());
      };
      first.navigation.selection.selectEntity(first.idsOf('李四')[0]);
      await first.deletion.deleteByKeyboard();
      await note();
      await first.add('王五', 'name_cn');
      await note();
      first.handle.deleteEntitiesByIds(first.idsOf('张三'));
      await note();
      // These last two changes leave the masked texts alone, so they are checked through the token
      // and the header setting rather than through `states`.
      first.masking.setElements({ headerFooter: false, watermark: false });
      first.masking.settle();
      await first.masking.rules.value.editEntry('name_cn:张三丰', { currentValue: '某甲', locked: true });

      const other = open({ ...kind, documentId: 'b' }, pinia);
      await other.undo();
      // Document b has no changes of its own, and undoing there must not touch those of a.
      expect([other.pane.notice.value, other.masked()]).toEqual(['没有可撤销的修改', states[0]]);

      const again = open({ ...given, initialReviewDraft: first.handle.getReviewDraft() }, pinia);
      const tokenOf = () =>
        again.masking.pseudonyms.pseudonymEntries.value.get('name_cn:张三丰')?.currentValue;
      expect([tokenOf(), again.masking.removeHeaderFooter.value]).toEqual(['某甲', false]);
      await again.undo();
      // The first undo takes back the pseudonym alone; the header setting waits for the next one.
      expect([tokenOf() === '某甲', again.masking.removeHeaderFooter.value]).toEqual([false, false]);
      await again.undo();
      expect(again.masking.removeHeaderFooter.value).toBe(true);
      const said: string[] = [];
      // Newest first and without the current state, so three undos lead back to the four places of
      // the beginning.
      for (const state of states.toReversed().slice(1)) {
        await again.undo();
        expect(again.masked()).toEqual(state);
        said.push(again.pane.notice.value);
      }
      // The first message, about 张三, is skipped. The addition counts as one step although it
      // covered two places.
      expect(said.slice(1)).toEqual(['已撤销补录：“王\n五” 2 处，不再脱敏', '已撤销删除：“李四”']);
    },
  );
});

describe('what is found under an addition', () => {
  // 张三 is at 4–6 and 李四 at 7–9. Additions at 3–5, 4–9 and 4–6 therefore overlap a name in part,
  // cover both, or match one exactly.
  const NAMES = '到场的有张三、李四。';
  const [one, other] = [found('张三', 'name_cn', NAMES), found('李四', 'name_cn', NAMES)];
  // Nothing is detected at first, so the addition comes before the findings under it.
  const text = { documentText: NAMES, detectedEntities: [] };

  // Each row has the added text, what is masked with the addition, what is masked after the undo,
  // and the notice. A partly overlapping name is masked beside the addition, while a fully covered
  // one is not listed on its own.
  it.each([
    ['有张', ['有张', '张三', '李四'], ['张三', '李四'], '已撤销补录：“有张”，其中识别到的 1 处仍会脱敏'],
    ['张三、李四', ['张三、李四'], ['张三', '李四'], '已撤销补录：“张三、李四”，其中识别到的 2 处仍会脱敏'],
    ['张三', ['张三', '李四'], ['张三', '李四'], '已撤销补录：“张三”，其中识别到的 1 处仍会脱敏'],
  ])('stays masked after Ctrl+Z (%s)', async (added, during, after, said) => {
    const review = open(text);
    await review.add(added, 'name_cn');
    // The detection arrives only now, under an addition that already exists.
    review.props.detectedEntities = [one, other];
    await nextTick();
    expect(review.masked()).toEqual(during);
    await review.undo();
    expect([review.masked(), review.pane.notice.value]).toEqual([after, said]);
  });

  // Deleting a wider addition uncovers the names within it. Deleting one that says exactly 张三 is a
  // decision about that name too, so it doesn't come back.
  it('is masked when the addition is deleted, also in a later session, unless it says the same', async () => {
    for (const [added, after] of [
      ['张三、李四', ['张三', '李四']],
      ['张三', ['李四']],
    ] as const) {
      const review = open({ ...text, detectedEntities: [one, other] });
      await review.add(added, 'org_name');
      // The draft is taken before the deletion, and this session has no detected matches, so the
      // names underneath must come from the draft itself.
      const later = open({ ...text, initialReviewDraft: review.handle.getReviewDraft() });
      for (const session of [later, review]) {
        session.remove(added);
        expect(session.masked()).toEqual(after);
      }
    }
  });
});

// Three different marks in `meta`, each of which must lead to the same behaviour.
it.each([
  { forceDetected: true },
  { source: 'workspace_correction_force_detect' },
  { ruleTrace: [{ action: 'forceDetect' }] },
])('names within a listed or learned text are masked once that is deleted: %j', async (meta) => {
  const documentText = '到场的有张三、李四。';
  const findings = ['张三、李四', '张三', '李四'].map((name) => found(name, 'name_cn', documentText));
  findings[0].meta = meta as PIIMatch['meta'];
  // As the names in a table's cell are.
  findings[1].meta = { source: 'table_context_ner_docx' };
  const review = open({ documentText, detectedEntities: findings });
  const later = open({ documentText, initialReviewDraft: review.handle.getReviewDraft() });
  // Here the user's own addition with another type replaces the listed text, and the names beneath
  // must survive that as well.
  const retyped = open({ documentText, detectedEntities: findings });
  await retyped.add('张三、李四', 'org_name');
  // The same round in every session: the wide text hides the names, its deletion shows them, and
  // the undo hides them again.
  for (const session of [review, later, retyped]) {
    expect(session.masked()).toEqual(['张三、李四']);
    session.remove('张三、李四');
    expect(session.masked()).toEqual(['张三', '李四']);
    await session.undo();
    expect(session.masked()).toEqual(['张三、李四']);
  }
});

it('Ctrl+Z gives nobody a pseudonym that is somebody else’s by now, and leaves a mode that was chosen since', async () => {
  const { handle, masking, undo, pane } = open({ initialReviewDraft: { enablePseudonymization: true } });
  const tokenOf = (name: string) =>
    masking.pseudonyms.pseudonymEntries.value.get(`name_cn:${name}`)?.currentValue;
  // The pseudonym entries are read right after this, so they have to be settled first.
  masking.settle();
  const first = tokenOf('张三丰');
  // Two changes that can be undone, the mode and then the pseudonym; the draft applied below
  // overrides both.
  masking.rules.value.setMode('selective-pseudo');
  await masking.rules.value.editEntry('name_cn:张三丰', { currentValue: '某甲', locked: true });
  // Both by what is done to all documents.
  const draft = handle.getReviewDraft();
  // Gives 李四 the pseudonym that 张三丰 had at first. Taking back the edit would now give two people
  // the same one.
  const pseudonymEntries = draft.pseudonymEntries.map((entry) =>
    entry.key === 'name_cn:李四' ? { ...entry, currentValue: first ?? '', locked: true } : entry,
  );
  handle.applyReviewDraft({ ...draft, pseudonymEntries, pseudonymStyle: 'custom' });
  const said: string[] = [];
  // Both undos must leave everything alone: the old pseudonym is taken, and the style was chosen
  // later than the mode change.
  for (let times = 0; times < 2; times++) {
    await undo();
    said.push(pane.notice.value);
    expect([tokenOf('张三丰'), tokenOf('李四'), masking.pseudonyms.pseudonymStyle.value]).toEqual([
      '某甲',
      first,
      'custom',
    ]);
  }
  expect(said[0]).toBe('所选内容已有后续修改，未撤销');
});

it('a key deletes only what the user sees, and the next place is shown before it goes too', async () => {
  const review = open();
  const { selection } = review.navigation;
  const [first, second] = review.idsOf('张三');
  // The ids go into the selector unchanged, which `markOf` relies on when it looks for the quoted
  // id.
  vi.stubGlobal('CSS', { escape: String });
  const frame = { top: 0, bottom: 100, left: 0, right: 100 };
  let shown = '';
  // The mark of the shown entity lies at 50–59, inside the frame of 0–100. Any other lies at
  // 900–909, out of sight.
  const markOf = (selector: string) => {
    const top = selector.includes(`"${shown}"`) ? 50 : 900;
    return { getBoundingClientRect: () => ({ ...frame, top, bottom: top + 9 }) };
  };
  const scroller = {
    getBoundingClientRect: () => frame,
    querySelectorAll: (selector: string) => [markOf(selector)],
  };
  // Like a text in a header that no page shows, the last place has no mark.
  const scrollToEntity = vi.fn(async (id: string) => {
    if (id === second || id === first) shown = id;
    return id === shown;
  });
  const scrollToOffset = async () => false;
  review.pane.surface.value = { scrollElement: () => scroller, scrollToEntity, scrollToOffset } as never;
  // Sets the selection without scrolling, so the first place is still out of sight when the first
  // key is pressed.
  selection.setCurrentSelection(first);

  const left: number[] = [];
  for (let press = 0; press < 6; press++) {
    await review.deletion.deleteByKeyboard();
    left.push(review.masked().length);
  }
  // Odd presses only try to bring the place into view and leave the count as it was; even presses
  // delete. Thus 4 stays, falls to 3, stays, falls to 2, stays, and falls to 1. A place without a
  // mark also takes two presses.
  expect(left).toEqual([4, 3, 3, 2, 2, 1]);
});

it('a deletion is taken back beside its notice, for as long as it is the last change', async () => {
  const review = open();
  const { pane, deletion, masking } = review;
  const [first, second] = review.idsOf('张三');
  deletion.markEntitiesAsFP([first], '');
  expect(pane.noticeStatus.value).toMatchObject({ undoLabel: '撤销删除' });
  // Runs the undo that the notice itself offers instead of the general one.
  await pane.noticeStatus.value?.undo?.();
  expect(review.masked()).toHaveLength(4);
  expect(pane.noticeStatus.value).toEqual({ kind: 'success', text: '已撤销删除：“张三”' });

  deletion.markEntitiesAsFP([second], '');
  // Any later change makes the deletion no longer the last one, so the button goes and the text
  // names the key instead.
  masking.setRemoveImages(true);
  expect(pane.noticeStatus.value).toEqual({ kind: 'success', text: '已删除 1 处，可按 Ctrl+Z 撤销' });
});

it('an undo shows a place that it would unmask out of sight, and unmasks it only when asked again', async () => {
  const review = open({ documentId: 'a' });
  vi.stubGlobal('CSS', { escape: String });
  const frame = { top: 0, bottom: 100, left: 0, right: 100 };
  // No marks at all, so every place counts as out of sight.
  const scroller = { getBoundingClientRect: () => frame, querySelectorAll: () => [] };
  const scrollToEntity = vi.fn(async () => true);
  review.pane.surface.value = { scrollElement: () => scroller, scrollToEntity } as never;
  await review.add('王五', 'name_cn');
  // The first place in the list is the broken 王\n五, hence the prefix instead of the whole name.
  const [id] = review.findings.listed.value
    .filter(({ text }) => text.startsWith('王'))
    .map((entity) => entity.id);

  await review.undo();
  // The first undo only scrolls to the place; the addition is still there, as the next line
  // checks.
  expect(scrollToEntity.mock.lastCall).toEqual([id]);
  expect(review.masked()).toContain('王五');
  await review.undo();
  expect(review.masked()).not.toContain('王五');
  expect(review.pane.notice.value).toBe('已撤销补录：“王\n五” 2 处，不再脱敏');

  const takeBack = vi.fn(() => '已撤销');
  const unmasks = review.findings.listed.value.slice(0, 1);
  // A change recorded by hand shows that the rule depends on `unmasks` and not on the kind of
  // change. The document id must match the open review for the undo to find it.
  useReviewHistory().record({ documentIds: ['a'], size: 1, takeBack, unmasks });
  await review.undo();
  expect(takeBack).not.toHaveBeenCalled();
  await review.undo();
  expect(takeBack).toHaveBeenCalledOnce();
});

describe('adding a text everywhere', () => {
  it('asks for several places, and changes nothing when refused', async () => {
    const review = open();
    review.manualAdd.manualTextAddRows.value[0].text = '王五';
    const adding = review.manualAdd.submitManualTextAddDialog();
    // The last detail of the question gives the number of places, again with the broken one
    // counted.
    expect(useConfirmStore().active?.details?.at(-1)?.value).toBe('2处');
    useConfirmStore().cancel();
    await adding;
    expect(review.masked()).not.toContain('王五');
  });

  it('gives a place the type that the user chose, and the pseudonym of that type', async () => {
    const review = open({ initialReviewDraft: { enablePseudonymization: true } });
    await review.add('李四', 'org_name');
    const later = open({ initialReviewDraft: review.handle.getReviewDraft() });
    // Checked in the running review and in one restored from the draft: the place must have one
    // finding and one pseudonym row, both with the chosen type and not the detected one.
    for (const { findings, masking } of [review, later]) {
      masking.settle();
      expect(findings.masked.value.filter(({ text }) => text === '李四')).toMatchObject([
        { type: 'org_name' },
      ]);
      const rows = masking.rules.value.entries.filter(({ normalized }) => normalized === '李四');
      expect(rows).toMatchObject([
        { entityType: 'org_name', currentValue: expect.not.stringContaining('李') },
      ]);
    }
  });

  it('finds it in Markdown through the markup, and takes the selected place however it is written', async () => {
    const documentText = '张三与张**三**签约，A&amp;B公司';
    // The scanned text leaves out the asterisks: its 三 at 4 is the source's 三 at 6. The last piece
    // ends at source 12, so A&amp;B公司 lies outside the map.
    const sourceMap = [
      { scanStart: 0, scanEnd: 4, sourceStart: 0, sourceEnd: 4, exact: true },
      { scanStart: 4, scanEnd: 5, sourceStart: 6, sourceEnd: 7, exact: true },
      { scanStart: 5, scanEnd: 8, sourceStart: 9, sourceEnd: 12, exact: true },
    ];
    const review = open({
      documentKind: 'markdown',
      documentText,
      markdownSourceSidecar: { sourceMap, regions: [], blockers: [] } as never,
      detectedEntities: [],
    });
    await review.add('张三', 'name_cn');
    // The text is as the reader sees it, while 12–21 covers the nine source characters of
    // A&amp;B公司.
    const spot = { text: 'A&B公司', startOffset: 12, endOffset: 21, region: 'table', meta: {} };
    // The second round adds the same place again, which must leave one finding and say that it is
    // already listed.
    for (let times = 0; times < 2; times++) {
      review.selectionAdd.popup.value = { x: 0, y: 0, spot };
      review.selectionAdd.popupType.value = 'org_name';
      await review.selectionAdd.addEverywhere();
    }
    expect(review.findings.masked.value.map(({ text, startOffset }) => [text, startOffset])).toEqual([
      ['张三', 0],
      ['张三', 3],
      ['A&B公司', 12],
    ]);
    expect(review.pane.notice.value).toContain('已在清单中');
    review.navigation.searchFor('与张三签');
    // From 与 at 2 to just after 签 at 9. The span includes the four asterisks that the query lacks.
    expect(review.navigation.search.docSearchHits.value).toEqual([{ start: 2, end: 10 }]);
  });

  it('warns of a text that the document lacks', async () => {
    // With no place to add there is nothing to confirm, and the submission still has to finish.
    await open().add('赵六', '');
    expect(useToastStore().items).toMatchObject([{ title: '未找到可补录内容' }]);
  });
});

it('sorts the occurrences of a text by what covers them, and replaces another finding', () => {
  const review = open({ detectedEntities: [found('张三称', 'org_name'), found('张三', 'contract_amount')] });
  // The three places of 张三 are at 2, under the amount, at 8, inside 张三称, and at 22, covered by
  // nothing.
  review.audit.openEntityTextAuditDialog({ text: '张三', type: 'name_cn' });
  const state = review.audit.entityTextAuditDialog;
  expect(state.value).toMatchObject({
    totalCount: 3,
    sameTypeCount: 0,
    otherTypeMatches: [{}, { entityText: '张三称' }],
    uncoveredMatches: [{}],
  });
  // Replaces 张三称 by 张三 at 8, after which `addAll` adds the uncovered place at 22. That makes two
  // of the same type, and the amount at 2 stays.
  review.audit.replace(state.value.otherTypeMatches[1]);
  review.audit.addAll();
  expect(state.value).toMatchObject({ sameTypeCount: 2, otherTypeMatches: [{}], uncoveredMatches: [] });
});

it('corrects a misread name in all pictures, whose made-up offsets are no conflict', async () => {
  const documentText = '正文\n[图片OCR] 甲方陈大伟\n[图片OCR] 陈大伟签';
  const picture = (path: string, text: string) => ({
    path,
    width: 9,
    height: 9,
    lines: [{ text, bbox: [] }],
  });
  const meta = { region: 'image_ocr', imagePath: 'a.png' };
  // The second picture has the name twice in its line, though the document text has it once there.
  // Its places thus can't all have real text offsets.
  const review = open({
    documentText,
    detectedEntities: [{ ...found('陈大伟', 'name_cn', documentText), meta }],
    ocrImageInfos: [picture('a.png', '甲方陈大伟'), picture('b.png', '陈大伟签，陈大伟')],
  });
  review.corrections.openFor(review.findings.masked.value[0]);
  review.corrections.change({ correctedText: '陈大炜', scope: 'document' });
  await review.corrections.preview();
  // One finding exists in a.png, and the two places in b.png are uncovered. Applying must reach
  // all three.
  expect(review.corrections.form.value?.summary).toMatchObject({ sameEntityCount: 1, uncoveredCount: 2 });
  await review.corrections.apply();
  expect(review.masked()).toEqual(['陈大炜', '陈大炜', '陈大炜']);
  expect(review.findings.conflicts.value).toEqual([]);
  // The corrected texts come from the draft, as the document text still has the misread name.
  expect(open({ documentText, initialReviewDraft: review.handle.getReviewDraft() }).masked()).toEqual(
    review.masked(),
  );
});

it('masks a region of a repeated picture only where no mark on that picture hides it yet', async () => {
  const review = open();
  // Two copies of one picture in the document, so a full addition counts 2.
  const copies = [0, 1].map((imageDomIndex) => ({ imageDomId: `${imageDomIndex}`, imageDomIndex }));
  review.pane.surface.value = { copiesOfPicture: () => copies } as never;
  // Answers how many masks were added, and checks each time that the form was closed, even when
  // there was nothing to add.
  async function masksCopies(width: number, imagePath = 'a.png'): Promise<number> {
    const before = review.masked().length;
    const bbox = { x: 10, y: 10, width, height: 20 };
    const size = { imageWidth: 100, imageHeight: 100 };
    review.corrections.openForRegion({ ...copies[0], ...size, imagePath, bbox, displayRatioBbox: bbox });
    review.corrections.setType('seal');
    const adding = review.corrections.addRepeatedImageRegions();
    if (useConfirmStore().active) useConfirmStore().confirm();
    await adding;
    expect(review.corrections.form.value).toBeNull();
    return review.masked().length - before;
  }
  // The awaits run one after the other. The second region equals the first, and the third, 30
  // wide, lies inside the one that is 40 wide, so neither adds anything.
  expect([await masksCopies(40), await masksCopies(40), await masksCopies(30)]).toEqual([2, 0, 0]);
  expect(review.pane.notice.value).toContain('均已遮盖');
  // A width of 50 reaches beyond the existing mark, and b.png is a different picture, so both add
  // two.
  expect([await masksCopies(50), await masksCopies(40, 'b.png')]).toEqual([2, 2]);
  // Removes all the seal masks, after which they no longer count as hiding the region.
  review.remove('印章');
  expect(await masksCopies(40)).toBe(2);
});

describe('the end of a review', () => {
  it('waits for the detection, and for a word about conflicts', async () => {
    const review = open({
      recognitionComplete: false,
      detectedEntities: [found('张三诉', 'org_name'), found('诉李四')],
    });
    await review.handle.triggerConfirm();
    expect(useToastStore().items).toMatchObject([{ title: '识别检查仍在进行，请完成后再导出' }]);
    review.props.recognitionComplete = true;
    await review.handle.triggerConfirm();
    // The attempt stops at the conflict and counts it, but emits no completion.
    expect([review.completion.exportConflictCount.value, review.countCompletions()]).toEqual([1, 0]);
    review.completion.completeReview({ ignoreConflicts: true });
    expect(review.countCompletions()).toBe(1);
  });

  it('hands out pseudonyms only as they were previewed', async () => {
    const review = open({ initialReviewDraft: { enablePseudonymization: true } });
    review.handle.setPreviewMode(true);
    review.handle.setPreviewMode(false);
    // Added after the preview was closed, so the pseudonym of 王五 has not been seen yet.
    await review.add('王五', 'name_cn');
    await review.handle.triggerConfirm();
    expect(review.countCompletions()).toBe(0);
    // Read between the two confirmations: the first one led to the preview, and the second must
    // hand out exactly what it showed.
    const shown = review.masking.preview.value?.replacements.get(review.idsOf('王五')[0]);
    await review.handle.triggerConfirm();
    expect(review.countCompletions()).toBe(1);
    expect(review.handle.getReviewDraft().pseudonymEntries).toContainEqual(
      expect.objectContaining({ key: 'name_cn:王五', currentValue: shown?.text }),
    );
  });

  it('asks for another look only at what was not changed in the preview itself', async () => {
    const review = open();
    review.handle.setPreviewMode(true);
    const { setMode, editEntry } = review.masking.rules.value;
    setMode('custom-pseudo');
    await editEntry('name_cn:张三', { currentValue: '【甲】', locked: true });
    // One confirmation is enough, as both changes were made with the preview open.
    await review.handle.triggerConfirm();
    expect(review.countCompletions()).toBe(1);

    // This finding comes from outside the preview. The edit of 张三 after it must not pass for a
    // look at the new one.
    review.props.detectedEntities = [...review.props.detectedEntities, found('王五')];
    await nextTick();
    await editEntry('name_cn:张三', { currentValue: '【乙】', locked: true });
    await review.handle.triggerConfirm();
    expect(review.countCompletions()).toBe(1);
    await review.handle.triggerConfirm();
    expect(review.countCompletions()).toBe(2);
  });
});

it('leaves as its preview showed it last, which the first time has pseudonyms', async () => {
  const { handle, masking, countCompletions } = open();
  // One visit to the preview, with an optional change made while it is open; answers with the
  // draft left behind.
  const looks = (act = () => {}) => {
    handle.setPreviewMode(true, { applyEntryDefaults: true });
    act();
    handle.setPreviewMode(false);
    return handle.getReviewDraft();
  };
  expect(looks()).toMatchObject({ enablePseudonymization: true, pseudonymStyle: 'selective' });
  await handle.triggerConfirm();
  expect(countCompletions()).toBe(1);
  // The defaults are asked for on every visit, yet the next one must keep this choice instead of
  // bringing the pseudonyms back.
  looks(() => masking.rules.value.setMode('full-star'));
  expect(looks()).toMatchObject({ enablePseudonymization: false, exportMaskingMode: 'full' });
});

it('shows a mere word in the preview as the export leaves it', async () => {
  const documentText = '经办：高兴\n我们很高兴，高兴到场';
  const name = found('高兴', 'name_cn', documentText);
  // 高兴 stands at 3 as a name, at 9–11 within 很高兴 as a mere word, and at 12 as the name again.
  const word = { start: documentText.indexOf('很高兴') + 1, end: documentText.indexOf('很高兴') + 3 };
  const { handle, masking } = open({
    documentText,
    detectedEntities: [{ ...name, meta: { documentOccurrenceReconciled: true } }],
    findMereWords: async () => [word],
  });
  handle.setPreviewMode(true);
  const echoes = () => masking.preview.value?.echoes?.map(({ startOffset }) => startOffset);
  // Polled because `findMereWords` answers asynchronously. What remains is the place at 12; the
  // one at 9 is left as a word.
  await expect.poll(echoes).toEqual([documentText.lastIndexOf('高兴')]);
});

it('the search finds in the preview what it shows there, and what was missed', () => {
  const { handle, navigation, masked } = open({ detectedEntities: [found('张三丰'), found('李四')] });
  // Hits are offsets into the source even in the preview, so slicing `TEXT` gives the original
  // words and not their replacements.
  const hitsOf = (query: string) => {
    navigation.searchFor(query);
    const { docSearchHits, docSearchInCount } = navigation.search;
    return [docSearchHits.value.map(({ start, end }) => TEXT.slice(start, end)), docSearchInCount.value];
  };
  // The order follows the text, not the detection, which named 张三丰 first.
  expect(masked()).toEqual(['李四', '张三丰']);
  // The third hit lies within 张三丰 and is the one counted as inside a finding.
  expect(hitsOf('张三')).toEqual([['张三', '张三', '张三'], 1]);
  handle.setPreviewMode(true);
  // 张三丰 now shows as masked, so the two uncovered places of 张三 are left.
  expect(hitsOf('张三')).toEqual([['张三', '张三'], 0]);
  expect(hitsOf('李四')).toEqual([[], 0]);
  expect(hitsOf('李*')).toEqual([['李四'], 1]);
  // A query may run across a replacement and its surroundings. The hit then covers the whole
  // original name, but doesn't count as inside a finding.
  expect(hitsOf('场，张**不')).toEqual([['场，张三丰不'], 0]);
});

it('the search finds a text as the list shows it, and nothing that only the reader wrote', () => {
  const documentText = '（2023）京01民初1号\n[脚注 2] 见第2页';
  const { navigation } = open({ documentText, detectedEntities: [] });
  const startsOf = (query: string) => {
    navigation.searchFor(query);
    return navigation.search.docSearchHits.value.map(({ start }) => start);
  };
  // Half-width brackets in the query match the full-width ones in the text.
  expect(startsOf('(2023)京01民初1号')).toEqual([0]);
  // The 2 in the footnote label at 18 is not a hit, while those at 1, 3 and 23 are.
  expect(startsOf('2')).toEqual([1, 3, documentText.lastIndexOf('2')]);
});
