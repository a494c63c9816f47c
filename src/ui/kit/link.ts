import { useNotify } from 'react-admin';
import { type NavigateOptions, useNavigate } from 'react-router';
import { bridge } from './bridge';
import { messageOf } from './errors';

/**
 * Makes a button lead to another screen: `<Button {...useLink('/novels')}>`. An anchor would have an address, which
 * the browser shows beside the pointer, drags along and opens in a window of its own.
 */
export function useLink(to: string, options?: NavigateOptions) {
  const navigate = useNavigate();
  return { role: 'link', onClick: () => navigate(to, options) } as const;
}

/** The same for a page of the web, which the writer reads in a browser of their own. */
export function useWebLink(address: string) {
  const notify = useNotify();
  const show = () =>
    bridge.windowControls
      .openInBrowser(address)
      .catch((error) => notify(messageOf(error), { type: 'warning', autoHideDuration: null }));
  return { role: 'link', title: address, onClick: () => void show() } as const;
}
