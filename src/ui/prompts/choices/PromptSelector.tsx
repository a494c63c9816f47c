import { Box, ButtonGroup, Tooltip } from '@mui/material';
import { useState } from 'react';
import { useTranslate } from 'react-admin';
import type { ReasoningCapability, ReasoningEffort } from '#shared/records/models';
import type { Prompt } from '#shared/records/prompts';
import type { ModelOption } from '../../models/model-options';
import { ModelMenu } from './ModelMenu';
import type { OfferedModels } from './model-items';
import { PromptMenu } from './PromptMenu';
import { PromptWarningIcon } from './PromptWarningIcon';
import { ReasoningButton } from './ReasoningButton';
import { MainButton, MenuButton } from './SelectorButtons';
import { selectorTexts } from './selector-texts';

export interface PromptSelectorProps extends OfferedModels {
  /** In the order of the menu. */
  prompts: Pick<Prompt, 'id' | 'name' | 'nsfw'>[];
  isLoading: boolean;
  selectedPromptId: string | null;
  onSelect: (promptId: string) => void;
  /** Offers "Tweak and Preview". */
  onOpenTweaker?: () => void;
  onGenerate: () => void;
  isGenerateDisabled: boolean;
  generateDisabledReason?: string;
  /** What the main button does. */
  primaryAction?: 'generate' | 'menu';
  showPlayIcon?: boolean;
  selectedModelLabel?: string;
  /** Where the model comes from that will run; shown under the prompt's name. */
  modelSourceLabel?: string;
  promptDefaultLabel?: string;
  /** The model that "Provider default" stands for. */
  providerDefaultLabel?: string;
  /** The provider of the model that will run, when it restricts what may be written. */
  moderatedProviderLabel?: string | null;
  /** The models that the selected prompt brings along. */
  promptModelOptions: ModelOption[];
  /** The caller may read its models anew. */
  onModelMenuOpen?: () => void;
  /** What the model that will run accepts; null when there is nothing to choose. */
  reasoningControl: ReasoningCapability | null;
  reasoningEffort: ReasoningEffort;
  onReasoningEffortChange: (effort: ReasoningEffort) => void;
  /** Nothing can be chosen now, for example while a reply is written. */
  isDisabled?: boolean;
  /** In pixels. */
  minButtonWidth?: number;
  /** As wide as its content, up to the whole width of its place. */
  allowShrink?: boolean;
  /** Only the model can be chosen. */
  hidePromptMenu?: boolean;
  settingsTooltipLabel?: string;
}

/**
 * What to run, on which model, with how much thought; and the button that runs it. Every choice belongs to the
 * caller.
 */
export function PromptSelector(props: PromptSelectorProps) {
  const { hidePromptMenu = false, primaryAction = 'generate', isLoading, isDisabled = false } = props;
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const texts = selectorTexts(useTranslate(), props);
  if (isDisabled && anchor) setAnchor(null);

  const openMenu = (button: HTMLElement) => {
    if (hidePromptMenu) props.onModelMenuOpen?.();
    setAnchor(button);
  };
  const close = () => setAnchor(null);
  const generates = primaryAction === 'generate' && !hidePromptMenu;
  const whyNot = (generates && props.isGenerateDisabled && props.generateDisabledReason) || '';
  const menu = { ...props, texts, anchor, onClose: close };
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, minWidth: 0, maxWidth: '100%' }}>
      <Tooltip title={whyNot}>
        <ButtonGroup variant="outlined" sx={{ minWidth: 0 }}>
          <MainButton {...props} texts={texts} openMenu={openMenu} isMenuOpen={Boolean(anchor)} />
          {(generates || hidePromptMenu) && <MenuButton {...props} openMenu={openMenu} />}
          {props.reasoningControl && !isLoading && (
            <ReasoningButton {...props} reasoningControl={props.reasoningControl} disabled={isDisabled} />
          )}
        </ButtonGroup>
      </Tooltip>
      <PromptWarningIcon {...props} isPromptNsfw={texts.selectedPrompt?.nsfw ?? false} />
      {hidePromptMenu ? <ModelMenu {...menu} /> : <PromptMenu {...menu} />}
    </Box>
  );
}
