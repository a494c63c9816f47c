/*
 * Draws a button that opens a menu of story parts, with the whole at the top and then a side menu
 * for each group of the story and the lore. The selection belongs to the parent: a click on an
 * entry computes a new array from `value` and hands it to `onChange`, and the check marks follow
 * when that array comes back. Long groups pass through a search that filters them before the same
 * function draws their entries. Only the open state, the position and the search text are kept
 * here.
 */
import Add from '@mui/icons-material/Add';
import Check from '@mui/icons-material/Check';
import { Button, CircularProgress, Divider, ListItemIcon, ListItemText, Menu, MenuItem } from '@mui/material';
import { type ReactNode, useState } from 'react';
import type { PromptInput } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { MenuSearch } from '../../kit/lists/MenuSearch';
import { SideMenuItem } from '../../kit/lists/SideMenuItem';
import { isSearchMatch } from '../../kit/lists/search-match';
import { useSideMenus } from '../../kit/lists/side-menus';
import { settingsOf } from '../input-settings';
import { type ContentSelectionItem, isSameItem } from './input-values';
import { type Content, type ContentGroup, useStoryContent } from './story-content';

interface ContentSelectionMenuProps {
  input: Pick<PromptInput, 'type' | 'settings'>;
  value: ContentSelectionItem[];
  onChange: (value: ContentSelectionItem[]) => void;
}

/** The number of entries above which a group gets a search field. */
const SEARCH_THRESHOLD = 10;

/** The English caption that stored prompts of the library still have. It is shown in the language of the page. */
const LIBRARY_CAPTION = 'Add context';

/**
 * These names are both the keys of the loaded groups and the keys of their labels, and their order
 * is the order in the menu.
 */
const storyGroups: ContentGroup[] = ['acts', 'chapters', 'scenes'];
const loreGroups: ContentGroup[] = ['loreEntries', 'entriesByType', 'entriesByDetail', 'entriesByTag'];

/** Selects parts of the story to send to the model. The menu stays open, so that several can be selected in a row. */
export function ContentSelectionMenu({ input, value, onChange }: ContentSelectionMenuProps) {
  const text = useTexts('prompts.contentSelectionMenu');
  const [isOpen, setOpen] = useState(false);
  // A closing menu still needs its position, because the page may scroll under it.
  const [menuPosition, setMenuPosition] = useState({ top: 0, left: 0 });
  const sideMenus = useSideMenus(isOpen);
  // The story is requested only while the menu is open. The groups are still read when it is
  // closed and not loading, so each of them must be an array even then.
  const { groups, isLoading } = useStoryContent({ enabled: isOpen });
  // A missing or blank caption falls back to the translated one below, and so does the caption of
  // the library.
  const caption = settingsOf('content_selection', input).displayName?.trim();

  // Adds the entry, or removes it if it is already selected.
  const choose = ({ item }: Content) => {
    const others = value.filter((other) => !isSameItem(other, item));
    // A shorter list means that the item was in it. With A and B selected, choosing A leaves one
    // of two, so B is the new value. Choosing C leaves both, so C is added at the end.
    onChange(others.length < value.length ? others : [...value, item]);
  };
  // The key joins type and id, so that items of different types may have the same id.
  const choicesOf = (contents: Content[]) =>
    contents.map((content) => (
      <Choice
        key={content.item.type + content.item.id}
        content={content}
        isChosen={value.some((other) => isSameItem(other, content.item))}
        onChoose={() => choose(content)}
      />
    ));
  // An empty group stays visible but cannot be opened.
  const groupMenu = (group: ContentGroup) => {
    // Ten entries are listed plainly, while eleven get the search field and a height of 400.
    const isLong = groups[group].length > SEARCH_THRESHOLD;
    return (
      <SideMenuItem
        key={group}
        sideMenus={sideMenus}
        label={text(group)}
        opensOnHover
        inset
        disabled={groups[group].length === 0}
        height={isLong ? 400 : undefined}
      >
        {isLong ? (
          <SearchedChoices contents={groups[group]} onEnter={choose}>
            {choicesOf}
          </SearchedChoices>
        ) : (
          choicesOf(groups[group])
        )}
      </SideMenuItem>
    );
  };
  // The entries are passed to the menu as an array because a MUI menu does not accept a fragment
  // as its child. It looks through its children for the one to focus.
  return (
    <>
      <Button
        size="small"
        variant="outlined"
        startIcon={<Add />}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={({ currentTarget }) => {
          // The lower edge of the button becomes the top of the menu, so it opens right under the
          // button.
          const { bottom: top, left } = currentTarget.getBoundingClientRect();
          setMenuPosition({ top, left });
          setOpen(true);
        }}
        sx={{ height: 32 }}
      >
        {caption && caption !== LIBRARY_CAPTION ? caption : text('context')}
      </Button>
      <Menu
        // The menu keeps its position while the button moves aside to make room for new chips.
        anchorReference="anchorPosition"
        anchorPosition={menuPosition}
        open={isOpen}
        onClose={() => setOpen(false)}
      >
        {isLoading ? (
          <MenuItem disabled>
            <CircularProgress size={20} />
          </MenuItem>
        ) : (
          [
            ...choicesOf(groups.whole),
            <Divider key="after the whole" />,
            ...storyGroups.map(groupMenu),
            <Divider key="after the story" />,
            ...loreGroups.map(groupMenu),
            <Divider key="after the lore" />,
            <MenuItem key="clear" onClick={() => onChange([])}>
              <ListItemText
                inset
                primary={text('clearSelection')}
                slotProps={{ primary: { variant: 'body2' } }}
              />
            </MenuItem>,
          ]
        )}
      </Menu>
    </>
  );
}

interface SearchedChoicesProps {
  contents: Content[];
  onEnter: (content: Content) => void;
  /**
   * Draws the entries that were found. As a function it lets long and short groups share the same
   * entries.
   */
  children: (found: Content[]) => ReactNode;
}

function SearchedChoices({ contents, onEnter, children }: SearchedChoicesProps) {
  const text = useTexts('prompts.contentSelectionMenu');
  const [search, setSearch] = useState('');
  // An entry can also be found by its place or by one of its other names, which may be missing.
  const found = contents.filter(({ name, place, otherNames = [] }) =>
    isSearchMatch(search, name, place, ...otherNames),
  );
  // Enter skips entries that are hidden from the AI, because they must not be added. If the first
  // match is hidden and the second is not, it takes the second. As it toggles like a click, it
  // removes an entry that is already selected.
  const first = found.find(({ isHiddenFromAi }) => !isHiddenFromAi);
  return (
    <>
      <MenuSearch
        value={search}
        onChange={setSearch}
        label={text('search')}
        onEnter={() => first && onEnter(first)}
      />
      {found.length === 0 && <MenuItem disabled>{text('nothingFound')}</MenuItem>}
      {children(found)}
    </>
  );
}

interface ChoiceProps {
  content: Content;
  isChosen: boolean;
  onChoose: () => void;
  /** Set by the menu on the entry that gets the focus first. */
  autoFocus?: boolean;
  /**
   * Comes from the menu too, which uses it to make one entry reachable with the Tab key.
   */
  tabIndex?: number;
}

/**
 * The remaining props are those that the menu sets on its children. They have to reach the
 * MenuItem, or the keyboard focus would not land on an entry. They are spread first, so that the
 * props written here win.
 */
function Choice({ content, isChosen, onChoose, ...menuProps }: ChoiceProps) {
  const translate = useTexts();
  const { name, place, isHiddenFromAi } = content;
  return (
    <MenuItem
      {...menuProps}
      role="menuitemcheckbox"
      aria-checked={isChosen}
      // An entry that was selected before it was hidden from the AI can still be removed.
      disabled={isHiddenFromAi && !isChosen}
      onClick={onChoose}
    >
      {isChosen && (
        <ListItemIcon>
          <Check fontSize="small" />
        </ListItemIcon>
      )}
      <ListItemText
        inset={!isChosen}
        primary={name}
        secondary={isHiddenFromAi ? translate('lore.keptFromAi') : place}
        slotProps={{
          primary: { variant: 'body2', noWrap: true },
          secondary: { variant: 'caption', noWrap: true },
        }}
      />
    </MenuItem>
  );
}
