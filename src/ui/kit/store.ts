import { useSyncExternalStore } from 'react';
import { Signal } from '#shared/signal';

/**
 * A value outside of the components that show it. Only those that use it render when it changes, while a context would
 * have React look through everything inside.
 */
export class Store<Value> {
  private readonly changed = new Signal();
  readonly subscribe = this.changed.subscribe;

  constructor(private value: Value) {}

  readonly read = () => this.value;

  readonly set = (value: Value) => {
    if (Object.is(value, this.value)) return;
    this.value = value;
    this.changed.emit();
  };
}

export const useStore = <Value>({ subscribe, read }: Pick<Store<Value>, 'subscribe' | 'read'>): Value =>
  useSyncExternalStore(subscribe, read);
