import Add from '@mui/icons-material/Add';
import { Button } from '@mui/material';
import { useTranslate } from 'react-admin';
import { Link } from 'react-router';

export function CreateNovelButton() {
  const translate = useTranslate();
  return (
    <Button component={Link} to="/novels/create" variant="contained" startIcon={<Add />}>
      {translate('novels.list.createNovel', { context: 'action_command' })}
    </Button>
  );
}
