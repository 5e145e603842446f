// What the browser does for us inside a page.
import type { PageSession } from './browser.ts';

/** Runs a line of script in the page, as if the user had caused it. */
export async function evaluate(session: PageSession, expression: string): Promise<unknown> {
  const options = { expression, userGesture: true, returnByValue: true, awaitPromise: true };
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', options);
  if (exceptionDetails) {
    throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  }
  return result.value;
}

/** Makes a page believe that the user looks at it: then it goes on at full speed, and may use the clipboard. */
export class PageAttention {
  #holders = 0;

  async hold(session: PageSession): Promise<void> {
    this.#holders += 1;
    await this.#tell(session);
  }

  async release(session: PageSession): Promise<void> {
    this.#holders -= 1;
    await this.#tell(session);
  }

  async #tell(session: PageSession): Promise<void> {
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: this.#holders > 0 });
  }
}

/** For the clipboard the browser wants to be asked, too. */
export async function evaluateWithClipboard(
  session: PageSession,
  attention: PageAttention,
  expression: string,
): Promise<unknown> {
  const origin = (await evaluate(session, 'location.origin')) as string;
  await session.send('Browser.grantPermissions', {
    origin,
    permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
  });
  await attention.hold(session);
  try {
    return await evaluate(session, expression);
  } finally {
    await attention.release(session);
  }
}

/** Where a file that the page was given lies. The browser says so, and it doesn't invent files. */
export async function pathOfFile(session: PageSession, number: number): Promise<string | null> {
  const expression = `globalThis[Symbol.for('desktop-line')]?.files.get(${Number(number)})`;
  const { objectId } = (await session.send('Runtime.evaluate', { expression })).result;
  if (!objectId) return null;
  const { path } = await session.send('DOM.getFileInfo', { objectId });
  await session.send('Runtime.releaseObject', { objectId });
  return path || null;
}
