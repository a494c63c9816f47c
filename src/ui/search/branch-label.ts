import { useTexts } from '../i18n/use-texts';

/** Translates the label of a branch, which the program always writes as "Branch 2 of 3". */
export function useBranchLabel() {
  const translate = useTexts();
  return (label: string) => {
    const [current, total] = label.match(/\d+/g) ?? [];
    return total ? translate('chat.thread.branchCounter', { current, total }) : label;
  };
}
