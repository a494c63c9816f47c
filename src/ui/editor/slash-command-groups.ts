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
  label: string;
  icon: typeof SvgIcon;
  description: string;
  /** Short words that stand for the whole label. */
  aliases?: string[];
  shouldBeHidden?: (editor: Editor) => boolean;
  action: (editor: Editor) => void;
}

export interface SlashCommandGroup {
  name: string;
  title: string;
  commands: SlashCommandItem[];
}

/** What the slash menu offers, in its order. The texts are shown as they stand in every language. */
export const slashCommandGroups: SlashCommandGroup[] = [
  {
    name: 'format',
    title: 'Format',
    commands: [
      {
        name: 'heading1',
        label: 'Heading 1',
        icon: LooksOne,
        description: 'High priority section title',
        aliases: ['h1'],
        action: (editor) => editor.chain().focus().setHeading({ level: 1 }).run(),
      },
      {
        name: 'heading2',
        label: 'Heading 2',
        icon: LooksTwo,
        description: 'Medium priority section title',
        aliases: ['h2'],
        action: (editor) => editor.chain().focus().setHeading({ level: 2 }).run(),
      },
      {
        name: 'heading3',
        label: 'Heading 3',
        icon: LooksThree,
        description: 'Low priority section title',
        aliases: ['h3'],
        action: (editor) => editor.chain().focus().setHeading({ level: 3 }).run(),
      },
      {
        name: 'bulletList',
        label: 'Bullet List',
        icon: FormatListBulleted,
        description: 'Unordered list of items',
        aliases: ['ul'],
        action: (editor) => editor.chain().focus().toggleBulletList().run(),
      },
      {
        name: 'numberedList',
        label: 'Numbered List',
        icon: FormatListNumbered,
        description: 'Ordered list of items',
        aliases: ['ol'],
        action: (editor) => editor.chain().focus().toggleOrderedList().run(),
      },
      {
        name: 'blockquote',
        label: 'Blockquote',
        icon: FormatQuote,
        description: 'Element for quoting',
        action: (editor) => editor.chain().focus().setBlockquote().run(),
      },
      {
        name: 'beat',
        label: 'Scene Beat',
        icon: BeatIcon,
        description: 'A new beat for a scene',
        shouldBeHidden: (editor) => !editor.schema.nodes.beat,
        action: (editor) => editor.chain().focus().setStoryBeat().run(),
      },
    ],
  },
  {
    name: 'insert',
    title: 'Insert',
    commands: [
      {
        name: 'horizontalRule',
        label: 'Horizontal Rule',
        icon: HorizontalRule,
        description: 'Insert a horizontal divider',
        aliases: ['hr'],
        action: (editor) => editor.chain().focus().setHorizontalRule().run(),
      },
    ],
  },
];

const plain = (text: string) => text.toLowerCase().trim();

export function offeredCommands(editor: Editor, query: string): SlashCommandGroup[] {
  const sought = plain(query);
  const isOffered = ({ label, aliases, shouldBeHidden }: SlashCommandItem) =>
    (plain(label).includes(sought) || aliases?.some((alias) => plain(alias) === sought)) &&
    !shouldBeHidden?.(editor);
  return slashCommandGroups
    .map((group) => ({ ...group, commands: group.commands.filter(isOffered) }))
    .filter((group) => group.commands.length);
}
