/*
 * Draws the two buttons of the selector: a wide one with the prompt and the model, and a narrow
 * one with an icon. Both take the props of the selector and hand the clicked element to
 * `openMenu`, which needs it as the anchor of the menu. `hidePromptMenu` reduces both to the
 * choice of a model, and otherwise `primaryAction` decides whether the wide button generates or
 * opens the menu.
 */
import KeyboardArrowDown from '@mui/icons-material/KeyboardArrowDown';
import Memory from '@mui/icons-material/Memory';
import PlayCircle from '@mui/icons-material/PlayCircleOutlined';
import Tune from '@mui/icons-material/Tune';
import { Box, Button, CircularProgress, Typography } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { Tooltip } from '../../kit/look/Tooltip';
import type { PromptSelectorProps } from './PromptSelector';
import type { SelectorTexts } from './selector-texts';

interface SelectorButtonProps extends PromptSelectorProps {
  openMenu: (button: HTMLElement) => void;
}

/** Shows the selected prompt and model. A click runs the prompt or opens the menu, depending on `primaryAction`. */
export function MainButton(props: SelectorButtonProps & { texts: SelectorTexts; isMenuOpen: boolean }) {
  const { texts, isLoading, isDisabled, hidePromptMenu, primaryAction = 'generate', openMenu } = props;
  // Hidden prompts win over `primaryAction`, so even with the default `'generate'` the button then
  // opens the menu of models.
  const generates = primaryAction === 'generate' && !hidePromptMenu;
  // When the button generates, the caller alone decides whether it is blocked. When it opens the
  // menu, loading blocks it. A model error blocks it only while the prompts are hidden, because
  // the full menu still has prompts to offer.
  const isBlocked = generates
    ? props.isGenerateDisabled
    : isLoading || Boolean(hidePromptMenu && props.modelError);
  const { promptTitle, modelLine, model } = texts;
  // Spreading `false` adds no attributes, so the button is announced as a menu button only when a
  // click opens the menu.
  return (
    <Button
      disabled={isDisabled || isBlocked}
      aria-label={hidePromptMenu ? model : [promptTitle, modelLine].filter(Boolean).join('. ')}
      {...(!generates && { 'aria-haspopup': 'menu', 'aria-expanded': props.isMenuOpen })}
      onClick={(event) => (generates ? props.onGenerate() : openMenu(event.currentTarget))}
      // `&&&` is needed to override the width that the button group sets.
      sx={{ ...mainButton, '&&&': buttonSize(props) }}
    >
      {isLoading ? <Loading /> : hidePromptMenu ? <Model name={model} /> : <PromptAndModel {...props} />}
    </Button>
  );
}

/** The height in pixels of a button with two lines. It is fixed, because the second line is often loaded later. */
const TWO_LINES_HEIGHT = 48;

/**
 * By default the button is 240 to 400 pixels wide and at least 48 high. With the prompts hidden,
 * `minButtonWidth` is ignored and the limits are 0 to 280 wide and at least 40 high. `allowShrink`
 * replaces just the maximum width, with that of the container.
 */
function buttonSize({ allowShrink, hidePromptMenu, minButtonWidth = 240 }: PromptSelectorProps) {
  const minWidth = hidePromptMenu ? 0 : minButtonWidth;
  return {
    minWidth,
    minHeight: hidePromptMenu ? 40 : TWO_LINES_HEIGHT,
    maxWidth: allowShrink ? '100%' : hidePromptMenu ? 280 : 400,
  };
}

const mainButton = { height: 'auto', py: 0.5, justifyContent: 'flex-start', gap: 1 } as const;

function Loading() {
  const translate = useTexts();
  return (
    <>
      <CircularProgress size={16} />
      {translate('prompts.selector.loading')}
    </>
  );
}

const Model = ({ name }: { name: string }) => (
  <>
    <Memory fontSize="small" />
    <Typography variant="body2" noWrap>
      {name}
    </Typography>
  </>
);

function PromptAndModel({ texts, showPlayIcon = true }: { texts: SelectorTexts; showPlayIcon?: boolean }) {
  const { promptTitle, modelLine } = texts;
  // `minWidth: 0` lets the box become narrower than its text; a flex item would otherwise keep the
  // full width, and `noWrap` could not cut the text with an ellipsis.
  return (
    <>
      {showPlayIcon && <PlayCircle />}
      <Box sx={{ minWidth: 0, textAlign: 'left', lineHeight: 1.3 }}>
        <Typography component="div" noWrap sx={title}>
          {promptTitle}
        </Typography>
        {modelLine && (
          <Typography component="div" variant="caption" color="text.secondary" noWrap>
            {modelLine}
          </Typography>
        )}
      </Box>
    </>
  );
}

/**
 * Read only when `PromptAndModel` renders, after the module has been evaluated, so it can stand
 * below its use.
 */
const title = { fontSize: '0.75rem', fontWeight: 700, textTransform: 'uppercase' } as const;

/** Opens the menu when the main button runs the prompt. With models only, it repeats the main button as an icon. */
export function MenuButton(props: SelectorButtonProps) {
  const { hidePromptMenu, isLoading, isDisabled, modelError, settingsTooltipLabel, openMenu } = props;
  const text = useTexts('prompts.selector');
  // The fallback uses `||`, so an empty `settingsTooltipLabel` also gives the standard text.
  const name = hidePromptMenu ? settingsTooltipLabel || text('selectModel') : text('promptMenuTooltip');
  return (
    <Tooltip title={name}>
      <Button
        aria-haspopup="menu"
        disabled={isLoading || isDisabled || Boolean(hidePromptMenu && modelError)}
        onClick={(event) => openMenu(event.currentTarget)}
        sx={{ height: 'auto', px: 1 }}
      >
        {hidePromptMenu ? <Tune fontSize="small" /> : <KeyboardArrowDown fontSize="small" />}
      </Button>
    </Tooltip>
  );
}
