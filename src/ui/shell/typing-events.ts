const typing = new Set(['keydown', 'keypress', 'beforeinput', 'textInput', 'input', 'keyup']);

/**
 * Keeps letters that are typed in an editor away from React, which would search all components around it for handlers
 * several times per letter. None of them needs these events. Call it before `createRoot`.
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

/** Whether an event is a typed letter. Components around the editor may handle Escape, arrow keys and shortcuts. */
function isTypedInText({ type, key, ctrlKey, metaKey, target }: KeyboardEvent): boolean {
  if ((target as HTMLElement).contentEditable !== 'true') return false;
  return type !== 'keydown' || (key.length === 1 && !ctrlKey && !metaKey);
}
