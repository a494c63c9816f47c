import ArrowBack from '@mui/icons-material/ArrowBack';
import { IconButton, Tooltip } from '@mui/material';
import { useEffect } from 'react';
import { useTranslate } from 'react-admin';
import { useLocation } from 'react-router';
import { returnToWriting } from '../../kit/keys/focus-new-field';
import { useLink } from '../../kit/link';

/** Where the writer was when they left an open novel for a page of the whole program. */
let placeInNovel: string | null = null;
/** Its address tells where they came in. Where they are by now the novel remembers itself. */
const wholeManuscript = /\/manuscript\/all\b.*/;

export function usePlaceInNovel() {
  const { pathname, search } = useLocation();
  useEffect(() => {
    placeInNovel = (pathname + search).replace(wholeManuscript, '/manuscript');
  }, [pathname, search]);
}

/** On the shelf the next novel is chosen; from anywhere else one goes on where one was. */
export function BackToNovel() {
  const { pathname } = useLocation();
  const name = useTranslate()('system.nav.backToNovel', { context: 'action_command' });
  const { role, onClick } = useLink(placeInNovel ?? '/novels');
  const isOnShelf = pathname.startsWith('/novels');
  useEffect(() => {
    if (isOnShelf) placeInNovel = null;
  }, [isOnShelf]);
  if (!placeInNovel || isOnShelf) return null;
  const goBack = () => {
    if (placeInNovel?.includes('/manuscript')) returnToWriting();
    onClick();
  };
  return (
    <Tooltip title={name}>
      <IconButton role={role} onClick={goBack} aria-label={name}>
        <ArrowBack fontSize="small" />
      </IconButton>
    </Tooltip>
  );
}
