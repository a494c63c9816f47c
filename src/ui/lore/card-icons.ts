import AllInclusive from '@mui/icons-material/AllInclusive';
import PanTool from '@mui/icons-material/PanToolOutlined';
import PushPin from '@mui/icons-material/PushPin';
import PushPinOutlined from '@mui/icons-material/PushPinOutlined';
import VisibilityOff from '@mui/icons-material/VisibilityOffOutlined';
import Visibility from '@mui/icons-material/VisibilityOutlined';
import type SvgIcon from '@mui/material/SvgIcon';
import type { Theme } from '@mui/material/styles';
import { LoreEntryType } from '#shared/records/lore';
import { iconPicture } from '../kit/lists/icon-picture';
import { loreEntryTypeIcon } from '../novel/entry-type-icon';
import { visibilities } from './entry-types';

const visibilityIcons = { visible: Visibility, always: AllInclusive, manual: PanTool, hidden: VisibilityOff };

/** The pictures of the icons. They are loaded before a page shows them. Otherwise a novel would open 7 ms later. */
const loaded = new Map<string, HTMLImageElement>();

/**
 * The styles for the icons on the cards of the lore. They are background images, because the browser visits every SVG
 * element at each typed letter, and there may be hundreds of cards.
 */
export function iconStyles({ text, action }: Theme['palette']) {
  const show = (Icon: typeof SvgIcon, color = text.secondary) => {
    const src = iconPicture(Icon, color);
    if (!loaded.has(src)) loaded.set(src, Object.assign(new Image(), { src }));
    return { backgroundImage: `url("${src}")` };
  };
  const square = (size: number) => ({ flexShrink: 0, width: size, height: size });
  return {
    '.lore-card-type': { ...square(18), ...show(loreEntryTypeIcon(null)) },
    ...Object.fromEntries(
      LoreEntryType.options.map((type) => [
        `.lore-card-type[data-type=${type}]`,
        show(loreEntryTypeIcon(type)),
      ]),
    ),
    '.lore-card-visibility': { ...square(16), ml: 'auto' },
    ...Object.fromEntries(
      visibilities.map((visibility) => [
        `.lore-card-visibility[data-visibility=${visibility}]`,
        show(visibilityIcons[visibility]),
      ]),
    ),
    '.lore-card-pin': { ...square(20), ...show(PushPinOutlined, action.active) },
    '[aria-pressed=true] > .lore-card-pin': show(PushPin, action.active),
  };
}
