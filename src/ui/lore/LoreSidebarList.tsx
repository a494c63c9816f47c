/*
 * Loads the lore of the open novel, filters it by the search text and shows the matches as a
 * grouped list. The search text lives in the list component and is passed down to the bar that
 * edits it, while the filter works on a deferred copy. Selecting an entry and creating one both
 * end in the parent's onSelectEntry, and the parent gives back the active id.
 */
import { Box } from '@mui/material';
import { useEventCallback } from '@mui/material/utils';
import { memo, useDeferredValue, useMemo, useState } from 'react';
import { useTexts } from '../i18n/use-texts';
import { LoadingIndicator } from '../kit/lists/LoadingIndicator';
import { NothingFound } from '../kit/lists/NothingFound';
import { NothingHere } from '../kit/lists/NothingHere';
import { SearchField } from '../kit/lists/SearchField';
import { isSearchMatch } from '../kit/lists/search-match';
import { useOpenNovelId } from '../kit/open-novel-id';
import { useLoreByName, useLoreOfNovel } from '../novel/lore-of-novel';
import { LoreEntryGroupedList } from './LoreEntryGroupedList';
import { LoreSettingsMenu } from './LoreSettingsMenu';
import { NewEntryMenu } from './NewEntryMenu';

interface LoreSidebarListProps {
  activeEntryId: string | null;
  onSelectEntry: (id: string) => void;
}

/** The searchable list of the lore, with buttons to add and export entries. */
export function LoreSidebarList({ activeEntryId, onSelectEntry }: LoreSidebarListProps) {
  const novelId = useOpenNovelId();
  const [search, setSearch] = useState('');
  // While loading, only the indicator can stand in for missing entries. The empty state waits
  // until loading has ended, so that it does not flash up before the entries arrive.
  const { isLoading } = useLoreOfNovel(novelId);
  const entries = useLoreByName(novelId);
  // React may render the typed letter first and the filtered list afterwards, which keeps typing
  // responsive with many entries.
  const deferredSearch = useDeferredValue(search);
  // Each entry is matched by its name, aliases and tags: one with two aliases and one tag hands
  // four strings to the matcher. The result stays undefined until there are entries, and then no
  // list is rendered.
  const found = useMemo(
    () =>
      entries?.filter(({ name, aliases, tags }) => isSearchMatch(deferredSearch, name, ...aliases, ...tags)),
    [entries, deferredSearch],
  );
  // useEventCallback returns the same function at each render, so a new onSelectEntry from the
  // parent does not defeat the memo of LoreBar.
  return (
    <>
      <LoreBar search={search} onSearch={setSearch} onCreate={useEventCallback(onSelectEntry)} />
      {isLoading && <LoadingIndicator />}
      {!isLoading && !entries?.length && <EmptyState />}
      {Boolean(entries?.length) && <NothingFound search={deferredSearch} found={found} />}
      {found && (
        <LoreEntryGroupedList entries={found} activeEntryId={activeEntryId} onSelectEntry={onSelectEntry} />
      )}
    </>
  );
}

/**
 * onCreate receives the id of the new entry.
 */
interface LoreBarProps {
  search: string;
  onSearch: (search: string) => void;
  onCreate: (id: string) => void;
}

/** The controls above the list. They do not render again when an entry is opened. */
const LoreBar = memo(function LoreBar({ search, onSearch, onCreate }: LoreBarProps) {
  const translate = useTexts();
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1, mb: 2, '& > .MuiTextField-root': fieldWithRoom }}>
      <SearchField
        value={search}
        onChange={onSearch}
        label={translate('lore.sidebar.searchPlaceholder_action_behavior')}
      />
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <NewEntryMenu onCreate={onCreate} />
        <LoreSettingsMenu />
      </Box>
    </Box>
  );
});

/** The search field needs 120 pixels. In a narrower sidebar, the buttons move below it. */
const fieldWithRoom = { flex: '1 1 120px', width: 'auto' };

function EmptyState() {
  const text = useTexts('lore.sidebar.emptyState');
  return <NothingHere title={text('title')} texts={[text('description'), text('actionHint')]} />;
}
