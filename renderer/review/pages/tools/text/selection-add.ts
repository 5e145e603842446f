// The menu at a text that the user selected, or that the project found uncovered.
import { ref, shallowRef } from 'vue';
import { unhideEntityByType } from '#renderer/review/model/decisions/type-visibility.ts';
import { textGroupKey } from '#renderer/review/model/entities/entity-identity.ts';
import { typeOfAddedText } from '#renderer/review/model/type-guess.ts';
import { pageBoxesOf } from '#renderer/review/pages/geometry/entity-boxes.ts';
import type { SelectedText, TextPlace } from '#renderer/review/pages/surface-contract.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { type EntityType, normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { PlacedBox } from '#shared/geometry/boxes.ts';
import { manualEntity } from '../manual-entity.ts';
import { readRegion } from '../read-region.ts';
import type { ToolContext } from '../tool-context.ts';
import { looksGarbled } from './garbled-selection.ts';
import { classifyOccurrenceCover } from './occurrences.ts';
import type { TextAdd } from './text-add.ts';
import type { TextFinder } from './text-finder.ts';

const SHORTEST_SELECTION = 2;
const MENU_GAP = 10;

interface Candidate extends SelectedText {
  /** A deleted finding that stood there. */
  deletedId?: string;
}

interface SelectionPopup extends Candidate {
  x: number;
  y: number;
  /** The text whose uncovered places the user is being led through. */
  missed?: TypedText;
}

interface Needs {
  finder: TextFinder;
  textAdd: TextAdd;
  ocrPages(): readonly number[];
}

const placeKey = (text: string, [{ pageNumber, x, y }]: readonly PlacedBox[]) =>
  [text, pageNumber, Math.round(x), Math.round(y)].join('|');

export function useSelectionAdd(
  { props, emit, findings, surface, blockedBy, notify, select }: ToolContext,
  { finder, textAdd, ocrPages }: Needs,
) {
  const toast = useToastStore();
  const popup = shallowRef<SelectionPopup | null>(null);
  const popupType = ref<EntityType>('name_cn');
  /** Candidates that the user has answered. */
  const passed = new Set<string>();
  let opening = 0;

  function cancelSelection(): void {
    opening++;
    if (popup.value) window.getSelection()?.removeAllRanges();
    popup.value = null;
  }

  /** The file's own text may say something else than its page shows. */
  async function rereadGarbledSelection({ text, source, boxes }: SelectedText): Promise<string> {
    const isOverPicture =
      source === 'text' && boxes.some(({ pageNumber }) => ocrPages().includes(pageNumber));
    if (!isOverPicture && !looksGarbled(text)) return text;
    const metrics = (await surface.value?.measurePages()) ?? {};
    const readings = await Promise.all(
      boxes.map((box) => metrics[box.pageNumber] && readRegion(props, box, metrics[box.pageNumber])),
    );
    return (
      readings
        .map((reading) => reading?.trim() ?? '')
        .join('')
        .replace(/\s+/g, ' ') || text
    );
  }

  async function onTextSelected(
    selected: SelectedText,
    { clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>,
  ) {
    const turn = ++opening;
    popup.value = null;
    if (blockedBy.value || selected.text.length < SHORTEST_SELECTION || selected.boxes.length === 0) return;
    const text = await rereadGarbledSelection(selected);
    if (turn !== opening) return;
    popupType.value = typeOfAddedText(text);
    popup.value = { ...selected, text, x: clientX + MENU_GAP, y: clientY + MENU_GAP };
  }

  /** Closes the menu and answers with what it stood for. */
  function take(): (SelectionPopup & TypedText) | null {
    const taken = popup.value && { ...popup.value, type: popupType.value };
    if (taken?.missed) passed.add(placeKey(taken.text, taken.boxes));
    cancelSelection();
    return taken;
  }

  async function addSelectionHere(): Promise<void> {
    const taken = take();
    if (!taken) return;
    const deleted = findings.entities.value.find(({ id }) => id === taken.deletedId);
    const textSource = taken.source === 'ocr' ? 'pdf_image_ocr' : 'pdf_native_text';
    if (deleted) findings.replace([unhideEntityByType(deleted)]);
    const added =
      deleted ?? findings.add([manualEntity(taken, taken.boxes, { rangeAdjusted: true, textSource })]).at(0);
    if (added) select(added.id);
    else notify(`“${taken.text}”已在清单中，未新增敏感信息`);
    if (taken.missed) await showProjectMissedCandidate(taken.missed);
  }

  async function addEverywhere(): Promise<void> {
    const taken = take();
    if (taken) await textAdd.confirmBatchAdd({ text: taken.text, type: taken.type });
  }

  function addInProject(): void {
    const taken = take();
    if (taken) emit('project-add-entity', { text: taken.text, type: taken.type });
  }

  async function openAt(place: Candidate, missed?: TypedText): Promise<boolean> {
    const turn = ++opening;
    await surface.value?.scrollToBox(place.boxes[0]);
    const rect = surface.value?.clientRectOf(place.boxes[0]);
    if (!rect || turn !== opening) return false;
    popupType.value = missed ? normalizeEntityType(missed.type) : typeOfAddedText(place.text);
    popup.value = { ...place, x: rect.left, y: rect.bottom + MENU_GAP, missed };
    return true;
  }

  /** Places where the user deleted it come before those where it was never found. */
  async function locateMissedCandidate(wanted: TypedText): Promise<Candidate | undefined> {
    const metrics = (await surface.value?.measurePages()) ?? {};
    const coverage = await finder.coverage();
    const isOpen = (place: TextPlace) =>
      place.boxes.length > 0 &&
      !passed.has(placeKey(wanted.text, place.boxes)) &&
      !classifyOccurrenceCover(place, wanted, coverage);
    const key = textGroupKey(wanted.type, wanted.text);
    const deleted = findings.kept.value
      .filter((entity) => entity.deleted && textGroupKey(entity.type, entity.text) === key)
      .map((entity) => {
        const boxes = pageBoxesOf(entity, metrics);
        return { boxes, pageNumber: boxes[0]?.pageNumber, source: 'text' as const, deletedId: entity.id };
      });
    const place =
      deleted.find(isOpen) ?? (await finder.collectTextOccurrences(wanted)).occurrences.find(isOpen);
    return place && { ...place, text: wanted.text };
  }

  async function showProjectMissedCandidate(wanted: TypedText): Promise<boolean> {
    cancelSelection();
    if (blockedBy.value || !wanted.text.trim()) return false;
    const turn = opening;
    const candidate = await locateMissedCandidate(wanted).catch(
      () => void toast.error('全文检查失败，请关闭后重试'),
    );
    return !!candidate && turn === opening && openAt(candidate, wanted);
  }

  async function ignoreMissedCandidate(): Promise<void> {
    const taken = take();
    if (taken?.missed) await showProjectMissedCandidate(taken.missed);
  }

  return {
    popup,
    popupType,
    cancelSelection,
    onTextSelected,
    openAt,
    addSelectionHere,
    addEverywhere,
    addInProject,
    showProjectMissedCandidate,
    ignoreMissedCandidate,
  };
}
