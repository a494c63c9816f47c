import { Alert, AlertTitle, Box, Stack } from '@mui/material';
import { useQuery } from '@tanstack/react-query';
import type { PromptRenderResult } from '#shared/records/ai-requests';
import type { ModelConfig } from '#shared/records/models';
import { translateFailure } from '../../i18n/failures';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { rawMessageOf } from '../../kit/errors';
import { LoadingIndicator } from '../../kit/lists/LoadingIndicator';
import type { PromptInputValues } from './input-values';
import { PromptPreviewMessage } from './PromptPreviewMessage';

interface PreviewRequest {
  sceneId: string;
  beatNodeId: string;
  promptId: string;
  inputValues: PromptInputValues;
  model: ModelConfig | null;
}

/** The beginning of every error message about a component that is missing or cannot be rendered. */
const COMPONENT_ERROR_PREFIX = 'Prompt component';

/** The line above a message that could not be rendered, with the reason. */
const renderErrorLine = /^--- TAMBERPROMPT RENDER ERROR: .+ ---$/gm;

/** The exact text that the model would get. */
export function PromptPreviewPanel(request: PreviewRequest) {
  const { sceneId, beatNodeId, promptId, inputValues, model } = request;
  const { data, error, isLoading } = useQuery({
    queryKey: ['promptPreview', { sceneId, beatNodeId, promptId, inputValues, model }],
    queryFn: async () => (await bridge.ai.previewPrompt(request)).data,
    enabled: Boolean(sceneId && beatNodeId && promptId),
    // A component that is missing stays missing, so that failure is shown at once.
    retry: (failures, reason) => failures < 2 && !rawMessageOf(reason).includes(COMPONENT_ERROR_PREFIX),
    // The preview is not cached, because the story may change before the next one.
    gcTime: 0,
    refetchOnWindowFocus: false,
  });
  if (isLoading) return <LoadingIndicator />;
  if (error) return <Failure message={rawMessageOf(error)} />;
  return data && <Rendered {...data} />;
}

function Failure({ message }: { message: string }) {
  const text = useTexts('prompts.preview');
  const start = message.indexOf(COMPONENT_ERROR_PREFIX);
  const reason = translateFailure(message) || text('unknownError');
  return (
    <Alert severity="error">
      {start >= 0 ? translateFailure(message.slice(start)) : `${text('previewError')}: ${reason}`}
    </Alert>
  );
}

function Rendered({ messages, missingComponents, warnings }: PromptRenderResult) {
  const text = useTexts('prompts.preview');
  return (
    <Stack sx={{ gap: 2 }}>
      {warnings.length > 0 && (
        <Alert severity="warning">
          <AlertTitle>{text('validationWarnings')}</AlertTitle>
          <Box component="ul" sx={{ m: 0, pl: 2 }}>
            {warnings.map((warning) => (
              <li key={warning}>{translateFailure(warning)}</li>
            ))}
          </Box>
        </Alert>
      )}
      {missingComponents.length > 0 && (
        <Alert severity="warning">
          {`${text('missingComponents')}: `}
          {missingComponents.map((name) => `"${name}"`).join(', ')}
        </Alert>
      )}
      {messages.map(({ role, content }, index) => (
        <PromptPreviewMessage
          key={index}
          message={{ role, content: content.replace(renderErrorLine, (reason) => translateFailure(reason)) }}
        />
      ))}
    </Stack>
  );
}
