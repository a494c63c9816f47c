/*
 * Draws the arrow button that leads from an open novel to the list at `/novels`; its translated
 * name serves screen readers.
 */
import ArrowBack from '@mui/icons-material/ArrowBack';
import { IconButton } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { useLink } from '../../kit/link';

export function BackToNovels() {
  const name = useTexts()('system.novelSidebar.backToNovels_action_command');
  return (
    <IconButton {...useLink('/novels')} aria-label={name}>
      <ArrowBack fontSize="small" />
    </IconButton>
  );
}
