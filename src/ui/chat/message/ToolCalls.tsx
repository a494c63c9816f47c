/*
 * Shows each tool call as a one-line card with its name, its arguments and an icon for its
 * outcome. `outcomeOf` reduces the invocation to one word, which then selects both the icon and
 * the translated status, while `describeArguments` supplies the text after the name.
 */
import Build from '@mui/icons-material/BuildOutlined';
import CheckCircle from '@mui/icons-material/CheckCircleOutlined';
import ErrorIcon from '@mui/icons-material/ErrorOutlined';
import RemoveCircle from '@mui/icons-material/RemoveCircleOutlined';
import { Box, CircularProgress, Stack, Typography } from '@mui/material';
import type { ChatToolInvocation } from '#shared/records/chat';
import { useTexts } from '../../i18n/use-texts';
import { Tooltip } from '../../kit/look/Tooltip';
import { describeArguments, outcomeOf } from './metadata';

/**
 * The keys must cover every outcome that `outcomeOf` can return, and each also needs a text under
 * `chat.tools.status`.
 */
const icons = {
  success: <CheckCircle color="success" />,
  empty: <RemoveCircle color="info" />,
  running: <CircularProgress size={14} color="info" />,
  error: <ErrorIcon color="error" />,
};

/** The tool calls that a model has made for its answer. */
export const ToolCalls = ({ invocations }: { invocations: readonly ChatToolInvocation[] }) => (
  <Stack spacing={0.5} sx={{ mb: 0.75 }}>
    {invocations.map((invocation) => (
      <ToolCall key={invocation.id} invocation={invocation} />
    ))}
  </Stack>
);

function ToolCall({ invocation }: { invocation: ChatToolInvocation }) {
  const translate = useTexts();
  const outcome = outcomeOf(invocation);
  // Names the icon for screen readers and opens the tooltip. With an error the tooltip reads
  // `status: error`; without one, the filter drops the colon too.
  const status = translate(`chat.tools.status.${outcome}`);
  // Empty for missing arguments and for `{}`, in which case no space follows the tool name.
  const argumentsText = describeArguments(invocation.argsJson);
  return (
    <Box sx={card}>
      <Build sx={{ fontSize: 16, color: 'text.secondary' }} titleAccess={translate('chat.tools.label')} />
      <Typography variant="caption" noWrap sx={{ flexGrow: 1, minWidth: 0 }}>
        <Box component="span" sx={{ fontWeight: 600 }}>
          {invocation.toolName}
        </Box>
        {argumentsText && ` ${argumentsText}`}
      </Typography>
      <Tooltip title={[status, invocation.error].filter(Boolean).join(': ')}>
        <Box role="img" aria-label={status} sx={{ display: 'flex', '& svg': { fontSize: 16 } }}>
          {icons[outcome]}
        </Box>
      </Tooltip>
    </Box>
  );
}

const card = {
  display: 'flex',
  alignItems: 'center',
  gap: 1,
  px: 1,
  py: 0.5,
  border: 1,
  borderColor: 'divider',
  borderRadius: 1,
};
