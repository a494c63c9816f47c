/*
 * Greets a writer without novels with a fan of the default covers, a short text and two ways to
 * begin: an own novel or the sample. The covers are decoration, so they are hidden from screen
 * readers.
 */
import { Box, Typography } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { defaultNovelCovers } from '../covers';
import { CreateNovelButton } from './CreateNovelButton';
import { SampleNovelButton } from './SampleNovelButton';

/** The page of a writer who has no novels yet. */
export function NovelListEmptyState() {
  const text = useTexts('novels.list');
  return (
    <Box sx={{ display: 'flex', flexDirection: 'column', alignItems: 'center', textAlign: 'center', py: 4 }}>
      <FannedBooks />
      <Typography variant="h5" component="h2" sx={{ mt: 5, fontWeight: 600 }}>
        {text('noNovelsYet')}
      </Typography>
      <Typography color="text.secondary" sx={{ mt: 0.5, mb: 3 }}>
        {text('noNovelsYetHelper')}
      </Typography>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', justifyContent: 'center', gap: 1.5 }}>
        <CreateNovelButton />
        <SampleNovelButton />
      </Box>
    </Box>
  );
}

function FannedBooks() {
  return (
    <Box aria-hidden sx={{ position: 'relative', width: 340, height: 240 }}>
      {defaultNovelCovers.map((cover, index) => {
        // Counts from the second cover, which stands upright in the middle and in front. The first
        // gets -1, so it moves 76 pixels to the left, leans 9 degrees the same way and sits at top
        // 20 instead of 10. The `left` of 95 centres a cover of 150 in the width of 340.
        const offset = index - 1;
        return (
          <Box
            key={cover}
            component="img"
            src={cover}
            alt=""
            sx={{
              position: 'absolute',
              left: 95,
              top: 10 + Math.abs(offset) * 10,
              width: 150,
              height: 200,
              objectFit: 'cover',
              borderRadius: 1,
              boxShadow: 6,
              zIndex: offset === 0 ? 1 : 0,
              transformOrigin: 'bottom center',
              transform: `translateX(${offset * 76}px) rotate(${offset * 9}deg)`,
            }}
          />
        );
      })}
    </Box>
  );
}
