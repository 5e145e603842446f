// Adding marks for a selection or a typed text, and deleting them.
import { computed, ref, shallowRef, watch } from 'vue';
import type { ToolbarStatusResult } from '#renderer/review/components/toolbar/toolbar-types.ts';
import { typeOfAddedText, typeOptionsForText } from '#renderer/review/model/type-guess.ts';
import { useManualEntityAdd } from '#renderer/review/model/units/manual-entity-add.ts';
import { deletedText } from '#renderer/review/screen/undo-texts.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { ENTITY_TYPE_OPTIONS, isTextType } from '#shared/entities/entity-type.ts';
import { anyRangeIntersectsRange } from '#shared/tables/cell-ranges.ts';
import { cellsInScope } from '#shared/tables/cell-search.ts';
import { isLiveMark, type TableEntity } from '#shared/tables/table-entities.ts';
import { type CellAddress, type SheetCell, TEXT_SHEET } from '#shared/tables/workbook.ts';
import { typeOfCells } from '../draft/cell-type.ts';
import { withoutMarks } from '../draft/entry-edits.ts';
import { areaOf, type MarkPlace, manualMark, mergeExcelMarks } from '../draft/marks.ts';
import { occurrencePlaces, picturePlaces, textPlace } from '../draft/new-marks.ts';
import { cellRangeAt, rangeText } from '../grid/selection.ts';
import { type Operations, scopeText } from './operations.ts';
import type { Selecting } from './selecting.ts';
import type { SheetDraft } from './sheet-draft.ts';
import type { VisibleCells } from './visible-cells.ts';

const PICTURE_OPTION = { value: 'image', label: '图片' };
const LISTED_PICTURE_MARKS = 20;
/** So many of the selected cells tell their type. */
const SAMPLE_CELLS = 50;
const NOTICE_MS = 5000;
const COMMITTED = { committed: true };
const CHANGING: ToolbarStatusResult = { kind: 'loading', text: '正在更新标记…' };

const isOnTextSheet = ({ sheetId }: CellAddress) => sheetId === TEXT_SHEET.id;

export function useMarking(
  state: SheetDraft,
  visible: VisibleCells,
  selecting: Selecting,
  operations: Operations,
) {
  const { sheet } = state;
  const { textSelection } = selecting;
  const { main, processingScope } = operations;
  const toast = useToastStore();
  const confirm = useConfirmStore();
  const type = ref('name_cn');
  const notice = shallowRef<ToolbarStatusResult | null>(null);

  const typeOptions = computed((): readonly { value: string; label: string }[] => {
    if (textSelection.value) return typeOptionsForText(textSelection.value.text, ENTITY_TYPE_OPTIONS);
    return state.book.value.sourceFormat === 'csv'
      ? ENTITY_TYPE_OPTIONS
      : [...ENTITY_TYPE_OPTIONS, PICTURE_OPTION];
  });
  const selectionText = computed(
    () => textSelection.value?.text ?? selecting.ranges.value.map(rangeText).join('、'),
  );

  const status = computed(() => (state.isChanging.value ? CHANGING : notice.value));

  function tell(text: string, canUndo = true): void {
    notice.value = { kind: 'success', text, ...(canUndo && { undo }) };
  }

  async function store(places: readonly MarkPlace[]): Promise<void> {
    let [added, covered] = [0, 0];
    await state.edit((before) => {
      const marks = places.map((place) => manualMark(before, place));
      const merged = mergeExcelMarks(before, marks);
      [added, covered] = [merged.added, merged.covered];
      return { ...before, entities: merged.entities };
    });
    const replaced = covered > 0 ? `原有的 ${covered} 处标记已被覆盖。` : '';
    // After a narrowing, "added" alone would sound like the whole workbook.
    const scope = processingScope.value
      ? `仅处理了：${scopeText(state.book.value, processingScope.value)}。`
      : '';
    tell(
      added > 0 ? `已新增 ${added} 处标记。${replaced}${scope}` : '所选内容已有相同标记，本次未重复添加。',
      added > 0,
    );
  }

  /** The menu goes without stopping the operation that it started. */
  function finish() {
    selecting.menu.value = null;
    selecting.collapse();
    return COMMITTED;
  }

  async function cellsIn(ranges: Selecting['ranges']['value'], signal: AbortSignal): Promise<SheetCell[]> {
    const found = await operations.readTableCells({ sheetId: sheet.value.id, ranges }, signal, main.progress);
    return Array.from(cellsInScope(found), ({ cell }) => cell).filter(({ text }) => text.trim());
  }

  async function confirmsPictures(places: MarkPlace[], signal: AbortSignal): Promise<boolean> {
    const covered = await cellsIn(places.map(areaOf), signal);
    const details = places.slice(0, LISTED_PICTURE_MARKS).map((place) => ({
      label: `${sheet.value.name}!${place.cellRef}`,
      value: `${place.imageIds?.length} 张图片，覆盖 ${rangeText(areaOf(place))}`,
    }));
    const description = `共 ${places.length} 个目标，覆盖 ${covered.length} 个含文字、数值或公式的单元格。确认整格替换？`;
    selecting.menu.value = null;
    return (
      (await confirm.open({ title: '标记图片', description, details, confirmText: '整格替换' })) === true
    );
  }

  async function selectedPlaces(signal: AbortSignal): Promise<MarkPlace[]> {
    const [span, chosenType, { id }] = [textSelection.value, type.value, sheet.value];
    if (span) return [textPlace(id, span.cell, chosenType, span.start, span.end)];
    // A narrowed range has all columns: it limits the selection, and must not take its place.
    const [limit] = processingScope.value?.ranges ?? [{ r1: 0, r2: Number.POSITIVE_INFINITY }];
    const ranges = selecting.ranges.value
      .map((range) => ({ ...range, r1: Math.max(range.r1, limit.r1), r2: Math.min(range.r2, limit.r2) }))
      .filter(({ r1, r2 }) => r1 <= r2);
    if (chosenType === 'image') {
      const { places, skipped } = picturePlaces(sheet.value, ranges, selecting.isExcluded);
      if (skipped > 0 && places.length > 0)
        toast.warning(`已跳过 ${skipped} 张暂不支持的图片，请在原表格中处理。`);
      return places;
    }
    const cells = await cellsIn(ranges, signal);
    return cells
      .filter(({ row, col }) => !selecting.isExcluded(row, col))
      .map((cell) => textPlace(id, cell, chosenType));
  }

  /** Whoever clicks the name in a picture marks it as a name, and would take the picture for one that can't be masked. */
  function nothingToMark(): string {
    const { places } = picturePlaces(sheet.value, selecting.ranges.value, selecting.isExcluded);
    return type.value !== 'image' && places.length > 0
      ? '选区内只有图片。如需遮盖，请将类型改为“图片”后再添加。'
      : '选区内没有可处理目标；空白格或未支持图片已跳过。';
  }

  const addSelection = () =>
    main.execute('selection', '补录', selectionText.value, async (signal) => {
      const places = await selectedPlaces(signal);
      if (signal.aborted) return;
      if (places.length === 0) return void toast.warning(nothingToMark());
      if (places[0].target === 'image' && !(await confirmsPictures(places, signal))) return;
      await store(places);
      return finish();
    });

  /** Whether any of the texts was found. */
  async function addTexts(scope: string, name: string, rows: readonly TypedText[]): Promise<boolean> {
    const wanted = rows.map(({ text, type }) => ({ text: text.trim(), type })).filter(({ text }) => text);
    const texts = wanted.map(({ text }) => text);
    let isFound = false;
    await main.execute(scope, name, texts.join('\n'), async (signal) => {
      const book = await operations.readTableCells(
        { ...processingScope.value, texts },
        signal,
        main.progress,
      );
      const { places, masked } = occurrencePlaces(book, wanted, state.entities.value);
      isFound = places.length + masked > 0;
      if (!isFound) {
        main.state.text = '当前范围未找到与输入文字一致的内容，请核对文字或检查范围。';
        return;
      }
      await store(places);
      manual.manualTextAddDialogVisible.value = false;
      return finish();
    });
    return isFound;
  }

  const addSelectedTextEverywhere = () =>
    addTexts('selection', '全文添加', [{ text: selectionText.value, type: type.value }]);

  // The rows go together, as one operation and one step of the undo.
  const manual = useManualEntityAdd({
    addText: (row) => addTexts('manual', '补录', [row]),
    closeMenus: selecting.closeMenu,
  });
  const submitManualRows = () =>
    manual.hasManualTextAddContent.value && addTexts('manual', '补录', manual.manualTextAddRows.value);

  function openManualDialog(text = textSelection.value?.text ?? ''): void {
    operations.startAfresh();
    manual.openManualTextAddDialog();
    const [row] = manual.manualTextAddRows.value;
    row.text = text;
    manual.handleManualTextRowInput(row);
  }

  function closeManualDialog(): void {
    main.cancel();
    main.clear();
    manual.closeManualTextAddDialog();
  }

  async function deleteMarks(marks: readonly { id: string }[], everywhere = false): Promise<void> {
    const ids = marks.map(({ id }) => id);
    let gone: TableEntity[] = [];
    selecting.closeMenu();
    await state.edit((before) => {
      const next = withoutMarks(before, ids, everywhere);
      gone = before.entities.filter((mark, index) => isLiveMark(mark) && mark !== next.entities[index]);
      return gone.length > 0 ? next : before;
    });
    if (gone.length === 0) return;
    tell(deletedText(gone.length));
    const besideCells = new Set(gone.filter(isOnTextSheet).map(({ text }) => text));
    if (besideCells.size === 0 || !state.liveMarks.value.some(({ text }) => besideCells.has(text))) return;
    toast.warning('此处导出时仍会脱敏', {
      description: '单元格以外的文字无法单独保留。如需保留，请删除相同内容的全部标记。',
    });
  }

  async function undo(): Promise<void> {
    const { text, shownId, unseen } = await state.undo(selecting.isInSight);
    if (unseen) selecting.locate(unseen, false);
    else if (!state.isPreview.value) selecting.selectMark(shownId);
    tell(text, false);
  }

  function selectedSample(): SheetCell[] {
    const sample: SheetCell[] = [];
    for (const cell of visible.cells.value.values()) {
      if (!anyRangeIntersectsRange(selecting.ranges.value, cellRangeAt(cell.row, cell.col))) continue;
      if (sample.push(cell) === SAMPLE_CELLS) break;
    }
    return sample;
  }

  watch(selecting.menu, (menu) => {
    if (menu?.kind !== 'selection' || textSelection.value) return;
    type.value = typeOfCells(selectedSample()) ?? type.value;
  });
  watch(textSelection, (span) => {
    if (!span) return;
    const guess = typeOfAddedText(span.text);
    type.value = isTextType(guess) ? guess : 'other';
  });
  watch(notice, (_, __, onCleanup) => {
    const timer = setTimeout(() => (notice.value = null), NOTICE_MS);
    onCleanup(() => clearTimeout(timer));
  });

  return {
    ...{ type, typeOptions, selectionText, status, manual, tell, undo, deleteMarks },
    ...{ addSelection, addSelectedTextEverywhere, openManualDialog, closeManualDialog, submitManualRows },
  };
}

export type Marking = ReturnType<typeof useMarking>;
