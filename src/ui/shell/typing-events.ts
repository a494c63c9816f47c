const typing = new Set(['keydown', 'keypress', 'beforeinput', 'textInput', 'input', 'keyup']);

/**
 * React asks every part around the target of an event, many times for each letter that is typed. A rich text has its
 * own listeners, and nothing around it waits for letters. To be called before React takes the element.
 */
export function ignoreTypingInTexts(root: HTMLElement): HTMLElement {
  const listen = root.addEventListener.bind(root) as EventTarget['addEventListener'];
  root.addEventListener = (type: string, listener: EventListener, options?: AddEventListenerOptions) => {
    const unlessTyped = (event: Event) => {
      if (!isTypedInText(event as KeyboardEvent)) listener(event);
    };
    listen(type, typing.has(type) ? unlessTyped : listener, options);
  };
  return root;
}

/** Escape, the arrows and shortcuts may be for what is around the text. */
function isTypedInText({ type, key, ctrlKey, metaKey, target }: KeyboardEvent): boolean {
  if (type === 'keydown' && (key?.length !== 1 || ctrlKey || metaKey)) return false;
  return (target as HTMLElement).contentEditable === 'true';
}
