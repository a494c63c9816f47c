import { useEffect, useState } from 'react';

/** Dialogs and menus lie in the body beside the page while they are open. */
const openOnes = 'body > .MuiModal-root:not(.MuiModal-hidden)';

/** Floaters would take the clicks that are meant for a dialog below them. */
export function useIsDialogOpen(): boolean {
  const [isOpen, setOpen] = useState(false);
  useEffect(() => {
    const look = () => setOpen(document.querySelector(openOnes) !== null);
    look();
    const observer = new MutationObserver(look);
    observer.observe(document.body, { childList: true });
    return () => observer.disconnect();
  }, []);
  return isOpen;
}
