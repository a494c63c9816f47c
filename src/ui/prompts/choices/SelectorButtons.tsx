import KeyboardArrowDown from '@mui/icons-material/KeyboardArrowDown';
import Memory from '@mui/icons-material/Memory';
import PlayCircle from '@mui/icons-material/PlayCircleOutlined';
import Tune from '@mui/icons-material/Tune';
import { Box, Button, CircularProgress, Tooltip, Typography } from '@mui/material';
import { useTranslate } from 'react-admin';
import type { PromptSelectorProps } from './PromptSelector';
import type { SelectorTexts } from './selector-texts';

interface SelectorButtonProps extends PromptSelectorProps {
  openMenu: (button: HTMLElement) => void;
}

/** Shows what is chosen; runs it, or opens the menu. */
export function MainButton(props: SelectorButtonProps & { texts: SelectorTexts; isMenuOpen: boolean }) {
  const { texts, isLoading, isDisabled, hidePromptMenu, primaryAction = 'generate', openMenu } = props;
  const generates = primaryAction === 'generate' && !hidePromptMenu;
  const isBlocked = generates
    ? props.isGenerateDisabled
    : isLoading || Boolean(hidePromptMenu && props.modelError);
  const { promptTitle, modelLine, model } = texts;
  return (
    <Button
      disabled={isDisabled || isBlocked}
      aria-label={hidePromptMenu ? model : [promptTitle, modelLine].filter(Boolean).join('. ')}
      {...(!generates && { 'aria-haspopup': 'menu', 'aria-expanded': props.isMenuOpen })}
      onClick={(event) => (generates ? props.onGenerate() : openMenu(event.currentTarget))}
      // The group around it has a width of its own in mind.
      sx={{ ...mainButton, '&&&': sizes(props) }}
    >
      {isLoading ? <Loading /> : hidePromptMenu ? <Model name={model} /> : <PromptAndModel {...props} />}
    </Button>
  );
}

/** In pixels. The line of the model often comes later than the prompt's name. */
const twoLines = 48;

function sizes({ allowShrink, hidePromptMenu, minButtonWidth = 240 }: PromptSelectorProps) {
  const minWidth = hidePromptMenu ? 0 : minButtonWidth;
  return {
    minWidth,
    minHeight: hidePromptMenu ? 40 : twoLines,
    maxWidth: allowShrink ? '100%' : hidePromptMenu ? 280 : 400,
  };
}

const mainButton = { height: 'auto', py: 0.5, justifyContent: 'flex-start', gap: 1 } as const;

function Loading() {
  const translate = useTranslate();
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
  return (
    <>
      {showPlayIcon && <PlayCircle />}
      <Box sx={{ minWidth: 0, textAlign: 'left', lineHeight: 1.3 }}>
        <Typography component="div" noWrap sx={title}>
          {promptTitle}
        </Typography>
        {modelLine && (
          <Tooltip title={modelLine}>
            <Typography component="div" variant="caption" color="text.secondary" noWrap>
              {modelLine}
            </Typography>
          </Tooltip>
        )}
      </Box>
    </>
  );
}

const title = { fontSize: '0.75rem', fontWeight: 700, textTransform: 'uppercase' } as const;

/** Beside the main button: the menu, where the main button does something else or says too little. */
export function MenuButton(props: SelectorButtonProps) {
  const { hidePromptMenu, isLoading, isDisabled, modelError, settingsTooltipLabel, openMenu } = props;
  const translate = useTranslate();
  const name = hidePromptMenu
    ? settingsTooltipLabel || translate('prompts.selector.selectModel')
    : translate('prompts.selector.promptMenuTooltip');
  return (
    <Tooltip title={name}>
      <Button
        aria-label={name}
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
