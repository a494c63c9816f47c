import { Alert, Box, List, ListSubheader, Typography } from '@mui/material';
import { type ReactNode, useDeferredValue } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { messageOf } from '../../kit/errors';
import { type ListStop, useArrowKeyList } from '../../kit/lists/arrow-key-list';
import { LoadingIndicator } from '../../kit/lists/LoadingIndicator';
import { NothingFound } from '../../kit/lists/NothingFound';
import { SearchField } from '../../kit/lists/SearchField';
import { isSearchMatch } from '../../kit/lists/search-match';

/** The state of a list, which the screen keeps while the other list is shown. */
export interface PromptListState {
  selectedId: string;
  onSelect: (id: string) => void;
  search: string;
  onSearch: (text: string) => void;
}

interface PromptListProps<Prompt> extends PromptListState {
  list: { data?: readonly Prompt[]; error: Error | null };
  searchLabel: string;
  /** The text that is searched beside the name. */
  detailOf: (prompt: Prompt) => string | null | undefined;
  /** A button beside the search. */
  action?: ReactNode;
  /** The translation keys of the group titles, in order. */
  titles: Readonly<Record<string, string>>;
  groupOf: (prompt: Prompt) => string;
  children: (prompt: Prompt, stop: ListStop) => ReactNode;
}

/** A list of prompts with a search. */
export function PromptList<Prompt extends { id: string; name: string }>(props: PromptListProps<Prompt>) {
  const { list, search, onSearch, searchLabel, detailOf, action } = props;
  // The list is filtered after the text field has been drawn, so that typing stays fast with hundreds of prompts.
  const deferredSearch = useDeferredValue(search);
  if (list.error)
    return (
      <Alert severity="error" sx={{ m: 1.5 }}>
        {messageOf(list.error)}
      </Alert>
    );
  if (!list.data) return <LoadingIndicator />;
  const found = list.data.filter((prompt) => isSearchMatch(deferredSearch, prompt.name, detailOf(prompt)));
  return (
    <>
      <Box sx={head}>
        <SearchField value={search} onChange={onSearch} label={searchLabel} />
        {action}
      </Box>
      <NothingFound search={deferredSearch} found={found} />
      <PromptGroups {...props} prompts={found} />
    </>
  );
}

/** The head stays in place when the list is scrolled. */
const head = {
  position: 'sticky',
  top: 0,
  zIndex: 1,
  display: 'flex',
  gap: 1,
  p: 1.5,
  backgroundColor: 'background.paper',
};

type PromptGroupsProps<Prompt> = Pick<
  PromptListProps<Prompt>,
  'selectedId' | 'titles' | 'groupOf' | 'children'
> & { prompts: readonly Prompt[] };

/** Prompts in groups with titles. Empty groups are left out. */
function PromptGroups<Prompt extends { id: string }>(props: PromptGroupsProps<Prompt>) {
  const { prompts, selectedId, titles, groupOf, children } = props;
  const translate = useTexts();
  const groups = Object.entries(titles)
    .map(([group, title]) => ({ title, members: prompts.filter((prompt) => groupOf(prompt) === group) }))
    .filter(({ members }) => members.length);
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
