import Add from '@mui/icons-material/Add';
import { Button } from '@mui/material';
import { useTranslate } from 'react-admin';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { useLink } from '../../kit/link';

export function CreateNovelButton() {
  const translate = useTranslate();
  const { role, onClick } = useLink('/novels/create');
  const begin = () => {
    focusFieldWhenReady('input[name="title"]');
    onClick();
  };
  return (
    <Button role={role} onClick={begin} variant="contained" startIcon={<Add />}>
      {translate('novels.list.createNovel_action_command')}
    </Button>
  );
}
