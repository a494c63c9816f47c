import { useEffect, useState } from 'react';

/** Open dialogs and menus are direct children of the body. */
const openDialogSelector = 'body > .MuiModal-root:not(.MuiModal-hidden)';

/** Whether a dialog is open. Floaters must be hidden then, because they would take the clicks meant for the dialog. */
export function useIsDialogOpen(): boolean {
  const [isOpen, setOpen] = useState(false);
  useEffect(() => {
    const look = () => setOpen(document.querySelector(openDialogSelector) !== null);
    look();
    const observer = new MutationObserver(look);
    observer.observe(document.body, { childList: true });
    return () => observer.disconnect();
  }, []);
  return isOpen;
}
