// A page objects to being left, always. So every way out of it comes by here: the user closes the window, a
// script loads another address, or we do. The browser asks the same question each time; what it has said just
// before tells them apart.
import { reportRequest } from '../request-filter.ts';
import type { PageSession } from './browser.ts';
import type { BrowserEvent } from './devtools-pipe.ts';

export interface LeaveGuardOptions {
  /** Whether an address belongs to the application; a window never leaves for any other. */
  isOurs(address: string): boolean;
  /** Whether the page may go to an address of ours. */
  mayNavigate(address: string): boolean;
  onClose(): void;
}

export class LeaveGuard {
  #options: LeaveGuardOptions;
  /** We load something else ourselves. */
  #isExpected = false;
  /** Where the page wants to go, until that is decided. */
  #wantedAddress: string | undefined;

  constructor(options: LeaveGuardOptions) {
    this.#options = options;
  }

  /** Whether the next time that the page is left is our own doing; until a page has loaded. */
  expect(isExpected = true): void {
    this.#isExpected = isExpected;
  }

  handle(event: BrowserEvent, session: PageSession): void {
    switch (event.method) {
      case 'Page.frameRequestedNavigation':
      case 'Page.frameStartedNavigating':
        if (event.params.frameId === session.targetId) this.#wantedAddress = event.params.url;
        break;
      case 'Page.frameNavigated':
        if (!event.params.frame.parentId) this.#wantedAddress = undefined;
        break;
      case 'Page.frameClearedScheduledNavigation':
      case 'Page.frameStoppedLoading':
        this.#wantedAddress = undefined;
        break;
      case 'Page.loadEventFired':
        this.#isExpected = false;
        break;
      case 'Page.javascriptDialogOpening':
        if (event.params.type === 'beforeunload') this.#answer(session);
        break;
      case 'Fetch.requestPaused':
        this.#decideDocument(event.params, session);
        break;
    }
  }

  #answer(session: PageSession): void {
    const address = this.#wantedAddress;
    this.#wantedAddress = undefined;
    const isClosing = !this.#isExpected && address === undefined;
    const accept = this.#isExpected || (address !== undefined && this.#mayGoTo(address));
    void session.send('Page.handleJavaScriptDialog', { accept }).catch(() => undefined);
    if (isClosing) this.#options.onClose();
  }

  #mayGoTo(address: string): boolean {
    if (this.#options.isOurs(address)) return this.#options.mayNavigate(address);
    reportRequest({ url: address, method: 'GET', resourceType: 'document' });
    return false;
  }

  /** A page that nobody has used yet can't object; its documents still come from us only. */
  #decideDocument(
    { requestId, request: { url, method } }: { requestId: string; request: { url: string; method: string } },
    session: PageSession,
  ): void {
    const isOurs = this.#options.isOurs(url);
    if (!isOurs) reportRequest({ url, method, resourceType: 'document' });
    const answer = isOurs
      ? session.send('Fetch.continueRequest', { requestId })
      : session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    void answer.catch(() => undefined);
  }
}
