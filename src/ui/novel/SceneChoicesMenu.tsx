import { Button, type ButtonProps, Menu, type MenuProps } from '@mui/material';
import { type KeyboardEvent, useRef } from 'react';
import { flushSync } from 'react-dom';
import { useTexts } from '../i18n/use-texts';

export function SceneChoicesButton({ texts, ...button }: ButtonProps & { texts: 'labelMenu' | 'loreMenu' }) {
  const text = useTexts(`novels.${texts}`);
  return (
    <Button size="small" color="inherit" aria-label={text('buttonAria_action_command')} {...button}>
      {text('buttonLabel')}
    </Button>
  );
}

interface SceneChoicesMenuProps extends MenuProps {
  onClose: () => void;
}

/**
 * A menu that stays open for several choices. After a choice with the mouse, the next letter closes it and goes to the
 * text.
 */
export function SceneChoicesMenu({ onClose, ...props }: SceneChoicesMenuProps) {
  const isChosenByMouse = useRef(false);
  const typeOn = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey } = event;
    if (!isChosenByMouse.current || key.length !== 1 || ctrlKey || metaKey || altKey) return;
    event.stopPropagation();
    // Closing the menu returns the focus to the text. The browser then types the letter there.
    flushSync(onClose);
  };
  return (
    <Menu
      {...props}
      // Otherwise the menu would begin at the last chosen item.
      variant="menu"
      onClose={onClose}
      onClick={({ detail }) => {
        isChosenByMouse.current = detail > 0;
      }}
      onKeyDownCapture={typeOn}
    />
  );
}
