// What a review gives its sidebar, with what each choice of the user there does.

import type { NamePartTest } from '#shared/entities/name-parts.ts';
import type { MaskStyle, PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';
import type { TreeEntity } from '../components/sidebar/entity-tree.ts';
import type { ImageOcrRow } from '../components/sidebar/image-ocr-rows.ts';
import type { SidebarDeleteRequest } from '../components/sidebar/sidebar-deletion.ts';
import type { PseudonymEntryPatch, PseudonymPanelEntry } from '../model/pseudonyms/pseudonym-entry.ts';
import type { PreviewRuleMode } from '../model/pseudonyms/use-pseudonym-entries.ts';
import type { TypedText } from './view-contract.ts';

export interface FindingsList {
  /** A changed one is a new object. */
  entities: readonly TreeEntity[];
  selectedId?: string | null;
  /** Whose findings they are. */
  documentKey: unknown;
  preserveOccurrenceOrder?: boolean;
  /** Until all has been searched, an empty list means nothing. */
  isUnfinished: boolean;
  /** There were others, which the user has deleted. */
  hasDeleted: boolean;
  /** The offer to read the text inside pictures. */
  imageOcr?: { row: ImageOcrRow | null; start(): void };
  /** Of a document whose pictures an export can leave out. */
  images?: { areRemoved: boolean; remove(on: boolean): void };
  select(id: string): void;
  /** Why nothing can be deleted now. */
  removalBlockedBy?: string;
  remove(request: SidebarDeleteRequest): void;
  searchFor(text: string): void;
  inspect(wanted: TypedText): void;
  /** Shows a short message. */
  tell(text: string): void;
}

/** How the preview replaces the findings. */
export interface PreviewRules {
  mode: PreviewRuleMode;
  entries: readonly PseudonymPanelEntry[];
  isNamePart: NamePartTest;
  allowAmountFuzz?: boolean;
  /** Of pages, on which masks are painted. */
  masks?: { style: MaskStyle; setStyle(style?: MaskStyle): void };
  setMode(mode: PreviewRuleMode): void;
  editEntry(key: string, patch: PseudonymEntryPatch): unknown;
  setTypeAction(type: string, action: PseudonymTypeAction): void;
  resetAll(): void;
  merge(keys: string[], token: string): unknown;
  deleteKeys(keys: string[]): unknown;
  leave(): void;
}
