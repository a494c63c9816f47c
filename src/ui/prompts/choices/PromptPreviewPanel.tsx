import { Alert, AlertTitle, Box, CircularProgress, Stack } from '@mui/material';
import { useQuery } from '@tanstack/react-query';
import { useTranslate } from 'react-admin';
import type { PromptRenderResult } from '#shared/records/ai-requests';
import type { ModelConfig } from '#shared/records/models';
import { inWritersLanguage } from '../../i18n/failures';
import { bridge } from '../../kit/bridge';
import { wordsOf } from '../../kit/errors';
import { useSavingRegister } from '../../kit/SavingStatusProvider';
import type { PromptInputValues } from './input-values';
import { PromptPreviewMessage } from './PromptPreviewMessage';

export interface PreviewRequest {
  sceneId: string;
  beatNodeId: string;
  promptId: string;
  inputValues: PromptInputValues;
  model: ModelConfig | null;
}

/** So begins what is told of a component that a prompt includes and that cannot be had. */
const aboutComponent = 'Prompt component';

/** Stands above a message that could not be rendered. */
const whyNotRendered = /^--- TAMBERPROMPT RENDER ERROR: .+ ---$/gm;

/** What the model would read, word for word. */
export function PromptPreviewPanel(request: PreviewRequest) {
  const { sceneId, beatNodeId, promptId, inputValues, model } = request;
  const { ensureSaved } = useSavingRegister();
  const { data, error, isLoading } = useQuery({
    queryKey: ['promptPreview', { sceneId, beatNodeId, promptId, inputValues, model }],
    // The prompt is rendered from what is stored: the last typed words belong to it.
    queryFn: async () => {
      await ensureSaved();
      return (await bridge.ai.previewPrompt(request)).data;
    },
    enabled: Boolean(sceneId && beatNodeId && promptId),
    retry: (failures, reason) => failures < 2 && !wordsOf(reason).includes(aboutComponent),
    // Nothing of it is kept: the story may be another one the next time.
    gcTime: 0,
    refetchOnWindowFocus: false,
  });
  if (isLoading) {
    return (
      <Box sx={{ display: 'flex', justifyContent: 'center', p: 4 }}>
        <CircularProgress />
      </Box>
    );
  }
  if (error) return <Failure words={wordsOf(error)} />;
  return data && <Rendered {...data} />;
}

function Failure({ words }: { words: string }) {
  const translate = useTranslate();
  const at = words.indexOf(aboutComponent);
  const reason = inWritersLanguage(words) || translate('prompts.preview.unknownError');
  return (
    <Alert severity="error">
      {at >= 0
        ? inWritersLanguage(words.slice(at))
        : `${translate('prompts.preview.previewError')}: ${reason}`}
    </Alert>
  );
}

function Rendered({ messages, missingComponents, warnings }: PromptRenderResult) {
  const translate = useTranslate();
  return (
    <Stack sx={{ gap: 2 }}>
      {warnings.length > 0 && (
        <Alert severity="warning">
          <AlertTitle>{translate('prompts.preview.validationWarnings')}</AlertTitle>
          <Box component="ul" sx={{ m: 0, pl: 2 }}>
            {warnings.map((warning) => (
              <li key={warning}>{inWritersLanguage(warning)}</li>
            ))}
          </Box>
        </Alert>
      )}
      {missingComponents.length > 0 && (
        <Alert severity="warning">
          {`${translate('prompts.preview.missingComponents')}: `}
          {missingComponents.map((name) => `"${name}"`).join(', ')}
        </Alert>
      )}
      {messages.map(({ role, content }, index) => (
        <PromptPreviewMessage
          key={index}
          message={{ role, content: content.replace(whyNotRendered, (reason) => inWritersLanguage(reason)) }}
        />
      ))}
    </Stack>
  );
}
