// What several tests do on the page of a running application, as the workbench does it.
import type { Page } from 'puppeteer-core';
import type { DesensitizationProgressEvent, PageProcessedEvent } from '#bridge/contract/detection.ts';
import type { SourceRef } from '#bridge/contract/sources.ts';
import type { WorkspaceSnapshot } from '#shared/workspace/snapshot.ts';

interface DetectionEvents {
  progress: DesensitizationProgressEvent[];
  pages: PageProcessedEvent[];
}

export async function registerFile(page: Page, filePath: string): Promise<SourceRef> {
  const answer = await page.evaluate(
    (path) => window.pelno!.desensitization.registerSource({ filePath: path }),
    filePath,
  );
  if (!answer.success) throw new Error(answer.error);
  return answer.sourceRef;
}

/** Keeps what the back end reports from now on; the answer reads the events of one request. */
export async function recordEvents(page: Page): Promise<(requestId: string) => Promise<DetectionEvents>> {
  await page.evaluate(() => {
    const events: DetectionEvents = { progress: [], pages: [] };
    Object.assign(globalThis, { events });
    window.pelno!.desensitization.onProgress((_event, payload) => events.progress.push(payload));
    window.pelno!.desensitization.onPageProcessed((_event, payload) => events.pages.push(payload));
  });
  return (requestId) =>
    page.evaluate((id) => {
      const { events } = globalThis as unknown as { events: DetectionEvents };
      const isOwn = (event: { requestId?: string }) => event.requestId === id;
      return { progress: events.progress.filter(isOwn), pages: events.pages.filter(isOwn) };
    }, requestId);
}

/** The review as it would come back from a crash now. */
export function recoverableReview(page: Page): Promise<WorkspaceSnapshot | undefined> {
  return page.evaluate(async () => {
    const { workspace } = window.pelno!;
    const listed = await workspace.listRecoveries();
    const projectId = (listed.success && listed.data[0]?.projectId) || '';
    const opened = await workspace.openRecovery({ projectId });
    return opened.success ? opened.data.snapshot : undefined;
  });
}

/** Drops a file or folder on the page, as the user does with the mouse. */
export async function dropOnPage(page: Page, path: string, place = { x: 300, y: 300 }): Promise<void> {
  const session = await page.createCDPSession();
  const data = { items: [], files: [path], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, ...place, data });
  }
  await session.detach();
}
