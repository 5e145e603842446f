// The browser's half of ../mount.ts: an empty page that can show any one component.
import '#renderer/design/page.css';
import { createPinia } from 'pinia';
import { type Component, camelize, createApp, h, nextTick, shallowRef, toHandlerKey } from 'vue';
import { publishBridge } from '#bridge/bridge-object.ts';
import { fromParcel, type Parcel, toParcel } from './parcel.ts';

/**
 * The test calls `prepare` first, then sets props and shows the component. `callTest` has to exist
 * by the time a component first invokes a channel.
 */
declare global {
  interface Window {
    stage: typeof stage;
    /** Put here by the test, which plays the back end. */
    callTest(channel: string, args: Parcel): Promise<Parcel>;
  }
}

type Props = Record<string, unknown>;

// Loaded when asked for, because some modules read the bridge as soon as they run.
const MODULES = import.meta.glob(['../../../renderer/**/*.vue', '../../../renderer/**/*-store.ts']);

const channelEvents = new EventTarget();
/**
 * Shallow, so only a new object triggers a new render; changing a key in place would go unnoticed.
 */
const props = shallowRef<Props>({});
const isShown = shallowRef(false);
/**
 * Grows for as long as the page lives, also while the component is hidden and shown again.
 */
const emitted: { name: string; args: unknown[] }[] = [];

/**
 * The path counts from the renderer folder, as in `review/some-store.ts`, and gets the prefix that
 * the glob's keys have.
 */
function load(path: string): Promise<unknown> {
  const loadModule = MODULES[`../../../renderer/${path}`];
  if (!loadModule) throw new Error(`There is no component or store renderer/${path}.`);
  return loadModule();
}

/**
 * A call is packed, answered by the test and unpacked again, so components get real bytes and not
 * their JSON form.
 */
function publishStandIn(frame: 'system' | 'page'): void {
  const invoke = async (channel: string, ...args: unknown[]) =>
    fromParcel(await window.callTest(channel, toParcel(args)));
  publishBridge({
    invoke,
    // Nobody waits for a send, so its failure is dropped here rather than becoming an unhandled
    // rejection.
    send: (channel, ...args) => void invoke(channel, ...args).catch(() => {}),
    on(channel, listener) {
      // The same `forward` has to be passed on removal, since the listener itself was never
      // registered.
      const forward = (event: Event) => listener((event as CustomEvent).detail);
      channelEvents.addEventListener(channel, forward);
      return () => channelEvents.removeEventListener(channel, forward);
    },
    pathForFile: async () => null,
    windowFrame: () => frame,
  });
}

/**
 * The bridge has to be published before the component is loaded, because modules may read it as
 * they run. Mounting leaves the page empty until `setShown(true)`.
 */
async function prepare(path: string, slotMarkup: Record<string, string>, frame: 'system' | 'page') {
  publishStandIn(frame);
  if (frame === 'system') document.documentElement.dataset.frame = frame;
  const { default: component } = (await load(path)) as { default: Component };
  const events = (component as { emits?: string[] }).emits ?? [];
  // Each declared event gets a recording listener under its handler name: `row-click` becomes
  // `onRowClick`.
  const listeners = Object.fromEntries(
    events.map((name) => [
      toHandlerKey(camelize(name)),
      // An event of the browser can't cross to the test.
      (...args: unknown[]) => emitted.push({ name, args: args.filter((arg) => !(arg instanceof Event)) }),
    ]),
  );
  const slots = Object.fromEntries(
    Object.entries(slotMarkup).map(([name, innerHTML]) => [
      name,
      () => h('div', { style: 'display: contents', innerHTML }),
    ]),
  );
  // Reading both refs in the render function makes each change of them draw anew. The listeners
  // come after the props and so win over a prop of the same name. Hiding unmounts the component,
  // and showing it again starts it afresh.
  const app = createApp(() => isShown.value && h(component, { ...props.value, ...listeners }, slots));
  app.config.errorHandler = reportError;
  // Vue's warnings are reported as uncaught errors too, so a wrong prop doesn't pass unnoticed.
  app.config.warnHandler = (message) => reportError(new Error(message));
  app.use(createPinia()).mount('#app');
}

const stage = {
  prepare,
  load,
  async setShown(value: boolean): Promise<void> {
    // The tick lets the test go on only when the page has been updated.
    isShown.value = value;
    await nextTick();
  },
  async setProps(changes: Parcel): Promise<void> {
    // Merges into the earlier props: a key that is left out keeps its value.
    props.value = { ...props.value, ...fromParcel<Props>(changes) };
    await nextTick();
  },
  /** For what cannot cross from the test: functions and elements. */
  async setPageProps(changes: Props): Promise<void> {
    props.value = { ...props.value, ...changes };
    await nextTick();
  },
  async sendEvent(channel: string, payload: Parcel): Promise<void> {
    // Listeners run during the dispatch, so their changes are drawn by the time the tick is over.
    channelEvents.dispatchEvent(new CustomEvent(channel, { detail: fromParcel(payload) }));
    await nextTick();
  },
  // One list of arguments for each time the event was emitted, oldest first.
  emitted: (event: string) => toParcel(emitted.filter(({ name }) => name === event).map(({ args }) => args)),
};
window.stage = stage;
