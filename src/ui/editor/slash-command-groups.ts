/*
 * Holds the commands of the slash menu and picks those that fit what the writer has typed.
 * `command` fills in the translation keys from a name, and `offeredCommands` compares the query
 * with the translated label, the name and the aliases. Each command only extends a chain of editor
 * commands; running that chain is left to the caller.
 */
import FormatListBulleted from '@mui/icons-material/FormatListBulleted';
import FormatListNumbered from '@mui/icons-material/FormatListNumbered';
import FormatQuote from '@mui/icons-material/FormatQuote';
import HorizontalRule from '@mui/icons-material/HorizontalRule';
import LooksThree from '@mui/icons-material/Looks3Outlined';
import LooksOne from '@mui/icons-material/LooksOneOutlined';
import LooksTwo from '@mui/icons-material/LooksTwoOutlined';
import type SvgIcon from '@mui/material/SvgIcon';
import type { ChainedCommands, Editor } from '@tiptap/core';
import { BeatIcon } from './icons';

export interface SlashCommandItem {
  /**
   * Part of the translation keys and also matched against the query, so renaming a command changes
   * both.
   */
  name: string;
  /** A translation key, like the description. */
  label: string;
  icon: typeof SvgIcon;
  description: string;
  /** Short names, which count only when typed in full. */
  aliases?: string[];
  /**
   * Without this function the command is open to every editor.
   */
  shouldBeHidden?: (editor: Editor) => boolean;
  apply: (chain: ChainedCommands) => ChainedCommands;
}

export interface SlashCommandGroup {
  name: string;
  title: string;
  commands: SlashCommandItem[];
}

/**
 * `heading1` gets the label `editor.slashMenu.heading1` and the description
 * `editor.slashMenu.heading1Description`. Fields in `more` come last and replace these.
 */
const command = (
  name: string,
  icon: typeof SvgIcon,
  apply: SlashCommandItem['apply'],
  more?: Partial<SlashCommandItem>,
): SlashCommandItem => ({
  name,
  label: `editor.slashMenu.${name}`,
  icon,
  description: `editor.slashMenu.${name}Description`,
  apply,
  ...more,
});

/** The commands of the slash menu, in their order. */
const slashCommandGroups: SlashCommandGroup[] = [
  {
    name: 'format',
    title: 'editor.slashMenu.format',
    commands: [
      command('heading1', LooksOne, (chain) => chain.setHeading({ level: 1 }), { aliases: ['h1'] }),
      command('heading2', LooksTwo, (chain) => chain.setHeading({ level: 2 }), { aliases: ['h2'] }),
      command('heading3', LooksThree, (chain) => chain.setHeading({ level: 3 }), { aliases: ['h3'] }),
      command('bulletList', FormatListBulleted, (chain) => chain.toggleBulletList(), { aliases: ['ul'] }),
      command('numberedList', FormatListNumbered, (chain) => chain.toggleOrderedList(), { aliases: ['ol'] }),
      command('blockquote', FormatQuote, (chain) => chain.setBlockquote()),
      command('beat', BeatIcon, (chain) => chain.setStoryBeat(), {
        // `setStoryBeat` is offered only where the schema has a node for beats.
        shouldBeHidden: (editor) => !editor.schema.nodes.beat,
      }),
    ],
  },
  {
    name: 'insert',
    title: 'editor.slashMenu.insert',
    commands: [
      command('horizontalRule', HorizontalRule, (chain) => chain.setHorizontalRule(), { aliases: ['hr'] }),
    ],
  },
];

const plain = (text: string) => text.toLowerCase().trim();

export function offeredCommands(
  editor: Editor,
  query: string,
  translate: (key: string) => string,
): SlashCommandGroup[] {
  // A query of nothing but spaces becomes empty and matches every command that is not hidden.
  const plainQuery = plain(query);
  // A label may contain the query anywhere, a name has to start with it. So `h` finds the headings
  // and the horizontal rule by name, while `hr` finds the rule by its alias.
  const isOffered = ({ name, label, aliases, shouldBeHidden }: SlashCommandItem) =>
    (plain(translate(label)).includes(plainQuery) ||
      // The English names and the aliases work in every language.
      plain(name).startsWith(plainQuery) ||
      aliases?.some((alias) => plain(alias) === plainQuery)) &&
    !shouldBeHidden?.(editor);
  // Groups are copied before filtering, so the shared list stays whole for the next query. A group
  // without commands is left out together with its title.
  return slashCommandGroups
    .map((group) => ({ ...group, commands: group.commands.filter(isOffered) }))
    .filter((group) => group.commands.length);
}
