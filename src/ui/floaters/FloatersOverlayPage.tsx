import { Box, GlobalStyles } from '@mui/material';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { useTranslate } from 'react-admin';
import { PageGround } from '../kit/PageGround';
import { FloaterBubble } from './FloaterBubble';
import { FloaterCharacterChat } from './FloaterCharacterChat';
import { FloaterPreviewCard } from './FloaterPreviewCard';
import { FloaterResizeHandles } from './FloaterResizeHandles';
import { FloaterOverlay } from './overlay';
import { layoutFloater } from './settling';

/** The page that lies over the manuscript, clear as glass but for the floaters. */
export const FloatersOverlayPage = () => (
  <PageGround>
    <GlobalStyles styles={glass} />
    <Floaters />
  </PageGround>
);

/** A frame is clear only in the colour scheme of the element that holds it. */
const glass = {
  html: { colorScheme: 'light !important' },
  'html, body': {
    background: 'transparent !important',
    overflow: 'hidden',
    scrollbarGutter: 'auto !important',
  },
};

function Floaters() {
  const [overlay] = useState(() => new FloaterOverlay());
  const { enabled, suspended, safeTop, novelId, floaters, fields, referenced, hover, dialogue } =
    useSyncExternalStore(overlay.subscribe, () => overlay.view);
  useEffect(() => overlay.start(), [overlay]);
  const title = useTranslate()('floaters.title');
  useEffect(() => {
    // A screen reader calls a page within a page by the name of its frame.
    window.frameElement?.setAttribute('aria-label', title);
  }, [title]);
  if (!enabled) return null;
  const shown = floaters.map((floater) => ({ floater, layout: layoutFloater(floater, overlay.area) }));
  return (
    <Box
      sx={{
        position: 'fixed',
        inset: 0,
        top: safeTop,
        pointerEvents: 'none',
        // A dialog is open below. What goes on in a card goes on.
        visibility: suspended ? 'hidden' : undefined,
      }}
    >
      {shown.map(({ floater, layout }) => {
        const { cardRect: card } = layout;
        const { sourceId } = floater;
        if (!card) return null;
        return (
          <Box key={floater.id}>
            {floater.view === 'chat' && sourceId ? (
              <FloaterCharacterChat
                floater={{ ...floater, sourceId }}
                novelId={novelId}
                card={card}
                overlay={overlay}
              />
            ) : (
              <FloaterPreviewCard floater={floater} card={card} fields={fields} referenced={referenced} />
            )}
            <FloaterResizeHandles floater={floater} layout={layout} overlay={overlay} />
          </Box>
        );
      })}
      {shown.map(({ floater, layout }) => (
        <FloaterBubble
          key={floater.id}
          floater={floater}
          layout={layout}
          overlay={overlay}
          hover={hover}
          dialogue={dialogue}
        />
      ))}
    </Box>
  );
}
