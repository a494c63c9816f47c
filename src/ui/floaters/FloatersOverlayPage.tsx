import { Box, GlobalStyles } from '@mui/material';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { useTexts } from '../i18n/use-texts';
import { part } from '../kit/frame/lazy-parts';
import { PageProviders } from '../kit/frame/PageProviders';
import { isInText } from '../kit/keys/keep-focus';
import { layoutFloater } from './arrangement';
import { FloaterBubble } from './FloaterBubble';
import { FloaterPreviewCard } from './FloaterPreviewCard';
import { FloaterResizeHandles } from './FloaterResizeHandles';
import { FloaterOverlay } from './overlay';

const FloaterCharacterChat = part(() => import('./FloaterCharacterChat'), 'FloaterCharacterChat');

/** The transparent page over the manuscript, on which the floaters are drawn. */
export const FloatersOverlayPage = () => (
  <PageProviders>
    <GlobalStyles styles={transparentPage} />
    <Floaters />
  </PageProviders>
);

/** A frame is transparent only if its page has the same colour scheme as the element around it. */
const transparentPage = {
  html: { colorScheme: 'light !important' },
  'html, body': {
    background: 'transparent !important',
    overflow: 'hidden',
    scrollbarGutter: 'auto !important',
  },
};

function Floaters() {
  const [overlay] = useState(() => new FloaterOverlay());
  const { enabled, suspended, safeTop, novelId, floaters, hover, dialogue } = useSyncExternalStore(
    overlay.subscribe,
    () => overlay.view,
  );
  useEffect(() => overlay.start(), [overlay]);
  const title = useTexts()('floaters.title');
  useEffect(() => {
    // Screen readers announce an embedded page by the label of its frame.
    window.frameElement?.setAttribute('aria-label', title);
  }, [title]);
  if (!enabled) return null;
  const shown = floaters.map((floater) => ({ floater, layout: layoutFloater(floater, overlay.area) }));
  return (
    <Box
      // A press on a card leaves the caret in the text, unless the writer selects words of a chat or writes a question.
      onMouseDown={(event) => {
        const target = event.target as Element;
        if (!isInText(target) && getComputedStyle(target).userSelect === 'none') event.preventDefault();
      }}
      sx={{
        position: 'fixed',
        inset: 0,
        top: safeTop,
        pointerEvents: 'none',
        // While a dialog is open below, the floaters only cannot be seen. A chat in a card goes on, and can take the focus as
        // soon as the dialog closes.
        opacity: suspended ? 0 : 1,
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
              <FloaterPreviewCard floater={floater} card={card} />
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
