/**
 * A low window, such as one on a small screen at 150 %. There, everything around the messages of a chat takes less room, so
 * that the writer can read them.
 */
export const lowWindow = '@media (max-height: 600px)';

/** Removes the labels above fields where there is no room for them. Screen readers still read them. */
export const withoutLabels = { '& label': { display: 'none' }, '& .MuiFormControl-root': { pt: 0 } } as const;
