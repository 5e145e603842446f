// The windows whose page may use the channels of this folder. Only a window's main frame has a line to us.
import { sendToPage } from '#main/base/channels.ts';
import type { AuthSessions } from '#main/service/auth/auth-sessions.ts';
import type { AppPage, DesktopWindow } from '#platform/types.ts';
import type { AiCollabJobState } from '#shared/aicollab/job-states.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';

const NEEDS_USER: ReadonlySet<AiCollabJobState> = new Set([
  'waiting_for_session_authorization',
  'waiting_for_user_file_selection',
  'waiting_for_human_review',
  'waiting_for_task_selection',
  'waiting_for_restore_approval',
  'restoring',
  'restore_failed',
  'failed',
]);

function bringForward(window: DesktopWindow): void {
  if (window.isMinimized) window.restore();
  if (!window.isVisible) window.show();
  window.focus();
}

export class MainWindows {
  readonly #windows = new Set<DesktopWindow>();
  readonly #sessions: Pick<AuthSessions, 'revokeWindowSessionTokens'>;
  #lastJob: AiCollabJobView | undefined;

  constructor(sessions: Pick<AuthSessions, 'revokeWindowSessionTokens'>) {
    this.#sessions = sessions;
  }

  bind(window: DesktopWindow): void {
    this.#windows.add(window);
    window.on('closed', () => {
      this.#windows.delete(window);
      this.#sessions.revokeWindowSessionTokens(window.page.id);
    });
  }

  has(page: AppPage): boolean {
    return this.#windows.has(page.window);
  }

  /** A page that doesn't listen yet takes the job later. */
  announce(job: AiCollabJobView): void {
    this.#lastJob = job;
    const [window] = this.#windows;
    if (!window) return;
    // The user may be typing in the assistant's window: only what waits for him here may take it from him.
    if (NEEDS_USER.has(job.status)) bringForward(window);
    sendToPage(window.page, 'ai-collab:open-job', job);
  }

  askPassword(): void {
    const [window] = this.#windows;
    if (!window) return;
    bringForward(window);
    sendToPage(window.page, 'ai-collab:password-needed', null);
  }

  takeLastJob(): AiCollabJobView | undefined {
    const job = this.#lastJob;
    this.#lastJob = undefined;
    return job;
  }
}
