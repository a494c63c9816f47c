import ArrowBack from '@mui/icons-material/ArrowBack';
import { IconButton } from '@mui/material';
import { useEffect } from 'react';
import { useLocation } from 'react-router';
import { useTexts } from '../../i18n/use-texts';
import { returnToWriting } from '../../kit/keys/focus-new-field';
import { useLink } from '../../kit/link';
import { Tooltip } from '../../kit/look/Tooltip';

/** The address of the page that the writer last visited in a novel. */
let lastNovelAddress: string | null = null;
/** Matches the end of the manuscript's address. It names the place where the writer came in, and is left out. */
const placeInManuscript = /(?<=\/manuscript)\/.*/;

export function useLastNovelAddress() {
  const { pathname, search } = useLocation();
  useEffect(() => {
    lastNovelAddress = (pathname + search).replace(placeInManuscript, '');
  }, [pathname, search]);
}

/** The button back to the open novel. The list of novels has none, since the writer chooses a novel there. */
export function BackToNovel() {
  const { pathname } = useLocation();
  const name = useTexts()('system.nav.backToNovel_action_command');
  const link = useLink(lastNovelAddress ?? '/novels', {
    before: () => lastNovelAddress?.includes('/manuscript') && returnToWriting(),
  });
  const isOnNovelList = pathname.startsWith('/novels');
  useEffect(() => {
    if (isOnNovelList) lastNovelAddress = null;
  }, [isOnNovelList]);
  if (!lastNovelAddress || isOnNovelList) return null;
  return (
    <Tooltip title={name}>
      <IconButton {...link}>
        <ArrowBack fontSize="small" />
      </IconButton>
    </Tooltip>
  );
}
