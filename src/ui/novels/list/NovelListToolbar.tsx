/*
 * Holds the controls above the list of novels: the buttons for new novels, the search, the sort
 * order and the choice of view. Search and sort order go through the list context, so they have to
 * be rendered inside a react-admin list. The view belongs to the parent, which gets a change
 * through `onViewChange`.
 */
import { Box, Button, ButtonGroup, FormControl, MenuItem, Select } from '@mui/material';
import { type ChangeEvent, useEffect, useState } from 'react';
import { ResettableTextField, useListContext } from 'react-admin';
import { useTexts } from '../../i18n/use-texts';
import { LabeledField } from '../../kit/fields/LabeledField';
import { CreateNovelButton } from './CreateNovelButton';
import { SampleNovelButton } from './SampleNovelButton';

export type NovelView = 'grid' | 'list';

/**
 * The first entry is also what the menu shows when the list is sorted by some other field.
 */
const novelSortOptions = [
  { id: 'updatedAt', order: 'DESC' },
  { id: 'title', order: 'ASC' },
] as const;

export function NovelListToolbar(props: { view: NovelView; onViewChange: (view: NovelView) => void }) {
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'flex-end', columnGap: 3, rowGap: 2, mb: 3 }}>
      <Box sx={{ display: 'flex', gap: 1, mr: 'auto' }}>
        <CreateNovelButton />
        <SampleNovelButton />
      </Box>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'flex-end', gap: 2 }}>
        <Search />
        <SortChoice />
        <ViewChoice {...props} />
      </Box>
    </Box>
  );
}

/** The pause in typing after which the list is searched, in milliseconds. */
const SEARCH_DELAY = 500;

/** The search field. It is no form field, because the form library would slow down the first screen. */
function Search() {
  const translate = useTexts();
  const { filterValues, setFilters } = useListContext();
  // Null means that nothing is waiting to be searched, and the field shows the applied filter. An
  // empty string is different: the writer has emptied the field, and that is still to be applied.
  const [typed, setTyped] = useState<string | null>(null);
  const applied: string = filterValues.q ?? '';

  // Typing `ab` over an empty search starts the timer, and each further key replaces it. After the
  // pause the filter becomes `ab`, the effect runs again, finds both equal and returns to null.
  useEffect(() => {
    if (typed === null) return;
    // The search is in the page's address now. Going back in the history may change it again.
    if (typed === applied) return setTyped(null);
    // The other filters are copied along, because `setFilters` replaces the whole set.
    const timer = setTimeout(() => setFilters({ ...filterValues, q: typed }), SEARCH_DELAY);
    // A search that starts after the writer has left the list would lead them back to it.
    return () => clearTimeout(timer);
  }, [typed, applied, filterValues, setFilters]);

  return (
    <LabeledField source="q" staticLabel={translate('novels.list.search_title')}>
      <ResettableTextField
        id="q"
        hiddenLabel
        resettable
        margin="none"
        value={typed ?? applied}
        // The button that empties the field passes a string.
        onChange={(change: string | ChangeEvent<HTMLInputElement>) =>
          setTyped(typeof change === 'string' ? change : change.target.value)
        }
        sx={{ width: 190 }}
      />
    </LabeledField>
  );
}

function SortChoice() {
  const text = useTexts('novels.list.toolbar');
  const { sort, setSort } = useListContext();
  const label = text('sortBy_title');
  // Compares the field alone, so the direction of the current sort plays no part. The fallback
  // changes only what the menu shows, not the sort of the list.
  const current = novelSortOptions.find(({ id }) => id === sort.field) ?? novelSortOptions[0];
  return (
    <LabeledField source="sort" staticLabel={label}>
      <FormControl margin="none" sx={{ minWidth: 110 }}>
        <Select
          value={current.id}
          onChange={({ target }) => {
            // The lookup cannot fail, as the menu items are built from the same options. It brings
            // the direction that belongs to the field, such as `ASC` for `title`.
            const { id, order } = novelSortOptions.find((option) => option.id === target.value)!;
            setSort({ field: id, order });
          }}
          SelectDisplayProps={{ id: 'sort', 'aria-label': label }}
        >
          {novelSortOptions.map(({ id }) => (
            <MenuItem key={id} value={id}>
              {text(`sortOptions.${id}_title_instrumental`)}
            </MenuItem>
          ))}
        </Select>
      </FormControl>
    </LabeledField>
  );
}

/**
 * The pressed state tells screen readers which view is active, which sighted users see from the
 * filled button.
 */
function ViewChoice({ view, onViewChange }: { view: NovelView; onViewChange: (view: NovelView) => void }) {
  const text = useTexts('novels.list.toolbar');
  return (
    <LabeledField source="view" staticLabel={text('viewAs_title')}>
      <ButtonGroup aria-label={text('viewAs')}>
        {(['grid', 'list'] as const).map((name) => (
          <Button
            key={name}
            variant={name === view ? 'contained' : 'outlined'}
            aria-pressed={name === view}
            onClick={() => onViewChange(name)}
          >
            {text(`${name}_title`)}
          </Button>
        ))}
      </ButtonGroup>
    </LabeledField>
  );
}
