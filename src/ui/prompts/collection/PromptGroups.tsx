import { Box, List, ListSubheader, Typography } from '@mui/material';
import type { ReactNode } from 'react';
import { useTranslate } from 'react-admin';

interface PromptGroupsProps<Prompt> {
  prompts: readonly Prompt[];
  /** The groups in their order, with the keys of their titles. */
  titles: Readonly<Record<string, string>>;
  groupOf: (prompt: Prompt) => string;
  children: (prompt: Prompt) => ReactNode;
}

/** Prompts under the titles of their groups. A group without any has no title either. */
export function PromptGroups<Prompt>({ prompts, titles, groupOf, children }: PromptGroupsProps<Prompt>) {
  const translate = useTranslate();
  return Object.entries(titles).map(([group, title]) => {
    const members = prompts.filter((prompt) => groupOf(prompt) === group);
    return (
      members.length > 0 && (
        <List
          key={group}
          dense
          disablePadding
          aria-label={translate(title)}
          subheader={
            <ListSubheader component="div" sx={{ display: 'flex', alignItems: 'baseline', lineHeight: 2.5 }}>
              {translate(title)}
              <Typography component="span" variant="caption" sx={{ ml: 'auto' }}>
                {translate('prompts.masterView.entryCount.label', { smart_count: members.length })}
              </Typography>
            </ListSubheader>
          }
        >
          {members.map(children)}
        </List>
      )
    );
  });
}

/** Whether a text that was searched for stands in one of these. */
export function isFound(search: string, ...texts: (string | null | undefined)[]): boolean {
  return texts
    .map((text) => text ?? '')
    .join(' ')
    .toLowerCase()
    .includes(search.trim().toLowerCase());
}

/** Above the groups, whatever is scrolled. */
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
