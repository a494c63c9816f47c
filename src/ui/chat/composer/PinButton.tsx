import PushPin from '@mui/icons-material/PushPin';
import PushPinOutlined from '@mui/icons-material/PushPinOutlined';
import type { SxProps } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { IconAction } from '../IconAction';

interface PinButtonProps {
  name: string;
  isPinned: boolean;
  onClick: () => void;
  sx?: SxProps;
}

/** Pins an attachment to the chat, so that it is sent with every message, or unpins it. */
export function PinButton({ name, isPinned, ...button }: PinButtonProps) {
  const translate = useTexts();
  return (
    <IconAction
      icon={isPinned ? PushPin : PushPinOutlined}
      label={translate(`chat.attachments.${isPinned ? 'unpinAria' : 'pinAria'}`, { name })}
      tooltip={translate(`chat.attachments.${isPinned ? 'unpin' : 'pin'}`)}
      {...button}
    />
  );
}
