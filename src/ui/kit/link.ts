import { useNotify } from 'react-admin';
import { type NavigateOptions, useNavigate } from 'react-router';
import { bridge } from './bridge';
import { messageOf } from './errors';

/**
 * Makes a button open another screen: `<Button {...useLink('/novels')}>`. With an anchor, the browser would show the
 * address, let the writer drag it and open it in a new window. `before` runs just before the screen changes.
 */
export function useLink(
  to: string,
  { before, ...options }: NavigateOptions & { before?: () => unknown } = {},
) {
  const navigate = useNavigate();
  const onClick = () => {
    before?.();
    navigate(to, options);
  };
  return { role: 'link', onClick } as const;
}

/** Makes a button open a web page in the writer's browser. */
export function useWebLink(address: string) {
  const notify = useNotify();
  const show = () =>
    bridge.windowControls
      .openInBrowser(address)
      .catch((error) => notify(messageOf(error), { type: 'warning', autoHideDuration: null }));
  return { role: 'link', title: address, onClick: () => void show() } as const;
}
