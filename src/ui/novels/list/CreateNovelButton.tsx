import Add from '@mui/icons-material/Add';
import { Button } from '@mui/material';
import { useTranslate } from 'react-admin';
import { useLink } from '../../shell/link';

export function CreateNovelButton() {
  const translate = useTranslate();
  return (
    <Button {...useLink('/novels/create')} variant="contained" startIcon={<Add />}>
      {translate('novels.list.createNovel', { context: 'action_command' })}
    </Button>
  );
}
