import { Box, List, ListSubheader, Typography } from '@mui/material';
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslate } from 'react-admin';

/** For the button that selects the prompt. The Tab key stops at one of them, the arrows lead to the others. */
export interface PromptStop {
  'data-prompt': string;
  tabIndex: 0 | -1;
}

interface PromptGroupsProps<Prompt> {
  prompts: readonly Prompt[];
  selectedId: string;
  /** The groups in their order, with the keys of their titles. */
  titles: Readonly<Record<string, string>>;
  groupOf: (prompt: Prompt) => string;
  children: (prompt: Prompt, stop: PromptStop) => ReactNode;
}

/** Prompts under the titles of their groups. A group without any has no title either. */
export function PromptGroups<Prompt extends { id: string }>(props: PromptGroupsProps<Prompt>) {
  const { prompts, selectedId, titles, groupOf, children } = props;
  const translate = useTranslate();
  const [reachedId, setReachedId] = useState('');
  const groups = Object.entries(titles)
    .map(([group, title]) => ({ title, members: prompts.filter((prompt) => groupOf(prompt) === group) }))
    .filter(({ members }) => members.length);
  const stopId =
    [reachedId, selectedId].find((id) => prompts.some((prompt) => prompt.id === id)) ??
    groups[0]?.members[0]?.id;
  const isListed = prompts.some(({ id }) => id === selectedId);
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // It may be new, or chosen on another screen.
    if (isListed) {
      place.current?.querySelector(`[data-prompt="${selectedId}"]`)?.scrollIntoView({ block: 'nearest' });
    }
  }, [isListed, selectedId]);
  return (
    <Box
      ref={place}
      onKeyDown={stepThrough}
      onFocus={({ target }) =>
        setReachedId(target.closest<HTMLElement>(stops)?.dataset.prompt ?? stopId ?? '')
      }
    >
      {groups.map(({ title, members }) => (
        <List
          key={title}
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
          {members.map((prompt) =>
            children(prompt, { 'data-prompt': prompt.id, tabIndex: prompt.id === stopId ? 0 : -1 }),
          )}
        </List>
      ))}
    </Box>
  );
}

const stops = '[data-prompt]';

function stepThrough(event: KeyboardEvent<HTMLElement>) {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>(stops)];
  const at = all.indexOf((event.target as Element).closest(stops) as HTMLElement);
  if (!step || at < 0) return;
  event.preventDefault();
  all[at + step]?.focus();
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
