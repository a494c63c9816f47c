/*
 * Loads the list of novels and offers them in a searchable menu, behind a button that carries the
 * title of the open one. The id of the open novel comes from the props or else from the route, and
 * the list supplies a title that the props leave out. Choosing an entry closes the menu, calls
 * returnToWriting and then navigates with what prepareNovel returns. The list and the menu's state
 * belong to the button's component, the search text to the menu's content.
 */
import ArrowDropDown from '@mui/icons-material/ArrowDropDown';
import Check from '@mui/icons-material/Check';
import MenuBook from '@mui/icons-material/MenuBookOutlined';
import { Box, Button, Divider, ListItemIcon, ListItemText, Menu, MenuItem, Typography } from '@mui/material';
import { useRef, useState } from 'react';
import { useGetList, useLocaleState } from 'react-admin';
import type { Novel } from '#shared/records/novels';
import { useTexts } from '../../i18n/use-texts';
import { noDrag } from '../../kit/bars/WindowTitleBar';
import { returnToWriting } from '../../kit/keys/focus-new-field';
import { MenuSearch } from '../../kit/lists/MenuSearch';
import { useMenu } from '../../kit/lists/menu';
import { isSearchMatch } from '../../kit/lists/search-match';
import { useIsWide } from '../../kit/look/is-wide';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { useLateNavigate } from '../../kit/saving/UnsavedChangesGuard';
import { prepareNovel } from '../../novels/open-path';

interface NovelQuickSwitcherProps {
  currentNovelId?: string | null;
  currentNovelTitle?: string;
  size?: 'default' | 'compact';
  fullWidth?: boolean;
}

/**
 * One page of 100 novels is all that is requested, so the menu and its search cover no more than
 * these. With 120 novels, the 20 that were updated longest ago are not listed.
 */
const newestFirst = {
  pagination: { page: 1, perPage: 100 },
  sort: { field: 'updatedAt', order: 'DESC' },
} as const;

/** Shows the title of the open novel, with a menu to open another one. */
export function NovelQuickSwitcher(props: NovelQuickSwitcherProps) {
  const { currentNovelTitle, size = 'default', fullWidth = false } = props;
  const text = useTexts('system.novelQuickSwitcher');
  const routeNovelId = useOpenNovelId();
  // Null and undefined both fall back to the id from the route.
  const currentNovelId = props.currentNovelId ?? routeNovelId;
  // The empty default lets the code below search and map before the first answer. The button is
  // disabled only while that answer is pending. With an empty list after it, the menu opens and
  // says that there are no novels.
  const { data: novels = [], isPending, refetch } = useGetList<Novel>('novels', newestFirst);
  const menu = useMenu();
  const button = useRef<HTMLButtonElement>(null);
  const isOneLine = useIsWide(button, widthForOneLine[size]);

  // Undefined while the list loads, or when the open novel is not among those loaded. The button
  // then shows no date.
  const current = novels.find(({ id }) => id === currentNovelId);
  // With || an empty title also falls through to the next source, which ?? would not do.
  const title =
    currentNovelTitle ||
    current?.title ||
    (isPending ? text('loadingNovels_title') : text('selectNovel_action_instruction'));

  return (
    <>
      <Button
        ref={button}
        variant="outlined"
        disabled={isPending && novels.length === 0}
        fullWidth={fullWidth}
        startIcon={<MenuBook />}
        endIcon={<ArrowDropDown />}
        {...menu.button}
        onClick={(event) => {
          // This handler replaces the onClick that the spread of menu.button sets, so that one has
          // to be called here or its effect is lost.
          menu.button.onClick(event);
          // Each click asks for the list again. The entries already loaded stay in the menu until
          // the answer arrives.
          refetch();
        }}
        sx={{ ...noDrag, ...pill, minHeight: size === 'compact' ? 36 : 44 }}
      >
        <CurrentNovel title={title} updatedAt={current?.updatedAt} isOneLine={isOneLine} />
      </Button>
      <Menu
        {...menu.props}
        autoFocus={false}
        disableAutoFocusItem
        slotProps={{ paper: { sx: { width: 320, maxHeight: 480 } } }}
      >
        <NovelChoices novels={novels} currentNovelId={currentNovelId} onClose={menu.close} />
      </Menu>
    </>
  );
}

/**
 * A minWidth of 0 lifts MUI's own minimum, so the button can shrink in a narrow bar. The automatic
 * height lets it grow for a second line of the title.
 */
const pill = {
  borderRadius: 999,
  height: 'auto',
  maxWidth: '100%',
  minWidth: 0,
  py: 0.25,
  px: 1.5,
  textAlign: 'left',
};

function CurrentNovel(props: { title: string; updatedAt?: string; isOneLine: boolean }) {
  const { title, updatedAt, isOneLine } = props;
  const updated = useUpdatedText();
  return (
    <Box component="span" className="current-novel" sx={{ flexGrow: 1, minWidth: 0 }}>
      <Box
        component="span"
        sx={[{ overflow: 'hidden', fontWeight: 500, lineHeight: 1.25 }, isOneLine ? oneLine : twoLines]}
      >
        {title}
      </Box>
      {isOneLine && updatedAt && (
        <Typography component="span" variant="caption" noWrap sx={{ display: 'block', lineHeight: 1.2 }}>
          {updated(updatedAt)}
        </Typography>
      )}
    </Box>
  );
}

/**
 * The ellipsis needs the hidden overflow that CurrentNovel sets for both variants.
 */
const oneLine = { display: 'block', whiteSpace: 'nowrap', textOverflow: 'ellipsis' } as const;
const twoLines = {
  display: '-webkit-box',
  WebkitLineClamp: 2,
  WebkitBoxOrient: 'vertical',
  overflowWrap: 'anywhere',
} as const;

/** The width from which the title has one line and the date is below it, in pixels. */
const widthForOneLine = { default: 240, compact: 190 };

/**
 * Returns a function instead of a text, so that NovelChoices can format a date for each novel in
 * its loop, where a hook must not be called.
 */
function useUpdatedText() {
  const translate = useTexts();
  const [locale] = useLocaleState();
  return (updatedAt: string) => {
    const date = new Date(updatedAt).toLocaleDateString(locale, { dateStyle: 'medium' });
    return translate('system.novelQuickSwitcher.updated_novel', { date });
  };
}

interface NovelChoicesProps {
  novels: Novel[];
  currentNovelId: string | null;
  onClose: () => void;
}

/** The content of the menu. It is mounted when the menu opens, so the search is empty each time. */
function NovelChoices({ novels, currentNovelId, onClose }: NovelChoicesProps) {
  const text = useTexts('system.novelQuickSwitcher');
  const navigate = useLateNavigate();
  const updated = useUpdatedText();
  const [search, setSearch] = useState('');
  // Filtering keeps the order of the list, so Enter in the search field opens the most recently
  // updated match, and does nothing when there is none.
  const found = novels.filter(({ title }) => isSearchMatch(search, title));

  const open = ({ id, viewPosition }: Novel) => {
    onClose();
    returnToWriting();
    navigate(prepareNovel({ novelId: id, fallbackViewPosition: viewPosition }));
  };

  return (
    <>
      <MenuSearch
        value={search}
        onChange={setSearch}
        label={text('searchPlaceholder_action_behavior')}
        onEnter={() => found[0] && open(found[0])}
      />
      <Divider component="li" sx={{ my: 0.5 }} />
      {found.length === 0 && (
        <MenuItem disabled>{text(`${search ? 'noMatchingNovels' : 'noNovelsYet'}`)}</MenuItem>
      )}
      {found.map((novel) => {
        const isCurrent = novel.id === currentNovelId;
        return (
          <MenuItem key={novel.id} selected={isCurrent} onClick={() => open(novel)}>
            <ListItemIcon>
              {isCurrent ? <Check fontSize="small" /> : <MenuBook fontSize="small" />}
            </ListItemIcon>
            <ListItemText
              primary={novel.title || text('untitledNovel')}
              secondary={novel.updatedAt && updated(novel.updatedAt)}
              slotProps={{ primary: { noWrap: true, fontWeight: isCurrent ? 700 : undefined } }}
            />
          </MenuItem>
        );
      })}
    </>
  );
}
