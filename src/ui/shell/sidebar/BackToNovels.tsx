import ArrowBack from '@mui/icons-material/ArrowBack';
import { IconButton, Tooltip } from '@mui/material';
import { useTranslate } from 'react-admin';
import { Link } from 'react-router';

export function BackToNovels() {
  const name = useTranslate()('system.novelSidebar.backToNovels', { context: 'action_command' });
  return (
    <Tooltip title={name}>
      <IconButton component={Link} to="/novels" aria-label={name}>
        <ArrowBack fontSize="small" />
      </IconButton>
    </Tooltip>
  );
}
