/*
 * Renders the button that leads to the page for a new novel and, through the link's `before`
 * callback, asks for the focus to go to the title input there.
 */
import Add from '@mui/icons-material/Add';
import { Button } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { useLink } from '../../kit/link';

export function CreateNovelButton() {
  const translate = useTexts();
  const link = useLink('/novels/create', { before: () => focusFieldWhenReady('input[name="title"]') });
  return (
    <Button {...link} variant="contained" startIcon={<Add />}>
      {translate('novels.list.createNovel_action_command')}
    </Button>
  );
}
