import type { EventSource, Preventable, Unsubscribe } from './types.ts';

type AnyListener = (...values: unknown[]) => void;

/** Events of one object. A listener that throws keeps no other from being called. */
export class Emitter<Events extends Record<keyof Events, unknown[]>> implements EventSource<Events> {
  #listeners = new Map<keyof Events, AnyListener[]>();

  on<Name extends keyof Events>(name: Name, listener: (...values: Events[Name]) => void): Unsubscribe {
    // A function of its own, so that one listener may be added twice and removed once.
    const entry: AnyListener = (...values) => listener(...(values as Events[Name]));
    this.#listeners.set(name, [...(this.#listeners.get(name) ?? []), entry]);
    return () => {
      const left = (this.#listeners.get(name) ?? []).filter((item) => item !== entry);
      this.#listeners.set(name, left);
    };
  }

  once<Name extends keyof Events>(name: Name, listener: (...values: Events[Name]) => void): Unsubscribe {
    const remove = this.on(name, (...values) => {
      remove();
      listener(...values);
    });
    return remove;
  }

  hasListeners(name: keyof Events): boolean {
    return (this.#listeners.get(name)?.length ?? 0) > 0;
  }

  emit<Name extends keyof Events>(name: Name, ...values: Events[Name]): void {
    for (const listener of this.#listeners.get(name) ?? []) {
      try {
        listener(...values);
      } catch (error) {
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }
}

export class PreventableEvent implements Preventable {
  defaultPrevented = false;

  preventDefault(): void {
    this.defaultPrevented = true;
  }
}
