import { Button, type ButtonProps } from '@mui/material';
import { useState } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import { useNavigate } from 'react-router';
import { bridge } from '../../shell/bridge';
import { messageOf } from '../../shell/errors';

/** Opens the novel that comes with the program; the first time it is put on the shelf. */
export function SampleNovelButton({
  label,
  disabled,
  ...button
}: Omit<ButtonProps, 'onClick'> & { label?: string }) {
  const translate = useTranslate();
  const notify = useNotify();
  const navigate = useNavigate();
  const [isOpening, setIsOpening] = useState(false);

  const open = async () => {
    setIsOpening(true);
    try {
      const { data } = await bridge.sampleNovel.importOrOpen({ bundleId: 'neon-vale', locale: 'en' });
      notify(`novels.list.toolbar.sampleNovel${data.created ? 'Created' : 'Opened'}`, { type: 'success' });
      navigate(`/novels/${data.novelId}/manuscript`);
    } catch (error) {
      const message = messageOf(error);
      notify('novels.list.toolbar.sampleNovelError', { type: 'error', messageArgs: { message } });
    } finally {
      setIsOpening(false);
    }
  };

  return (
    <Button variant="outlined" {...button} disabled={disabled || isOpening} onClick={open}>
      {label ?? translate('novels.list.toolbar.seeSampleNovel', { context: 'action_command' })}
    </Button>
  );
}
