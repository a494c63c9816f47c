import { Box, type SxProps, type Theme } from '@mui/material';
import { memo } from 'react';
import { useTranslate } from 'react-admin';
import { useFormatSettings } from '../editor/format-settings';

const frame = {
  display: 'flex',
  justifyContent: 'center',
  alignItems: 'center',
  gap: 1,
  py: 4,
  color: 'divider',
  userSelect: 'none',
} satisfies SxProps<Theme>;

const wave = Array.from({ length: 6 }, () => 'q 5 -8 10 0 t 10 0').join(' ');

/** The sign between two scenes. */
export const SceneDivider = memo(function SceneDivider() {
  const { settings } = useFormatSettings();
  return (
    <Box aria-hidden sx={frame}>
      <Sign kind={settings.sceneDivider} />
    </Box>
  );
});

function Sign({ kind }: { kind: string | undefined }) {
  const translate = useTranslate();
  switch (kind) {
    case 'line':
      return <Box sx={{ width: '60%', height: 2, borderRadius: 1, backgroundColor: 'currentColor' }} />;
    case 'wave':
      return (
        <svg width="60%" height="20" viewBox="0 0 120 20" preserveAspectRatio="none" aria-hidden>
          <path d={`M 0 10 ${wave}`} fill="none" stroke="currentColor" vectorEffect="non-scaling-stroke" />
        </svg>
      );
    case 'heart':
      return (
        <>
          <span>•</span>
          <Box component="span" sx={{ fontSize: '1.4rem' }}>
            ♥
          </Box>
          <span>•</span>
        </>
      );
    case 'asterisks':
      return (
        <Box component="span" sx={{ letterSpacing: '0.6em', pl: '0.6em' }}>
          {translate('novels.format.sceneDivider.asterisksPreview')}
        </Box>
      );
    default:
      return (
        <Box sx={{ position: 'relative', width: '44%', height: '1px', backgroundColor: 'currentColor' }}>
          <Box
            sx={{
              position: 'absolute',
              top: '50%',
              left: '50%',
              width: 7,
              height: 7,
              backgroundColor: 'currentColor',
              transform: 'translate(-50%, -50%) rotate(45deg)',
            }}
          />
        </Box>
      );
  }
}
