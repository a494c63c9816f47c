/*
 * Shows one message of a rendered prompt as a section with a caption, a word count, a copy button
 * and the content. The caption made from the role also names the section and the content view for
 * screen readers.
 */
import ContentCopy from '@mui/icons-material/ContentCopyOutlined';
import { Box, Button, Typography } from '@mui/material';
import { useNotify } from 'react-admin';
import { countWhitespaceWords } from '#shared/documents/words';
import type { LlmMessage } from '#shared/records/generation';
import { useTexts } from '../../i18n/use-texts';
import { MarkupView } from './MarkupView';

export function PromptPreviewMessage({ message: { role, content } }: { message: LlmMessage }) {
  const translate = useTexts();
  const notify = useNotify();
  // The role is part of the text key, so a role of `user` looks up `prompts.preview.userMessage`.
  const caption = translate(`prompts.preview.${role}Message`);
  // Copies `content` as it was passed in, not the displayed markup. A rejected write ends in the
  // error notice.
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
          {translate('editor.bubbleMenu.wordCount', { smart_count: countWhitespaceWords(content) })}
        </Typography>
        <Button size="small" startIcon={<ContentCopy />} onClick={copy}>
          {translate('prompts.preview.copy_action_command')}
        </Button>
      </Box>
      <MarkupView text={content} label={translate('prompts.preview.messageLabel', { caption })} />
    </section>
  );
}
