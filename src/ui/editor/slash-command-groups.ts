import FormatListBulleted from '@mui/icons-material/FormatListBulleted';
import FormatListNumbered from '@mui/icons-material/FormatListNumbered';
import FormatQuote from '@mui/icons-material/FormatQuote';
import HorizontalRule from '@mui/icons-material/HorizontalRule';
import LooksThree from '@mui/icons-material/Looks3Outlined';
import LooksOne from '@mui/icons-material/LooksOneOutlined';
import LooksTwo from '@mui/icons-material/LooksTwoOutlined';
import type SvgIcon from '@mui/material/SvgIcon';
import type { Editor } from '@tiptap/core';
import { BeatIcon } from './icons';

export interface SlashCommandItem {
  name: string;
  /** A translation key, like the description. */
  label: string;
  icon: typeof SvgIcon;
  description: string;
  /** Short names, which count only when typed in full. */
  aliases?: string[];
  shouldBeHidden?: (editor: Editor) => boolean;
  action: (editor: Editor) => void;
}

export interface SlashCommandGroup {
  name: string;
  title: string;
  commands: SlashCommandItem[];
}

/** The commands of the slash menu, in their order. */
export const slashCommandGroups: SlashCommandGroup[] = [
  {
    name: 'format',
    title: 'editor.slashMenu.format',
    commands: [
      {
        name: 'heading1',
        label: 'editor.slashMenu.heading1',
        icon: LooksOne,
        description: 'editor.slashMenu.heading1Description',
        aliases: ['h1'],
        action: (editor) => editor.chain().focus().setHeading({ level: 1 }).run(),
      },
      {
        name: 'heading2',
        label: 'editor.slashMenu.heading2',
        icon: LooksTwo,
        description: 'editor.slashMenu.heading2Description',
        aliases: ['h2'],
        action: (editor) => editor.chain().focus().setHeading({ level: 2 }).run(),
      },
      {
        name: 'heading3',
        label: 'editor.slashMenu.heading3',
        icon: LooksThree,
        description: 'editor.slashMenu.heading3Description',
        aliases: ['h3'],
        action: (editor) => editor.chain().focus().setHeading({ level: 3 }).run(),
      },
      {
        name: 'bulletList',
        label: 'editor.slashMenu.bulletList',
        icon: FormatListBulleted,
        description: 'editor.slashMenu.bulletListDescription',
        aliases: ['ul'],
        action: (editor) => editor.chain().focus().toggleBulletList().run(),
      },
      {
        name: 'numberedList',
        label: 'editor.slashMenu.numberedList',
        icon: FormatListNumbered,
        description: 'editor.slashMenu.numberedListDescription',
        aliases: ['ol'],
        action: (editor) => editor.chain().focus().toggleOrderedList().run(),
      },
      {
        name: 'blockquote',
        label: 'editor.slashMenu.blockquote',
        icon: FormatQuote,
        description: 'editor.slashMenu.blockquoteDescription',
        action: (editor) => editor.chain().focus().setBlockquote().run(),
      },
      {
        name: 'beat',
        label: 'editor.slashMenu.beat',
        icon: BeatIcon,
        description: 'editor.slashMenu.beatDescription',
        shouldBeHidden: (editor) => !editor.schema.nodes.beat,
        action: (editor) => editor.chain().focus().setStoryBeat().run(),
      },
    ],
  },
  {
    name: 'insert',
    title: 'editor.slashMenu.insert',
    commands: [
      {
        name: 'horizontalRule',
        label: 'editor.slashMenu.horizontalRule',
        icon: HorizontalRule,
        description: 'editor.slashMenu.horizontalRuleDescription',
        aliases: ['hr'],
        action: (editor) => editor.chain().focus().setHorizontalRule().run(),
      },
    ],
  },
];

const plain = (text: string) => text.toLowerCase().trim();

export function offeredCommands(
  editor: Editor,
  query: string,
  translate: (key: string) => string,
): SlashCommandGroup[] {
  const sought = plain(query);
  const isOffered = ({ name, label, aliases, shouldBeHidden }: SlashCommandItem) =>
    (plain(translate(label)).includes(sought) ||
      // The English names and the aliases work in every language.
      plain(name).startsWith(sought) ||
      aliases?.some((alias) => plain(alias) === sought)) &&
    !shouldBeHidden?.(editor);
  return slashCommandGroups
    .map((group) => ({ ...group, commands: group.commands.filter(isOffered) }))
    .filter((group) => group.commands.length);
}
