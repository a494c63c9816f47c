import { Box, ButtonGroup } from '@mui/material';
import { useState } from 'react';
import type { ReasoningCapability, ReasoningEffort } from '#shared/records/models';
import type { Prompt } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { Tooltip } from '../../kit/look/Tooltip';
import type { ModelOption } from '../../models/model-options';
import { ModelMenu } from './ModelMenu';
import type { ModelChoices } from './model-items';
import { PromptMenu } from './PromptMenu';
import { PromptWarningIcon } from './PromptWarningIcon';
import { ReasoningButton } from './ReasoningButton';
import { MainButton, MenuButton } from './SelectorButtons';
import { selectorTexts } from './selector-texts';

export interface PromptSelectorProps extends ModelChoices {
  /** The prompts in the order of the menu. */
  prompts: Pick<Prompt, 'id' | 'name' | 'nsfw'>[];
  isLoading: boolean;
  selectedPromptId: string | null;
  onSelect: (promptId: string) => void;
  /** Opens "Tweak and Preview". Without it, the menu does not offer that. */
  onOpenTweaker?: () => void;
  onGenerate: () => void;
  isGenerateDisabled: boolean;
  generateDisabledReason?: string;
  primaryAction?: 'generate' | 'menu';
  showPlayIcon?: boolean;
  selectedModelLabel?: string;
  /** Tells where the model comes from. It is shown under the name of the prompt. */
  modelSourceLabel?: string;
  promptDefaultLabel?: string;
  /** The name of the model that "Provider default" stands for. */
  providerDefaultLabel?: string;
  /** The provider of the model, if it moderates content. */
  moderatedProviderLabel?: string | null;
  /** The models that the selected prompt recommends. */
  promptModelOptions: ModelOption[];
  /** Called when the menu opens, so that the caller can load the models again. */
  onModelMenuOpen?: () => void;
  /** The reasoning options of the model, or null when it has none. */
  reasoningControl: ReasoningCapability | null;
  reasoningEffort: ReasoningEffort;
  onReasoningEffortChange: (effort: ReasoningEffort) => void;
  /** Disables all choices, for example while a chat is loading. */
  isDisabled?: boolean;
  /** The width in pixels. */
  minButtonWidth?: number;
  /** Lets the button be as narrow as its text. */
  allowShrink?: boolean;
  /** Hides the prompts, so that only the model can be chosen. */
  hidePromptMenu?: boolean;
  settingsTooltipLabel?: string;
}

/**
 * A button that runs a prompt, with menus for the prompt, the model and the reasoning effort. The caller keeps the
 * selected values.
 */
export function PromptSelector(props: PromptSelectorProps) {
  const { hidePromptMenu = false, primaryAction = 'generate', isLoading, isDisabled = false } = props;
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const texts = selectorTexts(useTexts(), props);
  // Another chat may be opened while the menu is open. Its choices are still loading then.
  if (isDisabled && anchor) setAnchor(null);

  const openMenu = (button: HTMLElement) => {
    if (hidePromptMenu) props.onModelMenuOpen?.();
    setAnchor(button);
  };
  const close = () => setAnchor(null);
  const generates = primaryAction === 'generate' && !hidePromptMenu;
  const disabledReason = (generates && props.isGenerateDisabled && props.generateDisabledReason) || '';
  const menu = { ...props, texts, anchor, onClose: close };
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, minWidth: 0, maxWidth: '100%' }}>
      <Tooltip title={disabledReason && `${texts.promptTitle}. ${disabledReason}`}>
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
