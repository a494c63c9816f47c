import ArrowBack from '@mui/icons-material/ArrowBack';
import { IconButton } from '@mui/material';
import { useTranslate } from 'react-admin';
import { useLink } from '../../kit/link';

export function BackToNovels() {
  const name = useTranslate()('system.novelSidebar.backToNovels_action_command');
  return (
    <IconButton data-tooltip={name} {...useLink('/novels')} aria-label={name}>
      <ArrowBack fontSize="small" />
    </IconButton>
  );
}
