/*
 * Sorts prompts into titled groups with their counts and joins all groups into one list for the
 * arrow keys. The caller draws the single entries and receives for each the `stop` that belongs to
 * its id.
 */
import { Box, List, ListSubheader, Typography } from '@mui/material';
import type { ReactNode } from 'react';
import { useTranslate } from 'react-admin';
import { type ListStop, useArrowKeyList } from '../../kit/lists/arrow-key-list';

interface PromptGroupsProps<Prompt> {
  prompts: readonly Prompt[];
  selectedId: string;
  /** The translation keys of the group titles, in order. */
  titles: Readonly<Record<string, string>>;
  groupOf: (prompt: Prompt) => string;
  /**
   * The result is put into an array as it is, so the returned element needs its own `key`.
   */
  children: (prompt: Prompt, stop: ListStop) => ReactNode;
}

/** A list of prompts in groups with titles. Empty groups are left out. */
export function PromptGroups<Prompt extends { id: string }>(props: PromptGroupsProps<Prompt>) {
  const { prompts, selectedId, titles, groupOf, children } = props;
  const translate = useTranslate();
  // Groups follow the order of `titles`, and prompts keep their order within a group. With titles
  // a, b, c and prompts p1 (c), p2 (a), p3 (c), this gives a with p2 and c with p1 and p3. A
  // prompt of a group without a title is dropped.
  const groups = Object.entries(titles)
    .map(([group, title]) => ({ title, members: prompts.filter((prompt) => groupOf(prompt) === group) }))
    .filter(({ members }) => members.length);
  // The ids in the order on screen, p2, p1, p3 in that example, and not in the order of `prompts`.
  // Otherwise the arrow keys would jump between groups.
  const ids = groups.flatMap(({ members }) => members.map(({ id }) => id));
  const { list, stopOf } = useArrowKeyList(ids, selectedId);
  return (
    <Box {...list}>
      {groups.map(({ title, members }) => (
        <section key={title}>
          <ListSubheader component="div" sx={{ display: 'flex', alignItems: 'baseline', lineHeight: 2.5 }}>
            {translate(title)}
            <Typography component="span" variant="caption" sx={{ ml: 'auto' }}>
              {translate('prompts.masterView.entryCount.label', { smart_count: members.length })}
            </Typography>
          </ListSubheader>
          <List dense disablePadding aria-label={translate(title)}>
            {members.map((prompt) => children(prompt, stopOf(prompt.id)))}
          </List>
        </section>
      ))}
    </Box>
  );
}

/** The head of a list. It stays in place when the list is scrolled. */
export const ListHead = ({ children }: { children: ReactNode }) => (
  <Box
    sx={{
      position: 'sticky',
      top: 0,
      zIndex: 1,
      display: 'flex',
      gap: 1,
      p: 1.5,
      backgroundColor: 'background.paper',
    }}
  >
    {children}
  </Box>
);
