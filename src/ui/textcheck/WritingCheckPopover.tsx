/*
 * Draws the card of one finding: its words, the reason, a button for each suggestion, and the
 * steps and actions that the parent passes in. It changes no text itself, as its buttons only call
 * the parent's callbacks. The card is first rendered hidden, because its size must be known before
 * it can be placed. `usePlace` then measures it and sets its place, and does so again when the
 * page scrolls, the window is resized or the content changes its size.
 */
import { Box, Button, Chip, Paper, Typography } from '@mui/material';
import { type KeyboardEvent, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import type { Rect } from '../editor/popover-placement';
import { useTexts } from '../i18n/use-texts';
import { useWindowListeners } from '../kit/window-events';
import { placeCard } from './card-placement';
import { isTypographyFinding, type WritingCheckItem } from './writing-check-items';

export interface WritingCheckPopoverAction {
  label: string;
  onClick: () => void;
  disabled?: boolean;
  /**
   * Also the React key in the row of actions, so it must be unique there.
   */
  testId: string;
}

interface WritingCheckPopoverProps {
  /**
   * Created by the parent, which also uses it to tell clicks inside the card from those outside.
   */
  card: RefObject<HTMLDivElement | null>;
  finding: WritingCheckItem;
  /** The replacements in the punctuation of their place. An empty one removes the text. */
  suggestions: readonly string[];
  /** Returns the present place of the words. */
  anchorRect: () => Rect;
  onSuggestionClick: (suggestion: string) => void;
  onStep: (step: 1 | -1) => void;
  isOnly: boolean;
  /** Applies the suggestion to similar findings as well. */
  contextualAction?: WritingCheckPopoverAction;
  actions: readonly WritingCheckPopoverAction[];
}

/**
 * In pixels. In a window narrower than 396 pixels `maxWidth` wins: at 360 the card is 344 wide.
 */
const width = 380;

/**
 * The card with the explanation of a finding and its suggestions. It is placed beside the words and never covers them.
 */
export function WritingCheckPopover({ card, anchorRect, ...content }: WritingCheckPopoverProps) {
  const translate = useTexts();
  const rect = usePlace(card, content.finding, anchorRect);
  return (
    <Paper
      ref={card}
      elevation={8}
      role="dialog"
      aria-label={translate('editor.writingChecks.popover.title')}
      data-testid="writing-check-popover-surface"
      data-editor-tools
      onKeyDown={keepTabInside}
      sx={{
        position: 'fixed',
        top: rect?.top ?? 8,
        left: rect?.left ?? 8,
        visibility: rect ? 'visible' : 'hidden',
        boxSizing: 'border-box',
        width,
        maxWidth: 'calc(100vw - 16px)',
        maxHeight: rect?.height,
        overflowY: 'auto',
        zIndex: 'tooltip',
        border: 1,
        borderColor: 'divider',
        borderRadius: 2,
      }}
    >
      <Content {...content} />
    </Paper>
  );
}

/**
 * Returns the place of the card, or null before the first measurement. Until then the card is
 * hidden with `visibility`, which keeps its layout, whereas `display: none` would make every size
 * 0.
 */
function usePlace(
  card: RefObject<HTMLDivElement | null>,
  finding: WritingCheckItem,
  anchorRect: () => Rect,
): Rect | null {
  const [rect, setRect] = useState<Rect | null>(null);
  // The id of the requested frame, or 0 if none is waiting. It is a ref because a change of it
  // needs no render.
  const frame = useRef(0);
  const update = () => {
    frame.current = 0;
    // The difference of the first two heights is the border. With an offset height of 302, a
    // client height of 300 and a scroll height of 500, the result is 502. The offset height alone
    // would make a shortened card pass for a small one.
    const { offsetWidth, offsetHeight, clientHeight, scrollHeight } = card.current!;
    // The height of the whole content, also when the card was shortened.
    const height = offsetHeight - clientHeight + scrollHeight;
    const viewport = { width: window.innerWidth, height: window.innerHeight };
    setRect(placeCard(anchorRect(), { width: offsetWidth, height }, viewport));
  };
  const updateSoon = () => {
    // A frame is requested only while the id is 0, so many scroll events before the next frame
    // lead to one measurement.
    frame.current ||= requestAnimationFrame(update);
  };
  // Scroll events of inner elements do not bubble, so the window gets them only while capturing.
  useWindowListeners({ resize: updateSoon, scroll: updateSoon }, { capture: true });
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each finding
  useLayoutEffect(() => {
    // Runs in the layout effect, so the card is placed before the browser paints it. It also sets
    // the frame id back to 0 after the cleanup for the previous finding. With a cancelled id left
    // in place, `updateSoon` would never request a frame again.
    update();
    const size = new ResizeObserver(updateSoon);
    // The content is observed, not the card: once `maxHeight` limits the card, its own size can
    // stay the same while the content grows.
    size.observe(card.current!.firstElementChild!);
    return () => {
      // A frame still waiting would otherwise measure after the card is gone, when `card.current`
      // is null.
      cancelAnimationFrame(frame.current);
      size.disconnect();
    };
  }, [finding]);
  return rect;
}

function keepTabInside(event: KeyboardEvent<HTMLElement>) {
  if (event.key !== 'Tab') return;
  const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>('button:not(:disabled)')];
  // With three buttons, Tab on the last gives 3 % 3 = 0, the first. Shift+Tab on the first gives
  // -1, which `at` counts from the end. If the focus is on none of them, `indexOf` gives -1 and
  // Tab goes to the first. Without an enabled button the remainder is NaN and nothing is focused.
  const next = buttons.indexOf(document.activeElement as HTMLElement) + (event.shiftKey ? -1 : 1);
  event.preventDefault();
  buttons.at(next % buttons.length)?.focus();
}

type ContentProps = Omit<WritingCheckPopoverProps, 'card' | 'anchorRect'>;

function Content({ finding, suggestions, onSuggestionClick, ...more }: ContentProps) {
  const text = useTexts('editor.writingChecks.popover');
  const isSpelling = finding.type === 'spelling';
  // Trimmed, so that an explanation of mere spaces counts as empty and gives way to the fallback
  // below.
  const reason = isSpelling ? text('fallbackReasonSpelling') : finding.finding.explanation.trim();
  // Only names the button; a click still passes on the suggestion itself. An empty suggestion
  // needs a name because its button would be blank.
  const nameOf = (suggestion: string, index: number) => {
    if (index === 0 && isTypographyFinding(finding)) return text('actions.convertQuotes');
    return suggestion || text('actions.removeSuggestion');
  };
  const { contextualAction, actions, isOnly, onStep } = more;
  return (
    <Box
      data-testid="writing-check-popover"
      sx={{ p: 2, display: 'flex', flexDirection: 'column', gap: 1.5 }}
    >
      <Box sx={{ display: 'flex', justifyContent: 'space-between', alignItems: 'center', gap: 1 }}>
        <Typography variant="subtitle2">{text('title')}</Typography>
        <Chip
          size="small"
          variant="outlined"
          color={isSpelling ? 'error' : 'info'}
          label={text(`type.${isSpelling ? 'spelling' : 'grammarOrthography'}`)}
          data-testid="writing-check-type"
          sx={{ color: 'text.primary' }}
        />
      </Box>
      <div>
        <Caption>{text('findingLabel')}</Caption>
        <Typography data-testid="writing-check-text" sx={findingSx}>
          {finding.text.trim() ? finding.text : text('highlightedTextEmpty')}
        </Typography>
        <Typography variant="body2" color="text.secondary">
          {reason || text('fallbackReason')}
        </Typography>
      </div>
      <div>
        <Caption>{text('suggestionsLabel')}</Caption>
        {suggestions.length === 0 && (
          <Typography variant="body2" color="text.secondary">
            {text('noSuggestions')}
          </Typography>
        )}
        <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 }}>
          {suggestions.map((suggestion, index) => (
            <Button
              key={suggestion}
              size={index ? 'small' : 'medium'}
              variant={index ? 'outlined' : 'contained'}
              data-testid="writing-check-suggestion"
              onClick={() => onSuggestionClick(suggestion)}
              sx={suggestionSx}
            >
              {nameOf(suggestion, index)}
            </Button>
          ))}
        </Box>
      </div>
      {contextualAction && <Action {...contextualAction} variant="outlined" />}
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 0.5, mx: -0.5 }}>
        {([-1, 1] as const).map((step) => (
          <Button
            key={step}
            size="small"
            disabled={isOnly}
            title={step > 0 ? 'F7' : 'Shift+F7'}
            data-testid={step > 0 ? 'writing-check-next' : 'writing-check-prev'}
            onClick={() => onStep(step)}
          >
            {text(step > 0 ? 'actions.next' : 'actions.previous')}
          </Button>
        ))}
        <Box sx={{ flexGrow: 1 }} />
        {actions.map((action) => (
          <Action key={action.testId} {...action} />
        ))}
      </Box>
    </Box>
  );
}

const Caption = ({ children }: { children: string }) => (
  <Typography variant="caption" color="text.secondary" component="div" sx={{ mb: 0.5 }}>
    {children}
  </Typography>
);

/**
 * `testId` is taken out because everything left is passed on to the button, including `onClick`
 * and `disabled`.
 */
const Action = ({ label, testId, ...button }: WritingCheckPopoverAction & { variant?: 'outlined' }) => (
  <Button size="small" data-testid={testId} {...button}>
    {label}
  </Button>
);

/** Shows at most three lines of the text, which may be a very long sentence. */
const findingSx = {
  fontWeight: 600,
  overflowWrap: 'anywhere',
  whiteSpace: 'pre-wrap',
  display: '-webkit-box',
  WebkitBoxOrient: 'vertical',
  WebkitLineClamp: 3,
  overflow: 'hidden',
} as const;

/**
 * `pre-wrap` keeps repeated spaces in a suggestion visible, and long words break instead of
 * widening the card.
 */
const suggestionSx = {
  fontFamily: 'monospace',
  minWidth: 0,
  whiteSpace: 'pre-wrap',
  textAlign: 'left',
  overflowWrap: 'anywhere',
} as const;
