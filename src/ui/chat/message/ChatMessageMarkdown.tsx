/*
 * Splits a message into Markdown blocks and draws each one as a memoized component, so a growing
 * reply parses only the blocks whose text has changed. A paced counter limits how many blocks
 * appear at once. Each block goes through drawText, which filters addresses, applies search marks
 * and falls back to plain text. The styles at the end are built once for each of the two kinds of
 * bubble and read their colours from the theme.
 */
import { Box, Link } from '@mui/material';
import { alpha, type Theme } from '@mui/material/styles';
import { type KeyboardEvent, memo, type ReactNode, useEffect, useMemo, useState } from 'react';
import { flushSync } from 'react-dom';
import Markdown, { type Components, type Options } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { useWebLink } from '../../kit/link';
import { PacedDrawing } from '../../kit/paced-drawing';
import { splitMarkdown } from './markdown-blocks';
import {
  drawMarks,
  isRepetitive,
  keepLineBreaks,
  linkRemoteImages,
  type MarksByBlock,
  parsePlainText,
  refuseDeepText,
  type SearchMark,
} from './markdown-plugins';

interface ChatMessageMarkdownProps {
  content: string;
  /** The role of the sender. `user` has colours for a background in the primary colour. */
  tone: string;
  /**
   * Looked up by block index, so the marks must be computed from the same split of the same
   * content.
   */
  marks?: MarksByBlock;
}

/** Renders the text of a message. It never loads remote content and never runs scripts. */
export const ChatMessageMarkdown = memo(({ content, tone, marks }: ChatMessageMarkdownProps) => {
  const blocks = useMemo(() => splitMarkdown(content), [content]);
  // While blocks are still waiting to be drawn, the box is marked as busy for assistive
  // technology. The attribute disappears when the count has caught up.
  const drawnCount = useDrawnCount(blocks.length);
  return (
    <Box aria-busy={drawnCount < blocks.length || undefined} sx={tone === 'user' ? userText : assistantText}>
      {blocks.slice(0, drawnCount).map((block, index) => (
        <Block key={index} text={block} marks={marks?.[index]} />
      ))}
    </Box>
  );
});

const MAX_NEW_BLOCKS = 200;

/**
 * The number of blocks to draw. A model may add thousands at once. They are drawn bit by bit, so that the writer can type
 * in between.
 */
function useDrawnCount(total: number): number {
  // What exists at mounting is drawn in full, with room for 200 more. A message that starts with
  // 50 blocks has a count of 250; if it grows to 1000, the count goes to 450, 650, 850 and 1050.
  // The count never goes down.
  const [count, setCount] = useState(total + MAX_NEW_BLOCKS);
  // Kept in state so that one drawing object serves the component for its whole life. The updater
  // form reads the current count, which this callback from the first render could not see
  // otherwise, and flushSync finishes the rendering within the step.
  const [drawing] = useState(
    () => new PacedDrawing(() => flushSync(() => setCount((drawn) => drawn + MAX_NEW_BLOCKS))),
  );
  // Each step changes the count, which runs this effect again and asks for the next step until the
  // total is reached.
  useEffect(() => {
    if (count < total) drawing.soon();
  }, [count, total, drawing]);
  // Cancels a step that is still waiting when the message goes away.
  useEffect(() => () => void drawing.cancel(), [drawing]);
  return count;
}

const Block = memo(({ text, marks }: { text: string; marks?: readonly SearchMark[] }) => (
  <div data-chat-block="">{drawText(text, marks)}</div>
));

/** Renders Markdown. A text that would take too long or that fails is shown as plain text. */
export function drawText(text: string, marks?: readonly SearchMark[]): ReactNode {
  // Markdown is called as a function and not rendered as an element. It therefore parses right
  // here, and the try block below can catch what the parser or a plugin throws.
  const draw = (...plugins: NonNullable<Options['remarkPlugins']>) =>
    Markdown({
      remarkPlugins: [...plugins, keepLineBreaks],
      rehypePlugins: marks ? [linkRemoteImages, () => drawMarks(marks)] : [linkRemoteImages],
      urlTransform: keepSafeAddress,
      components,
      children: text,
    });
  // This check has to come before parsing: the catch below helps against errors, but not against a
  // parse that merely takes very long.
  if (isRepetitive(text)) return draw(parsePlainText);
  try {
    return draw(remarkGfm, refuseDeepText);
  } catch {
    return draw(parsePlainText);
  }
}

/**
 * The schemes allowed for each attribute. Links may use http, https or mailto, and images must be
 * embedded as PNG, JPEG, GIF or WebP data.
 */
const schemes = { href: /^(?:https?|mailto):/i, src: /^data:image\/(?:png|jpeg|gif|webp);/i };

/**
 * The attribute name picks the pattern. An attribute without a pattern loses its address, and so
 * does a relative link, because it has no scheme to match.
 */
function keepSafeAddress(address: string, attribute: string): string | undefined {
  return schemes[attribute as keyof typeof schemes]?.test(address) ? address : undefined;
}

const components: Components = {
  // A link whose address was refused arrives without href, and only its text is drawn.
  a: ({ href, children }) => (href ? <WebLink address={href}>{children}</WebLink> : children),
  table: ({ children }) => (
    <div className="wide">
      <table>{children}</table>
    </div>
  ),
};

/**
 * The tabIndex makes the link reachable by keyboard, and the key handler gives Enter the same
 * effect as a click.
 */
function WebLink({ address, children }: { address: string; children: ReactNode }) {
  const link = useWebLink(address);
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Enter') link.onClick();
  };
  return (
    <Link {...link} tabIndex={0} onKeyDown={onKeyDown} color="inherit" sx={{ cursor: 'pointer' }}>
      {children}
    </Link>
  );
}

const monospace = 'ui-monospace, SFMono-Regular, Menlo, Consolas, "Liberation Mono", monospace';

/**
 * Takes a function that picks the two colours and returns an sx function, so the colours follow
 * the current theme while the layout rules are shared.
 */
const textOn = (colorsOf: (theme: Theme) => { line: string; code: string }) => (theme: Theme) => {
  const { line, code } = colorsOf(theme);
  return {
    userSelect: 'text',
    overflowWrap: 'anywhere',
    lineHeight: 1.5,
    '& :is(p, ul, ol, pre, table, blockquote, h1, h2, h3, h4, h5, h6)': { m: 0 },
    // The space between blocks is the same as between paragraphs.
    '& > div + div, & > div > * + *, & :is(li, blockquote) > * + *': { mt: 1 },
    '& li > :is(ul, ol)': { mt: 0.25 },
    '& li + li': { mt: 0.25 },
    '& :is(ul, ol)': { pl: 3 },
    '& li:has(> input)': { listStyle: 'none', ml: -3 },
    '& :is(h1, h2, h3, h4, h5, h6)': { fontSize: '1em', fontWeight: 600, lineHeight: 1.4 },
    '& h1': { fontSize: '1.25em' },
    '& h2': { fontSize: '1.125em' },
    '& hr': { border: 0, borderTop: `1px solid ${line}` },
    '& blockquote': { pl: 1.5, borderLeft: `3px solid ${line}` },
    '& code': {
      fontFamily: monospace,
      fontSize: '0.85em',
      px: 0.5,
      borderRadius: 0.5,
      backgroundColor: code,
    },
    '& pre': { p: 1, overflowX: 'auto', borderRadius: 1, backgroundColor: code },
    '& pre code': { p: 0, backgroundColor: 'transparent', overflowWrap: 'normal' },
    // Wide tables scroll sideways, so that their words do not break.
    '& .wide': { overflowX: 'auto', overflowWrap: 'break-word' },
    '& table': { width: 1, borderCollapse: 'collapse' },
    '& :is(th, td)': { px: 1, py: 0.5, textAlign: 'start', border: `1px solid ${line}` },
    '& img': { maxWidth: 1 },
    '& mark': { color: '#000', backgroundColor: '#fde68a', borderRadius: '2px' },
    '& mark[data-chat-search-active=true]': { backgroundColor: '#fb923c' },
  } as const;
};

/**
 * Lines and code backgrounds are transparent shades of the contrast text, at 40 % and 15 %,
 * because this text stands on the primary colour, where the usual divider colour may hardly show.
 */
const userText = textOn(({ palette }) => ({
  line: alpha(palette.primary.contrastText, 0.4),
  code: alpha(palette.primary.contrastText, 0.15),
}));
const assistantText = textOn(({ palette }) => ({ line: palette.divider, code: palette.action.hover }));
