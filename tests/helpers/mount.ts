// Shows one component in Chromium, with the page's styles, fresh stores and the real bridge object, behind which
// the test plays the back end. A test file has one browser; each mount has a page that ends with its test.
import type { Browser, JSHandle, Page } from 'puppeteer-core';
import { afterAll, onTestFinished } from 'vitest';
import type {
  EventChannel,
  EventPayload,
  MessageChannel,
  RequestAnswer,
  RequestArgs,
  RequestChannel,
} from '#bridge/contract.ts';
import { openBrowser, openPage } from './patient-browser.ts';
import { fromParcel, type Parcel, toParcel } from './stage/parcel.ts';

/** The smallest window in which every screen has to work. */
const VIEWPORT = { width: 1100, height: 700 };

export type Answers = {
  [Channel in RequestChannel]?: (
    ...args: RequestArgs<Channel>
  ) => RequestAnswer<Channel> | Promise<RequestAnswer<Channel>>;
};

export interface MountOptions {
  /** Data only: functions do not reach the browser. */
  props?: Record<string, unknown>;
  /** HTML by the name of the slot. */
  slots?: Record<string, string>;
  /** What stands behind `window.pelno` and `window.ipc`. A request without an answer here is rejected. */
  answers?: Answers;
  /** Who draws the title bar. */
  frame?: 'system' | 'page';
  /** false: the component waits for `show`, so that the test can first fill a store or set the focus. */
  isShown?: boolean;
}

export interface Mounted {
  page: Page;
  show(): Promise<void>;
  /** Unmounts the component; the page and the stores stay. */
  hide(): Promise<void>;
  setProps(changes: Record<string, unknown>): Promise<void>;
  /** The arguments of each time that the component has emitted the event. */
  emitted(event: string): Promise<unknown[][]>;
  /** The arguments of each call of the channel that has arrived so far. */
  calls(channel: RequestChannel | MessageChannel): unknown[][];
  /** Sends an event of the back end. */
  send<Channel extends EventChannel>(channel: Channel, payload: EventPayload<Channel>): Promise<void>;
  /** The exports of a `*-store.ts` below renderer/, for use in `evaluate`. */
  storeModule<Exports>(path: string): Promise<JSHandle<Exports>>;
}

let browser: Promise<Browser> | undefined;
afterAll(async () => {
  await (await browser)?.close();
  browser = undefined;
});

/**
 * An uncaught error or a warning of Vue on the page fails the test.
 * @param path Below renderer/, "design/UiDialog.vue" for example.
 */
export async function mount(path: string, options: MountOptions = {}): Promise<Mounted> {
  const { props = {}, slots = {}, answers = {}, frame = 'system', isShown = true } = options;
  const page = await openOwnPage();
  const calls: { channel: string; args: unknown[] }[] = [];
  await page.exposeFunction('callTest', async (channel: RequestChannel, parcel: Parcel) => {
    const args = fromParcel<unknown[]>(parcel);
    calls.push({ channel, args });
    const answer = answers[channel] as ((...args: unknown[]) => unknown) | undefined;
    if (!answer) throw new Error(`The test has no answer for ${channel}.`);
    return toParcel(await answer(...args));
  });
  await page.goto(process.env.MORVEK_TEST_STAGE!);
  await page.evaluate((...args) => window.stage.prepare(...args), path, slots, frame);

  const setShown = (value: boolean) => page.evaluate((shown) => window.stage.setShown(shown), value);
  const mounted: Mounted = {
    page,
    show: () => setShown(true),
    hide: () => setShown(false),
    setProps: (changes) => page.evaluate((parcel) => window.stage.setProps(parcel), toParcel(changes)),
    emitted: async (event) => fromParcel(await page.evaluate((name) => window.stage.emitted(name), event)),
    calls: (name) => calls.filter(({ channel }) => channel === name).map(({ args }) => args),
    send: (channel, payload) =>
      page.evaluate(
        (name, parcel) => window.stage.sendEvent(name, parcel),
        channel as string,
        toParcel(payload),
      ),
    storeModule: async <Exports>(file: string) =>
      (await page.evaluateHandle((name) => window.stage.load(name), file)) as JSHandle<Exports>,
  };
  await mounted.setProps(props);
  await setShown(isShown);
  return mounted;
}

async function openOwnPage(): Promise<Page> {
  browser ??= openBrowser(VIEWPORT);
  // A context of its own, so that no test finds the local storage of another.
  const context = await (await browser).createBrowserContext();
  const page = await openPage(context);
  const errors: unknown[] = [];
  page.on('pageerror', (error) => errors.push(error));
  onTestFinished(async () => {
    await context.close();
    if (errors.length > 0) throw errors[0];
  });
  return page;
}
