/*
 * Draws the fixed bar of controls for both the manuscript and the storyboard. With a storyboard
 * layout, the choice of layout replaces the view switcher, and the buttons that belong to the text
 * are left out. While the search is open, the find bar takes the place of all controls. The bar
 * also measures itself and the app bar, and publishes the heights as CSS variables on the root
 * element, from which its own position and the scroll offset of the page are taken.
 */
import History from '@mui/icons-material/History';
import Search from '@mui/icons-material/Search';
import TextFormat from '@mui/icons-material/TextFormat';
import ViewSidebar from '@mui/icons-material/ViewSidebarOutlined';
import { Box, Paper, ToggleButton, Typography } from '@mui/material';
import { type RefObject, useLayoutEffect, useRef } from 'react';
import { Link } from 'react-router';
import { useTexts } from '../i18n/use-texts';
import { RoundButton } from '../kit/bars/RoundButton';
import { ChoiceButtons } from '../kit/fields/ChoiceButtons';
import { useMenu } from '../kit/lists/menu';
import { Tooltip } from '../kit/look/Tooltip';
import { useOpenNovelId } from '../kit/open-novel-id';
import { useOpenNovel } from '../novel/NovelEditorProvider';
import { useWordCount } from '../novel/use-scene-texts';
import { toolbarButtons } from './added-parts';
import { FormatSettingsPopover } from './FormatSettingsPopover';
import { FindBar } from './find/FindBar';
import { useOptionalNovelSearch, useSearchValue } from './find/NovelSearchProvider';
import { ManuscriptViewSwitcher } from './ManuscriptViewSwitcher';
import { useOutlineSidebar } from './outline-preference';

export type StoryboardLayout = 'list' | 'masonry';

interface ManuscriptToolbarProps {
  /** The layout of the cards, in the storyboard. */
  storyboardLayout?: {
    /**
     * Only one of the two layouts is offered at a time: this one in a novel of scenes only, the
     * one for chapters in a novel of chapters without acts.
     */
    sceneLayout: StoryboardLayout;
    chapterLayout: StoryboardLayout;
    onSceneLayoutChange: (layout: StoryboardLayout) => void;
    onChapterLayoutChange: (layout: StoryboardLayout) => void;
  };
}

/** The toolbar below the app bar. Clicks between its controls reach the text behind it. */
export function ManuscriptToolbar({ storyboardLayout }: ManuscriptToolbarProps) {
  // Shared by the box, which fills it, and the hook that measures the heights.
  const bar = useRef<HTMLDivElement>(null);
  usePublishedHeights(bar);
  const isSearching = useSearchValue(({ state }) => state.isOpen);
  return (
    <Box ref={bar} data-tamberlyn-context-bar sx={barSx}>
      <Paper elevation={0} sx={controlsSx}>
        {isSearching ? (
          <FindBar />
        ) : (
          <>
            <Box sx={{ flexGrow: 1, minWidth: 0 }}>
              {storyboardLayout ? <LayoutChoice {...storyboardLayout} /> : <ManuscriptViewSwitcher />}
            </Box>
            <WordCount />
            {!storyboardLayout && (
              <>
                <FormatButton />
                <SearchButton />
                {toolbarButtons.map((Button, index) => (
                  <Button key={index} />
                ))}
              </>
            )}
            <RevisionsButton />
            {!storyboardLayout && <OutlineToggle />}
          </>
        )}
      </Paper>
    </Box>
  );
}

/**
 * The fallbacks in the variables place the bar until real values are set. The box spans the full
 * width beside the sidebar and ignores the pointer, and the paper inside it has to turn pointer
 * events on again for its controls to work.
 */
const barSx = {
  position: 'fixed',
  top: 'var(--tamber-appbar-height, 56px)',
  left: 'var(--ra-sidebar-width, 0px)',
  right: 0,
  zIndex: 'drawer',
  display: 'flex',
  justifyContent: 'center',
  minHeight: 58,
  px: 2,
  pointerEvents: 'none',
} as const;

/** The width below which the controls shrink, as beside an open sidebar in a narrow window. */
const inTightBar = '@container (max-width: 480px)';

/**
 * The container type makes the query for a tight bar measure this element and not the window. An
 * element cannot match a query on its own size, which is why the rules in the query address only
 * its children.
 */
const controlsSx = {
  containerType: 'inline-size',
  display: 'flex',
  alignItems: 'center',
  gap: 1,
  width: '100%',
  // The width of the text below it: the column in `NovelLayout` without its padding.
  maxWidth: 1280 - 32,
  minHeight: 50,
  px: 1,
  borderRadius: '0 0 16px 16px',
  border: 1,
  borderTop: 0,
  borderColor: 'divider',
  pointerEvents: 'auto',
  [inTightBar]: {
    '& > :not(:first-child)': { ml: '-5px' },
    '& > :first-child .MuiButton-root': { minWidth: 0, px: 0.5 },
    '& .MuiButton-endIcon': { m: 0 },
  },
} as const;

/** Sets CSS variables with the heights of the bars. */
function usePublishedHeights(bar: RefObject<HTMLElement | null>) {
  // A layout effect runs before the browser paints, so the first frame already has the right
  // offsets. The ref object stays the same, so this runs once per mount, and the app bar is looked
  // up only then.
  useLayoutEffect(() => {
    const { style } = document.documentElement;
    const appBar = document.querySelector<HTMLElement>('[data-note-dialog-safe]');
    const publish = () => {
      // Without an app bar, this assumes the same 56 pixels as the fallback in the styles. With a
      // toolbar of 58 pixels, the offset then becomes 114px.
      const appBarHeight = appBar?.offsetHeight ?? 56;
      const barHeight = bar.current?.offsetHeight ?? 0;
      style.setProperty('--tamber-appbar-height', `${appBarHeight}px`);
      style.setProperty('--tamber-context-bar-height', `${barHeight}px`);
      style.setProperty('--tamber-context-layout-offset', `${appBarHeight + barHeight}px`);
    };
    // Measured at once, since the observer reports only later.
    publish();
    // Elements that are scrolled to the top stop below the bars.
    style.setProperty('scroll-padding-top', 'var(--tamber-context-layout-offset)');
    // Either bar can change its height on its own, for example when the window gets narrower, and
    // the offset is the sum of both.
    const observer = new ResizeObserver(publish);
    for (const element of [appBar, bar.current]) if (element) observer.observe(element);
    // The observer stops first, so that no late report can set the variables again. The height of
    // the app bar is not in the list and keeps its last value.
    return () => {
      observer.disconnect();
      for (const name of [
        '--tamber-context-bar-height',
        '--tamber-context-layout-offset',
        'scroll-padding-top',
      ])
        style.removeProperty(name);
    };
  }, [bar]);
}

/**
 * Offers a list or masonry for the parts that the structure mode puts on top. A novel with acts
 * has no choice here.
 */
function LayoutChoice(layout: NonNullable<ManuscriptToolbarProps['storyboardLayout']>) {
  const text = useTexts('novels.storyboard');
  const mode = useOpenNovel()!.structureMode;
  if (mode === 'acts_chapters_scenes') return null;
  // Name, value and handler are picked together, so they cannot get mixed up. The name is also the
  // start of the text keys: in a novel of scenes only, the options are labelled by
  // sceneLayout.list and sceneLayout.masonry.
  const [name, value, onChange] =
    mode === 'scenes_only'
      ? (['sceneLayout', layout.sceneLayout, layout.onSceneLayoutChange] as const)
      : (['chapterLayout', layout.chapterLayout, layout.onChapterLayoutChange] as const);
  return (
    <ChoiceButtons
      options={['list', 'masonry']}
      labelOf={(option) => text(`${name}.${option}`)}
      value={value}
      onChange={onChange}
      aria-label={text(`${name}.label`)}
    />
  );
}

/** The word count of the novel. Its place is reserved until the words have been counted. */
const WordCount = () => (
  <Typography
    variant="body2"
    data-testid="context-bar-word-count"
    sx={{
      minWidth: 96,
      textAlign: 'right',
      whiteSpace: 'nowrap',
      color: 'text.secondary',
      fontVariantNumeric: 'tabular-nums',
      '&:last-child': { pr: 2 },
      [inTightBar]: { '&:not(:last-child)': { display: 'none' } },
    }}
  >
    <Words />
  </Typography>
);

/**
 * Compares with null, because a novel with 0 words still shows its count. Before that, the result
 * is false, for which React renders nothing.
 */
function Words() {
  const translate = useTexts();
  const count = useWordCount();
  return count !== null && translate('editor.novelEditor.appBar.wordCount', { count });
}

/**
 * One menu state drives both the button and the popover. The popup attribute comes after the
 * spread props, so it wins over one they may contain.
 */
function FormatButton() {
  const translate = useTexts();
  const popover = useMenu();
  return (
    <>
      <RoundButton
        label={translate('editor.novelEditor.appBar.format_title')}
        {...popover.button}
        aria-haspopup="dialog"
      >
        <TextFormat fontSize="small" />
      </RoundButton>
      <FormatSettingsPopover {...popover.props} />
    </>
  );
}

/**
 * Needs the search provider around it, as the assertion says. The toolbar leaves this button out
 * in the storyboard.
 */
function SearchButton() {
  const translate = useTexts();
  const { openSearch } = useOptionalNovelSearch()!;
  return (
    <RoundButton
      label={translate('editor.novelEditor.appBar.search.open_title')}
      data-testid="novel-search-toggle"
      onClick={openSearch}
    >
      <Search fontSize="small" />
    </RoundButton>
  );
}

/**
 * Renders as a router link, so it can be opened in a new tab, and a plain click does not reload
 * the page.
 */
function RevisionsButton() {
  const translate = useTexts();
  const link = { component: Link, to: `/novels/${useOpenNovelId()}/revisions` };
  return (
    <RoundButton label={translate('editor.novelEditor.appBar.revisions')} {...link}>
      <History fontSize="small" />
    </RoundButton>
  );
}

/**
 * The label names what a click will do and not the current state: an open outline reads as Hide.
 * The handler ignores the value of the button and flips the stored setting.
 */
function OutlineToggle() {
  const translate = useTexts();
  const { isOutlineSidebarOpen: isOpen, setIsOutlineSidebarOpen } = useOutlineSidebar();
  const label = translate(`editor.novelEditor.appBar.outline${isOpen ? 'Hide' : 'Show'}_action_command`);
  return (
    <Tooltip title={label}>
      <ToggleButton
        value="outline"
        selected={isOpen}
        aria-label={label}
        data-testid="outline-toggle"
        onChange={() => setIsOutlineSidebarOpen(!isOpen)}
        sx={{ width: 40, height: 40, borderRadius: 2 }}
      >
        <ViewSidebar fontSize="small" />
      </ToggleButton>
    </Tooltip>
  );
}
