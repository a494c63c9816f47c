import AllInclusive from '@mui/icons-material/AllInclusive';
import PanTool from '@mui/icons-material/PanToolOutlined';
import VisibilityOff from '@mui/icons-material/VisibilityOffOutlined';
import Visibility from '@mui/icons-material/VisibilityOutlined';
import type { SvgIconProps } from '@mui/material/SvgIcon';
import { useTranslate } from 'react-admin';
import type { LoreAiVisibility } from '#shared/records/lore';

const icons = { visible: Visibility, always: AllInclusive, manual: PanTool, hidden: VisibilityOff };

interface VisibilityIconProps extends Pick<SvgIconProps, 'sx'> {
  visibility: LoreAiVisibility | null | undefined;
}

/** Tells by a picture, and to who points at it in a word, when the AI hears of an entry. */
export function VisibilityIcon({ visibility, sx }: VisibilityIconProps) {
  const translate = useTranslate();
  const known = visibility && visibility in icons ? visibility : 'visible';
  const Icon = icons[known];
  return <Icon titleAccess={translate(`lore.entryDetail.tabTracking.${known}`)} sx={sx} />;
}
