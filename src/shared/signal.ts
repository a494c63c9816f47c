/** An event with listeners. `subscribe` returns a function that removes the listener. */
export class Signal<Event = void> {
  private readonly listeners = new Set<(event: Event) => void>();

  readonly subscribe = (listener: (event: Event) => void): (() => void) => {
    // The same function can be added twice, and each one is removed on its own.
    const wrapper = (event: Event) => listener(event);
    this.listeners.add(wrapper);
    return () => this.listeners.delete(wrapper);
  };

  emit(event: Event) {
    for (const listener of [...this.listeners]) listener(event);
  }
}
