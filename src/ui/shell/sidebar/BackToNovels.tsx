import ArrowBack from '@mui/icons-material/ArrowBack';
import { IconButton, Tooltip } from '@mui/material';
import { useTranslate } from 'react-admin';
import { useLink } from '../link';

export function BackToNovels() {
  const name = useTranslate()('system.novelSidebar.backToNovels', { context: 'action_command' });
  return (
    <Tooltip title={name}>
      <IconButton {...useLink('/novels')} aria-label={name}>
        <ArrowBack fontSize="small" />
      </IconButton>
    </Tooltip>
  );
}
