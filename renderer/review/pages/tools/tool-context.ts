// What every tool needs of the screen that it works in.
import type { Ref } from 'vue';
import type { PageReviewEmit, PageReviewProps } from '../page-review-contract.ts';
import type { PageSurfaceHandle } from '../surface-contract.ts';
import type { PageFindings } from '../units/findings.ts';

export interface ToolContext {
  props: PageReviewProps;
  emit: PageReviewEmit;
  findings: PageFindings;
  surface: Readonly<Ref<PageSurfaceHandle | null | undefined>>;
  deletedPageNumbers: Readonly<Ref<readonly number[]>>;
  /** Why nothing can be added now. */
  blockedBy: Readonly<Ref<string>>;
  /** Shows a success in the toolbar's status line. */
  notify(text: string): void;
  select(entityId: string): void;
}
