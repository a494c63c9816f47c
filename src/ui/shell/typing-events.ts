type Listening = [type: string, listener: EventListener, options?: AddEventListenerOptions];

const typing = new Set(['keypress', 'beforeinput', 'textInput', 'input', 'keyup']);

/**
 * React asks every part around the target of an event, many times for each letter that is typed. A rich text has its
 * own listeners, and nothing around it waits for letters: React hears of them only while the writer is elsewhere. To be
 * called before React takes the element.
 */
export function ignoreTypingInTexts(root: HTMLElement): HTMLElement {
  const listen = root.addEventListener.bind(root) as (...listening: Listening) => void;
  const ofTyping: Listening[] = [];
  let isInText = false;
  root.addEventListener = (...[type, listener, options]: Listening) => {
    const unlessLetter = (event: Event) => {
      if (!isInText || (event as KeyboardEvent).key?.length !== 1) listener(event);
    };
    listen(type, type === 'keydown' ? unlessLetter : listener, options);
    if (typing.has(type)) ofTyping.push([type, listener, options]);
  };
  const follow = ({ target }: Event) => {
    isInText = (target as HTMLElement).contentEditable === 'true';
    for (const listening of ofTyping) {
      if (isInText) root.removeEventListener(...listening);
      else listen(...listening);
    }
  };
  listen('focusin', follow, { capture: true });
  return root;
}
