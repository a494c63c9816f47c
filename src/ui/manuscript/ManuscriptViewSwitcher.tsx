/*
 * Works out from the address which part of the novel is open, and shows it on a button with a
 * menu. The view has no state of its own: a choice in the menu navigates, the new address gives a
 * new view, and label and menu follow from it. The manuscript text reads the same hook, so the two
 * agree. Which rows and titles appear depends on the structure mode of the novel.
 */
import Check from '@mui/icons-material/Check';
import ExpandMore from '@mui/icons-material/ExpandMore';
import MenuBook from '@mui/icons-material/MenuBookOutlined';
import {
  Box,
  Button,
  ListItemIcon,
  ListItemText,
  ListSubheader,
  Menu,
  MenuItem,
  Typography,
} from '@mui/material';
import { memo, type ReactNode, useRef } from 'react';
import { useMatch, useNavigate } from 'react-router';
import { useTexts } from '../i18n/use-texts';
import { returnToWriting } from '../kit/keys/focus-new-field';
import { type MenuState, useMenu } from '../kit/lists/menu';
import { useIsWide } from '../kit/look/is-wide';
import { useNovelEditor } from '../novel/NovelEditorProvider';
import { chaptersOf, type NovelStructure, scenesOf } from '../novel/novel-structure';

/** The part of the manuscript that the address names. If that part was deleted, it is the whole novel. */
export function useManuscriptView() {
  const structure = useNovelEditor().novelStructure!;
  // The star takes everything after the view, and only its first segment is the id. For
  // /novels/7/manuscript/chapter/c3/x, the view is chapter, the star holds c3/x, and the id is c3.
  const match = useMatch('/novels/:novelId/manuscript/:view/*');
  const view = match?.params.view ?? 'all';
  const id = match?.params['*']?.split('/')[0];
  if (isGone(structure, view, id)) return { view: 'all' };
  // At most one id is set, and only for its own kind of view. A scene sets neither, so readers
  // learn only that the view is a scene.
  return { view, actId: view === 'act' ? id : undefined, chapterId: view === 'chapter' ? id : undefined };
}

/**
 * Looks for the id among the parts of the kind that the view names. A view such as all has no list
 * and is never gone, while an act, chapter or scene without an id matches nothing and counts as
 * gone.
 */
function isGone(structure: NovelStructure, view: string, id: string | undefined): boolean {
  const parts = { act: structure.acts, chapter: chaptersOf(structure), scene: scenesOf(structure) }[view];
  return parts !== undefined && !parts.some((part) => part.id === id);
}

type View = ReturnType<typeof useManuscriptView>;

/** Shows which part of the novel is open, with a menu to open another one. */
export function ManuscriptViewSwitcher() {
  // The label is handed on as two plain strings, so the memoized button renders again for a change
  // of the novel only if its text differs.
  const [first, second] = useLabel(useNovelEditor().novelStructure!, useManuscriptView());
  return <ViewButton first={first} second={second} />;
}

/** The width from which the button has room for a second line, in pixels. */
const widthForTwoLines = 260;

/**
 * The second line needs a button that is wide enough, measured on the button itself and not the
 * window. The accessible name follows the same condition and so matches the visible text. The menu
 * is mounted only while open, which spares the work for its rows until then.
 */
const ViewButton = memo(function ViewButton({ first, second }: { first: string; second: string }) {
  const text = useTexts('novels.manuscript.novelViewSwitcher');
  const button = useRef<HTMLButtonElement>(null);
  const isWide = useIsWide(button, widthForTwoLines);
  const menu = useMenu();
  const title = text('label', { view: isWide && second ? `${first} — ${second}` : first });
  return (
    <>
      <Button
        ref={button}
        color="inherit"
        fullWidth
        endIcon={<ExpandMore />}
        aria-label={title}
        title={title}
        {...menu.button}
        sx={pill}
      >
        <Box sx={{ minWidth: 0 }}>
          <Typography component="span" sx={firstLine}>
            {first}
          </Typography>
          {isWide && second && (
            <Typography component="span" noWrap sx={secondLine}>
              {second}
            </Typography>
          )}
        </Box>
      </Button>
      {menu.props.open && <ViewMenu menu={menu} />}
    </>
  );
});

/**
 * The automatic height lets the button grow beyond 40 pixels for titles that take more lines.
 */
const pill = {
  justifyContent: 'space-between',
  textAlign: 'left',
  borderRadius: 5,
  minHeight: 40,
  height: 'auto',
  px: 2,
  py: 0.5,
} as const;
/**
 * The clamp to two lines works only together with this display value, the vertical orientation and
 * the hidden overflow.
 */
const firstLine = {
  display: '-webkit-box',
  WebkitLineClamp: 2,
  WebkitBoxOrient: 'vertical',
  overflow: 'hidden',
  fontSize: '0.85rem',
  fontWeight: 700,
  lineHeight: 1.25,
} as const;
const secondLine = {
  display: 'block',
  fontSize: '0.72rem',
  lineHeight: 1.25,
  color: 'text.secondary',
} as const;

/**
 * Returns the two lines of the button. A view that does not fit the structure mode, such as an act
 * in a novel without acts, falls through to the label of the whole novel.
 */
function useLabel(structure: NovelStructure, { actId, chapterId }: View): [string, string] {
  const text = useTexts('novels.manuscript.novelViewSwitcher');
  const { acts, structureMode: mode } = structure;
  if (mode === 'acts_chapters_scenes' && actId) {
    const act = acts.find(({ id }) => id === actId);
    return [act?.title || text('untitledAct'), text('fullAct')];
  }
  // Without a chapter id, no act matches, and the whole novel is named below.
  const act = acts.find(({ chapters }) => chapters.some(({ id }) => id === chapterId));
  if (mode !== 'scenes_only' && act) {
    // The number counts within the act, from 1, and shows only if the title is empty: an untitled
    // chapter at index 2 is number 3.
    const index = act.chapters.findIndex(({ id }) => id === chapterId);
    const number = text('chapterNumber', { chapterNumber: index + 1 });
    const actTitle = mode === 'acts_chapters_scenes' ? act.title || text('untitledAct') : '';
    return [act.chapters[index]!.title || number, actTitle];
  }
  // Reached for the whole novel and also for a single scene, which has no label of its own.
  return [text('everything_novel'), text('fullManuscript_novel')];
}

function ViewMenu({ menu }: { menu: MenuState }) {
  const structure = useNovelEditor().novelStructure!;
  const view = useManuscriptView();
  const text = useTexts('novels.manuscript.novelViewSwitcher');
  const navigate = useNavigate();
  // The path serves as React key and as the end of the address, so it must be unique in the menu.
  // The check mark of the selected row takes the place of its icon.
  const row = (path: string, label: string, isSelected: boolean, icon?: ReactNode) => (
    <MenuItem
      key={path}
      selected={isSelected}
      onClick={menu.choose(() => {
        returnToWriting();
        // The state is kept with the history entry and not in the address, so a choice made here
        // can be told from a link to the same part.
        navigate(`/novels/${structure.id}/manuscript/${path}`, { state: { isChosen: true } });
      })}
    >
      <ListItemIcon>{isSelected ? <Check fontSize="small" /> : icon}</ListItemIcon>
      <ListItemText slotProps={{ primary: { variant: 'body2', noWrap: true } }}>{label}</ListItemText>
    </MenuItem>
  );
  const wholeNovel = text('everythingFullNovel_novel');
  // Numbers start at 1 in each list that is passed in, so with visible acts they start again in
  // every act.
  const chapterRows = (chapters: { id: string; title: string }[]) =>
    chapters.map(({ id, title }, index) => {
      const chapterTitle = title || text('untitledChapter');
      const label = text('chapterTitle', { chapterNumber: index + 1, chapterTitle });
      return row(`chapter/${id}`, label, id === view.chapterId);
    });
  // The rows are flat arrays with keys and not fragments, because the menu of Material UI does not
  // accept a fragment as a child.
  return (
    <Menu {...menu.props} slotProps={{ paper: { sx: { width: 340, maxHeight: '70vh' } } }}>
      {row('all', wholeNovel, view.view === 'all', <MenuBook fontSize="small" />)}
      {structure.structureMode === 'acts_chapters_scenes' &&
        structure.acts.flatMap(({ id, title, chapters }) => [
          <ListSubheader key={id} sx={{ lineHeight: 2.6 }}>
            {title || text('untitledAct')}
          </ListSubheader>,
          row(`act/${id}`, text('fullAct'), id === view.actId),
          ...chapterRows(chapters),
        ])}
      {structure.structureMode === 'chapters_scenes' &&
        structure.acts.flatMap(({ chapters }) => chapterRows(chapters))}
    </Menu>
  );
}
