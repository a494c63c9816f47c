import { Button } from '@mui/material';
import { useState } from 'react';
import { useNotify } from 'react-admin';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { messageOf, rawMessageOf } from '../../kit/errors';
import { useLateNavigate } from '../../kit/saving/UnsavedChangesGuard';

/**
 * The name of the prompt that is missing, according to an error. The error contains only its id in the library.
 * Undefined for other errors, and if the name cannot be read.
 */
async function nameOfMissingPrompt(error: unknown): Promise<string | undefined> {
  const id = /^Missing prompt library id "(.+?)"/.exec(rawMessageOf(error))?.[1];
  return id && (await bridge.promptLibrary.getOne(id).catch(() => null))?.data?.name;
}

/** Opens the sample novel of the program, which is created the first time. */
export function SampleNovelButton() {
  const translate = useTexts();
  const notify = useNotify();
  const navigate = useLateNavigate();
  const [isOpening, setIsOpening] = useState(false);

  const prepare = async () => {
    const { data } = await bridge.sampleNovel.importOrOpen({ bundleId: 'neon-vale', locale: 'en' });
    notify(`novels.list.toolbar.sampleNovel${data.created ? 'Created' : 'Opened'}`, { type: 'success' });
    return `/novels/${data.novelId}/manuscript`;
  };
  const open = async () => {
    if (isOpening) return;
    setIsOpening(true);
    try {
      await navigate(prepare());
    } catch (error) {
      const name = await nameOfMissingPrompt(error);
      if (name)
        notify('novels.list.toolbar.sampleNovelLacksPrompt', { type: 'error', messageArgs: { name } });
      else {
        const message = messageOf(error);
        notify('novels.list.toolbar.sampleNovelError', { type: 'error', messageArgs: { message } });
      }
    } finally {
      setIsOpening(false);
    }
  };

  return (
    <Button variant="outlined" aria-disabled={isOpening} onClick={open}>
      {translate('novels.list.toolbar.seeSampleNovel_action_command')}
    </Button>
  );
}
