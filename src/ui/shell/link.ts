import { useNavigate } from 'react-router';

/**
 * Makes a button lead to another screen: `<Button {...useLink('/novels')}>`. An anchor would have an address, which
 * the browser shows beside the pointer, drags along and opens in a window of its own.
 */
export function useLink(to: string) {
  const navigate = useNavigate();
  return { role: 'link', onClick: () => navigate(to) } as const;
}
