/*
 * Three dots pulse in turn, 0.15 s apart, inside a status region named by the caller's label.
 */
import { Box, keyframes } from '@mui/material';

const pulse = keyframes`
  0%, 80%, 100% { opacity: 0.2; transform: none; }
  40% { opacity: 1; transform: translateY(-2px); }
`;

/**
 * `both` applies the first keyframe during the delay, so later dots wait faint instead of at full
 * opacity.
 */
const dot = {
  width: 6,
  height: 6,
  borderRadius: '50%',
  backgroundColor: 'currentColor',
  animation: `${pulse} 1.2s ease-in-out infinite both`,
};

/** An animation that shows that a reply is being written. */
export const ChatTypingIndicator = ({ label }: { label: string }) => (
  <Box role="status" aria-label={label} sx={{ display: 'inline-flex', gap: 0.5, py: 0.75 }}>
    {[0, 0.15, 0.3].map((delay) => (
      <Box key={delay} component="span" sx={{ ...dot, animationDelay: `${delay}s` }} />
    ))}
  </Box>
);
