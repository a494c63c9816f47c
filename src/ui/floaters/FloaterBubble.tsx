/*
 * Draws one floater from a ready layout: a round bubble, a bar with label and buttons, and a short
 * line towards the card. The pieces are children of one group box, whose press handler starts the
 * drag, while the smaller buttons stop the press so that they work as buttons. No state is kept
 * here: clicks call the overlay or the bridge, and changes come back as new props. The card itself
 * is drawn by the page, not here.
 */
import ChatBubble from '@mui/icons-material/ChatBubbleOutline';
import Close from '@mui/icons-material/Close';
import FormatQuote from '@mui/icons-material/FormatQuote';
import Remove from '@mui/icons-material/Remove';
import Visibility from '@mui/icons-material/VisibilityOutlined';
import { Box, ButtonBase } from '@mui/material';
import type { CSSProperties, ReactNode } from 'react';
import type { FloaterHover } from '#shared/records/windows';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { focusAfterDeletion } from '../kit/keys/focus-after-deletion';
import { focusFieldWhenReady } from '../kit/keys/focus-new-field';
import { dragFloater } from './drag-and-resize';
import { hasFloaterPreview, type OverlayFloater } from './floaters';
import { CARD, type FloaterLayout, type FloaterRect } from './layout';
import type { FloaterOverlay, OverlayView } from './overlay';
import { rectStyle } from './rect-style';

interface FloaterBubbleProps {
  floater: OverlayFloater;
  /**
   * Rectangles may be missing, and a part without one is not drawn. The bubble and the close
   * button are drawn in every mode.
   */
  layout: FloaterLayout;
  overlay: FloaterOverlay;
  /**
   * Holds floater ids, one per kind of button, so the same value serves all bubbles and each
   * compares it with its own id.
   */
  hover: FloaterHover;
  dialogue: OverlayView['dialogue'];
}

/** The bubble with its initials, and the bar that comes out of it. */
export function FloaterBubble({ floater, layout, overlay, hover, dialogue }: FloaterBubbleProps) {
  const text = useTexts('floaters');
  const { id, sourceId, label, initials } = floater;
  const { mode, side, hitTargetRect: hit, barRect, cardRect, labelRect } = layout;
  const name = label?.trim() || initials;
  // Both checks are needed: `view` says which card is chosen, `mode` whether a card is open at
  // all. The mode comes from the layout, since a floater set to extended but without a preview is
  // laid out as minimal.
  const isShown = (view: OverlayFloater['view']) => mode === 'extended' && floater.view === view;
  // Without the check of `sourceId`, a floater that has none could match an unset `errorSourceId`
  // and show a failure.
  const hasFailed = Boolean(sourceId) && dialogue.errorSourceId === sourceId;
  // `activeSourceId` is not compared with this floater, so while a line is being made for one
  // character, the button is disabled on the others too.
  const isLineDisabled =
    !dialogue.manuscriptTargetAvailable ||
    !dialogue.hasDialogueLinePrompt ||
    Boolean(dialogue.activeSourceId);
  // The parts lie inside the group box, which is placed at `hit`, so `hit` goes along as their
  // point of reference.
  const styleOf = (rect: FloaterRect) => rectStyle(rect, hit);
  // The line between bar and card fills the gap on the side of the card. With a gap of 8 and a bar
  // from 100 to 138, it starts at 92 when the card is above and at 138 when it is below.
  return (
    <Box onPointerDown={(event) => dragFloater(event, id, overlay)} style={rectStyle(hit)} sx={groupSx}>
      {barRect && <Box style={styleOf(barRect)} sx={barSx[side]} />}
      {barRect && cardRect && (
        <Box
          style={styleOf({
            left: barRect.left + barRect.width / 2,
            top: cardRect.top < barRect.top ? barRect.top - CARD.gap : barRect.top + barRect.height,
            width: 2,
            height: CARD.gap,
          })}
          sx={{ backgroundColor: 'divider' }}
        />
      )}
      <ButtonBase
        aria-label={text('bubble', { name: mode === 'minimal' ? initials : name })}
        aria-expanded={mode !== 'minimal'}
        // Mouse clicks are handled by `dragFloater`, which tells them from drags. This is for the keyboard (`detail`
        // is 0).
        onClick={({ detail }) => {
          // On a floater that is already open, the key changes nothing. The collapse button closes
          // it.
          if (detail === 0 && floater.mode === 'minimal') overlay.setMode(id, 'compact');
        }}
        style={styleOf(layout.avatarRect)}
        sx={bubbleSx}
      >
        {initials}
      </ButtonBase>
      {labelRect && label?.trim() && (
        <Box style={styleOf(labelRect)} sx={labelSx}>
          {label}
        </Box>
      )}
      {layout.collapseButtonRect && (
        <BarButton
          label={text('collapse', { name })}
          style={styleOf(layout.collapseButtonRect)}
          isHovered={hover.collapseFloaterId === id}
          onClick={() => overlay.setMode(id, 'minimal')}
        >
          <Remove />
        </BarButton>
      )}
      {layout.toggleButtonRect && hasFloaterPreview(floater) && (
        <BarButton
          label={text(isShown('preview') ? 'showCompact' : 'showPreview', { name })}
          style={styleOf(layout.toggleButtonRect)}
          isHovered={hover.toggleFloaterId === id}
          isPressed={isShown('preview')}
          onClick={() => overlay.toggleCard(id, 'preview')}
        >
          <Visibility />
        </BarButton>
      )}
      {layout.dialogueButtonRect && (
        <BarButton
          label={text('addLine', { name })}
          title={text(hasFailed ? 'lineFailed' : 'addLineHint')}
          style={styleOf(layout.dialogueButtonRect)}
          isHovered={hover.dialogueFloaterId === id}
          isDisabled={isLineDisabled}
          isRed={hasFailed}
          onClick={() => sourceId && bridge.floaterOverlay.requestDialogueLine({ sourceId })}
        >
          <FormatQuote />
        </BarButton>
      )}
      {layout.chatButtonRect && (
        <BarButton
          label={text(isShown('chat') ? 'showCompact' : 'showChat', { name })}
          style={styleOf(layout.chatButtonRect)}
          isHovered={hover.chatFloaterId === id}
          isPressed={isShown('chat')}
          onClick={() => {
            overlay.toggleCard(id, 'chat');
            // `isShown` still tells the state of the last render, before the toggle above. True
            // therefore means that this click has just closed the chat, and there is no field to
            // focus.
            if (isShown('chat')) return;
            // The next keys wait here for the field. The page below would type them in its text.
            window.focus();
            // The attribute is set by the chat card, which is loaded on demand and keeps its field
            // disabled until the chat is ready. `:enabled` makes the wait cover both.
            focusFieldWhenReady(`[data-floater-chat="${id}"] textarea:enabled`);
          }}
        >
          <ChatBubble />
        </BarButton>
      )}
      <BarButton
        label={text('remove', { name: initials })}
        style={styleOf(layout.closeButtonRect)}
        sx={closeSx}
        isRed={hover.closeFloaterId === id}
        onClick={() => {
          // Must run before the removal, while this button is still in the document and may hold
          // the focus.
          focusAfterDeletion();
          overlay.remove(id);
        }}
      >
        <Close />
      </BarButton>
    </Box>
  );
}

interface BarButtonProps {
  label: string;
  /**
   * Falls back to `label`. The dialogue button passes its own, to show a hint or a failure.
   */
  title?: string;
  style: CSSProperties;
  /**
   * Spread last over the button's styles, so it wins where both set the same key.
   */
  sx?: object;
  isHovered?: boolean;
  isPressed?: boolean;
  /**
   * Set as `aria-disabled`, not `disabled`: the button can still be focused, shows its title and
   * stops the press. The click handler has to check it for that reason.
   */
  isDisabled?: boolean;
  isRed?: boolean;
  onClick: () => void;
  children: ReactNode;
}

/** A button of the bar. It stops the press event, which would start to drag the floater. */
function BarButton({ label, title, style, sx, onClick, children, ...state }: BarButtonProps) {
  const { isHovered, isPressed, isDisabled, isRed } = state;
  return (
    <ButtonBase
      aria-label={label}
      aria-pressed={isPressed}
      aria-disabled={isDisabled}
      title={title ?? label}
      style={style}
      onClick={() => isDisabled || onClick()}
      onPointerDown={(event) => event.stopPropagation()}
      sx={{
        borderRadius: '50%',
        color: isRed ? 'error.main' : 'text.secondary',
        backgroundColor: isPressed || isHovered ? 'action.selected' : undefined,
        opacity: isDisabled ? 0.5 : 1,
        cursor: isDisabled ? 'not-allowed' : 'pointer',
        '&:hover': { backgroundColor: 'action.selected' },
        '& svg': { fontSize: 14 },
        ...sx,
      }}
    >
      {children}
    </ButtonBase>
  );
}

/**
 * The page layer lets the pointer through to the manuscript, so the group has to switch pointer
 * events on again. Without `touchAction: 'none'`, the browser could take a touch drag for
 * scrolling and cancel it.
 */
const groupSx = { pointerEvents: 'auto', touchAction: 'none', userSelect: 'none', cursor: 'grab' } as const;

const bar = { backgroundColor: 'background.paper', border: 1, borderColor: 'divider', boxShadow: 3 };
/**
 * Keyed by the side of the layout. The outer end is round and the end towards the bubble is
 * straight.
 */
const barSx = {
  left: { ...bar, borderRadius: '19px 0 0 19px' },
  right: { ...bar, borderRadius: '0 19px 19px 0' },
};

/**
 * `cursor: 'inherit'` takes the grab cursor of the group in place of the button's own pointer.
 */
const bubbleSx = {
  cursor: 'inherit',
  fontFamily: 'inherit',
  borderRadius: '50%',
  backgroundColor: 'primary.main',
  color: 'primary.contrastText',
  border: 2,
  borderColor: 'background.paper',
  boxShadow: 4,
  fontSize: 15,
  fontWeight: 700,
} as const;

/**
 * The ellipsis of a long label needs the hidden overflow and `nowrap` together.
 */
const labelSx = {
  color: 'text.primary',
  fontSize: 13,
  fontWeight: 600,
  lineHeight: '38px',
  overflow: 'hidden',
  whiteSpace: 'nowrap',
  textOverflow: 'ellipsis',
} as const;

/**
 * The selector names the hover state as well, because `BarButton` would otherwise tint the
 * background on hover.
 */
const closeSx = {
  '&, &:hover': { backgroundColor: 'background.paper' },
  border: 1,
  borderColor: 'divider',
  boxShadow: 2,
} as const;
