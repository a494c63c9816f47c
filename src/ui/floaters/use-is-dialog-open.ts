import { useEffect, useState } from 'react';

/** Open dialogs and menus are direct children of the body. */
const openDialogSelector = 'body > .MuiModal-root:not(.MuiModal-hidden)';

/** Whether a dialog is open. Floaters must be hidden then, because they would take the clicks meant for the dialog. */
export function useIsDialogOpen(): boolean {
  const [isOpen, setOpen] = useState(false);
  useEffect(() => {
    const update = () => setOpen(document.querySelector(openDialogSelector) !== null);
    update();
    const observer = new MutationObserver(update);
    observer.observe(document.body, { childList: true });
    return () => observer.disconnect();
  }, []);
  return isOpen;
}
