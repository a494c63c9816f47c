const typing = new Set(['keypress', 'beforeinput', 'textInput', 'input', 'keyup']);

/**
 * React asks every part around the target of an event, five times for each letter that is typed. A rich text has its
 * own listeners for these, and nothing around it waits for them. To be called before React takes the element.
 */
export function ignoreTypingInTexts(root: HTMLElement): HTMLElement {
  const listen = root.addEventListener.bind(root) as EventTarget['addEventListener'];
  root.addEventListener = (type: string, listener: EventListener, options?: AddEventListenerOptions) => {
    const unlessInText = (event: Event) => {
      if ((event.target as HTMLElement).contentEditable !== 'true') listener(event);
    };
    listen(type, typing.has(type) ? unlessInText : listener, options);
  };
  return root;
}
