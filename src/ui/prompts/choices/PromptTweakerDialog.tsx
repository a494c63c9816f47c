/*
 * Shows a dialog with three possible bodies: the inputs of a prompt, a preview of its rendered
 * text and an editor for the prompt itself. The open state, the tab and the input values belong to
 * the caller. Only `editedId` is kept here; while it is set, it takes precedence over the tab,
 * puts a back button in place of the title and hides the footer. After editing, the dialog returns
 * to the tab that was shown before, because the tab is not touched.
 */
import ArrowBack from '@mui/icons-material/ArrowBack';
import Close from '@mui/icons-material/Close';
import { Box, Button, Dialog, DialogContent, DialogTitle, IconButton } from '@mui/material';
import { useState } from 'react';
import type { ModelConfig } from '#shared/records/models';
import type { Prompt, PromptInput } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { ChoiceButtons } from '../../kit/fields/ChoiceButtons';
import { LoadingIndicator } from '../../kit/lists/LoadingIndicator';
import { PromptEditor } from '../editor/PromptEditor';
import type { PromptInputValues } from './input-values';
import { PromptInputTweaker } from './PromptInputTweaker';
import { PromptPreviewPanel } from './PromptPreviewPanel';
import { TweakerFooter, type TweakerFooterProps } from './TweakerFooter';

export type TweakerTab = 'tweak' | 'preview';

interface PromptTweakerDialogProps extends TweakerFooterProps {
  open: boolean;
  onClose: () => void;
  /** The shown tab. The caller keeps it, so that the dialog opens with the last one. */
  tab: TweakerTab;
  onTab: (tab: TweakerTab) => void;
  /**
   * Null while no prompt is known. The edit button is disabled then, and both tabs show a loading
   * indicator.
   */
  prompt: Pick<Prompt, 'id'> | null;
  /** Whether the prompt or the story is still loading. */
  isLoading: boolean;
  /** The inputs of the prompt and of all components that it includes. */
  inputDefinitions: PromptInput[];
  inputValues: PromptInputValues;
  onInputValueChange: (inputId: string, value: unknown) => void;
  sceneId: string;
  beatNodeId: string;
}

/**
 * A dialog with all inputs of a prompt and a preview of the text for the model. The caller keeps all values, and closes
 * the dialog when the generation starts.
 */
export function PromptTweakerDialog(props: PromptTweakerDialogProps) {
  const { open, tab, prompt } = props;
  const translate = useTexts();
  const text = useTexts('prompts.tweakerDialog');
  /** The edited prompt. When its type changes, the beat gets another one. */
  const [editedId, setEditedId] = useState<string | null>(null);
  const title = text('generateText_title');
  // The close button, the dialog's own `onClose` and the deletion of the edited prompt all end
  // here. The state outlives a closed dialog as long as the caller keeps the component mounted, so
  // without the reset the next opening would start in the editor.
  const close = () => {
    setEditedId(null);
    props.onClose();
  };
  return (
    <Dialog
      open={open}
      onClose={close}
      maxWidth="md"
      fullWidth
      aria-label={title}
      slotProps={{ paper: { sx: { height: '80vh' } } }}
    >
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 2, pl: 3, pr: 2, py: 2 }}>
        {editedId ? (
          <Button startIcon={<ArrowBack />} onClick={() => setEditedId(null)} sx={{ mr: 'auto' }}>
            {text('backToTweak_action_command')}
          </Button>
        ) : (
          <>
            <DialogTitle sx={{ p: 0, flexGrow: 1 }}>{title}</DialogTitle>
            <Box
              sx={{ display: 'flex', gap: 2, order: { xs: 1, md: 0 }, flexBasis: { xs: '100%', md: 'auto' } }}
            >
              <ChoiceButtons
                options={['tweak', 'preview']}
                labelOf={(name) => text(`${name}_action`)}
                value={tab}
                onChange={props.onTab}
              />
              <Button variant="outlined" disabled={!prompt} onClick={() => setEditedId(prompt!.id)}>
                {text('edit_action_command')}
              </Button>
            </Box>
          </>
        )}
        <IconButton aria-label={translate('ra.action.close')} onClick={close}>
          <Close />
        </IconButton>
      </Box>
      <DialogContent dividers>
        {editedId ? (
          <PromptEditor promptId={editedId} onDeleted={close} />
        ) : tab === 'tweak' ? (
          <Tweak {...props} />
        ) : (
          <Preview {...props} />
        )}
      </DialogContent>
      {!editedId && <TweakerFooter {...props} />}
    </Dialog>
  );
}

function Tweak({
  prompt,
  isLoading,
  inputDefinitions,
  inputValues,
  onInputValueChange,
}: PromptTweakerDialogProps) {
  // A known prompt is not enough to show the inputs, because `isLoading` also covers the story.
  if (isLoading || !prompt) return <LoadingIndicator />;
  return (
    <PromptInputTweaker inputs={inputDefinitions} values={inputValues} onValueChange={onInputValueChange} />
  );
}

function Preview(props: PromptTweakerDialogProps) {
  const { prompt, modelOptions, selectedModelKey, sceneId, beatNodeId, inputValues } = props;
  if (!prompt) return <LoadingIndicator />;
  // Turns the selected key into the two ids that the preview needs. The result becomes part of the
  // panel's query key, so choosing another model asks for a new preview, while a change to other
  // fields of the option does not. A key that is not in the list gives `null`, and the preview is
  // requested without a model.
  const option = modelOptions.find(({ key }) => key === selectedModelKey);
  const model: ModelConfig | null = option
    ? { connectionId: option.connectionId, modelId: option.modelId }
    : null;
  // With an empty `sceneId` or `beatNodeId` the panel sends no request and draws nothing.
  return <PromptPreviewPanel {...{ sceneId, beatNodeId, inputValues, model }} promptId={prompt.id} />;
}
