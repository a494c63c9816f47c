/*
 * Lists block commands while the slash plugin reports a trigger, narrows them by the typed query
 * and runs the chosen one. `SlashMenu` copies the trigger out of the plugin's state and mounts
 * `OpenMenu` unless that trigger was dismissed. The focus stays in the text, so `OpenMenu`
 * receives keys through a handler that it places in `editor.storage.slashCommand`. Enter and a
 * click both end in `run`.
 */
import List from '@mui/material/List';
import ListItemButton from '@mui/material/ListItemButton';
import ListItemIcon from '@mui/material/ListItemIcon';
import ListItemText from '@mui/material/ListItemText';
import ListSubheader from '@mui/material/ListSubheader';
import Paper from '@mui/material/Paper';
import Popper, { type PopperProps } from '@mui/material/Popper';
import type { Editor } from '@tiptap/core';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useTexts } from '../i18n/use-texts';
import { type SlashTrigger, slashCommandKey } from './slash-command';
import { offeredCommands, type SlashCommandGroup, type SlashCommandItem } from './slash-command-groups';
import { useEditorTransactionListener } from './transactions';

/**
 * Pixels that `menuAnchor` adds to the menu's height. They are counted from the top of the line,
 * so they must cover the line itself and the 8 pixels of offset as well as the gap to the window's
 * edge.
 */
const spaceBelow = 40;

/**
 * Flipping is off because `menuAnchor` already moves the anchor up when space is short. The object
 * lives outside the component so that it stays the same between renders.
 */
const popperOptions: PopperProps['popperOptions'] = {
  strategy: 'fixed',
  modifiers: [
    { name: 'offset', options: { offset: [16, 8] } },
    { name: 'flip', enabled: false },
  ],
};

/** The menu of block commands below a typed "/". */
export function SlashMenu({ editor }: { editor: Editor }) {
  const [trigger, setTrigger] = useState(() => slashCommandKey.getState(editor.state) ?? null);
  useEditorTransactionListener(editor, () => setTrigger(slashCommandKey.getState(editor.state) ?? null));
  // Holds the trigger object itself and is compared by identity. The menu stays closed while the
  // plugin returns that same object and can open again with a new one.
  const [dismissed, setDismissed] = useState<SlashTrigger | null>(null);
  if (!trigger || trigger === dismissed) return null;
  return <OpenMenu editor={editor} trigger={trigger} onDismiss={() => setDismissed(trigger)} />;
}

interface OpenMenuProps {
  editor: Editor;
  trigger: SlashTrigger;
  onDismiss: () => void;
}

function OpenMenu({ editor, trigger, onDismiss }: OpenMenuProps) {
  const translate = useTexts();
  const groups = useMemo(
    () => offeredCommands(editor, trigger.query, translate),
    [editor, trigger.query, translate],
  );
  // The flat order is the order in which `MenuList` draws the groups, so the arrow keys pass from
  // the end of one group to the start of the next.
  const items = groups.flatMap((group) => group.commands);
  const [index, setIndex] = useState(0);
  // A new query may offer fewer commands, until the effect below has run.
  const selected = items[index] ?? items[0];
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new query starts at the first item again
  useEffect(() => setIndex(0), [trigger.query]);
  // The trigger doubles as the range of the typed text. Its deletion and the command share one
  // chain, so the command works on a document without the "/" and the query. A click may have
  // taken the focus, hence the call at the end.
  const run = ({ apply }: SlashCommandItem) => {
    apply(editor.chain().deleteRange(trigger)).run();
    editor.view.focus();
  };

  // Without a dependency list, this runs after each render, so the handler sees the current
  // `index`, `items` and `selected`. The cleanup clears the old handler first, and also when the
  // menu unmounts.
  useEffect(() => {
    const { slashCommand } = editor.storage;
    // Returns true for keys that it used. The arrows wrap around: with 5 items, up from 0 gives (0
    // + 4) % 5 = 4, and down from 4 gives 0. The test of `selected` comes before them and so
    // prevents a remainder by zero.
    slashCommand.onKeyDown = (event) => {
      const { key } = event;
      // Escape is handled before the test for a selected item, so it also dismisses a trigger
      // whose query matches no command.
      if (key === 'Escape') {
        event.stopPropagation();
        onDismiss();
      } else if (!selected) return false;
      else if (key === 'ArrowDown') setIndex((index + 1) % items.length);
      else if (key === 'ArrowUp') setIndex((index + items.length - 1) % items.length);
      else if (key === 'Enter') run(selected);
      else return false;
      return true;
    };
    return () => {
      slashCommand.onKeyDown = null;
    };
  });

  const menu = useRef<HTMLDivElement>(null);
  useActiveOption(editor, selected?.name);
  // A virtual element for Popper, which asks for the rectangle whenever it updates the position
  // and so gets the current caret line. The height counts as 0 until the menu is mounted.
  const anchor = useMemo(
    () => ({
      contextElement: editor.view.dom,
      getBoundingClientRect: () => menuAnchor(editor, menu.current?.offsetHeight ?? 0),
    }),
    [editor],
  );
  return (
    <Popper
      open={items.length > 0}
      role="presentation"
      anchorEl={anchor}
      placement="bottom-start"
      popperOptions={popperOptions}
      data-editor-tools
      sx={{ zIndex: 'tooltip', maxWidth: '16rem' }}
    >
      <Paper
        ref={menu}
        elevation={8}
        className="slash-command"
        role="listbox"
        aria-label={translate('editor.slashMenu.label')}
      >
        <MenuList groups={groups} selected={selected} onChoose={run} />
      </Paper>
    </Popper>
  );
}

/** Tells screen readers which command is selected. The focus stays in the text while the arrow keys choose. */
function useActiveOption({ view: { dom } }: Editor, name: string | undefined) {
  // The attribute must name the id that `MenuList` gives the option, so both use `optionId`. The
  // cleanup keeps it from pointing at an option that is gone.
  useEffect(() => {
    if (name) dom.setAttribute('aria-activedescendant', optionId(name));
    return () => dom.removeAttribute('aria-activedescendant');
  }, [dom, name]);
}

const optionId = (name: string) => `slash-command-${name}`;

/**
 * The place of the "/", moved up if the menu would not fit below it. The "/" begins the line of the caret. Its position when
 * the menu was drawn may no longer exist, because others can delete text above it.
 */
function menuAnchor({ state, view }: Editor, menuHeight: number): DOMRect {
  const { top, bottom, left } = view.coordsAtPos(state.selection.$from.start());
  // With the line at 700, a menu of 300 and a window of 900, the excess is 700 + 300 + 40 - 900 =
  // 140, and the anchor moves to 560. A menu that fits gives a negative sum, which becomes 0.
  const excess = Math.max(0, top + menuHeight + spaceBelow - window.innerHeight);
  return new DOMRect(left, top - excess, 0, bottom - top);
}

interface MenuListProps {
  groups: SlashCommandGroup[];
  selected: SlashCommandItem | undefined;
  onChoose: (item: SlashCommandItem) => void;
}

/**
 * Selection is tested by object identity, so `selected` must come from these same `groups`. The
 * options stay out of the Tab order because the focus belongs in the text.
 */
function MenuList({ groups, selected, onChoose }: MenuListProps) {
  const translate = useTexts();
  return groups.map((group) => (
    <List
      key={group.name}
      role="group"
      aria-label={translate(group.title)}
      dense
      sx={{ pt: 0.5, maxWidth: 360, minWidth: '13rem' }}
      subheader={
        <ListSubheader role="presentation" sx={{ lineHeight: 2.2 }}>
          {translate(group.title)}
        </ListSubheader>
      }
    >
      {group.commands.map((item) => (
        <ListItemButton
          key={item.name}
          id={optionId(item.name)}
          role="option"
          aria-selected={item === selected}
          tabIndex={-1}
          selected={item === selected}
          onClick={() => onChoose(item)}
          sx={{ '&.Mui-selected': { backgroundColor: 'action.selected' } }}
        >
          <ListItemIcon sx={{ minWidth: 36 }}>
            <item.icon fontSize="small" />
          </ListItemIcon>
          <ListItemText>{translate(item.label)}</ListItemText>
        </ListItemButton>
      ))}
    </List>
  ));
}
