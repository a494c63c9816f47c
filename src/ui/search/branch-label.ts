import { useTranslate } from 'react-admin';

/** "Branch 2 of 3", as the program counts it, in the page's language. */
export function useBranchLabel() {
  const translate = useTranslate();
  return (label: string) => {
    const [current, total] = label.match(/\d+/g) ?? [];
    return total ? translate('chat.thread.branchCounter', { current, total }) : label;
  };
}
