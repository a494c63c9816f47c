import ContentCopy from '@mui/icons-material/ContentCopyOutlined';
import { Box, Button, Typography } from '@mui/material';
import { useNotify, useTranslate } from 'react-admin';
import { countWords } from '#shared/documents/words';

export interface PreviewedMessage {
  role: string;
  content: string;
}

export function PromptPreviewMessage({ message: { role, content } }: { message: PreviewedMessage }) {
  const translate = useTranslate();
  const notify = useNotify();
  const caption = captionOf(role, translate);
  const copy = () =>
    navigator.clipboard.writeText(content).then(
      () => notify('prompts.preview.copySuccess', { type: 'info' }),
      () => notify('prompts.preview.copyError', { type: 'error' }),
    );
  return (
    <section aria-label={caption}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, mb: 0.5 }}>
        <Typography variant="subtitle2" component="h3">
          {caption}
        </Typography>
        <Typography variant="caption" color="text.secondary" sx={{ flexGrow: 1 }}>
          {`${countWords(content, 'en')} ${translate('prompts.preview.words')}`}
        </Typography>
        <Button size="small" startIcon={<ContentCopy />} onClick={copy}>
          {translate('prompts.preview.copy', { context: 'action_command' })}
        </Button>
      </Box>
      <Typography component="pre" variant="body2" sx={text} tabIndex={0}>
        {content}
      </Typography>
    </section>
  );
}

const text = {
  m: 0,
  p: 1.5,
  minHeight: 120,
  maxHeight: 300,
  overflow: 'auto',
  whiteSpace: 'pre-wrap',
  overflowWrap: 'anywhere',
  userSelect: 'text',
  border: 1,
  borderColor: 'divider',
  borderRadius: 1,
} as const;

function captionOf(role: string, translate: (key: string) => string): string {
  if (role === 'system') return translate('prompts.preview.systemMessage');
  if (role === 'user') return translate('prompts.preview.userMessage');
  return translate('prompts.preview.assistantMessage');
}
