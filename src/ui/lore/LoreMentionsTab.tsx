/*
 * Lists the passages that mention the open entry, in tabs by the kind of source. One query fetches
 * the passages of all kinds, and the tabs only filter its result, so a change of tab sends no
 * request. The passages of the chosen tab are sorted by the place of their scene in the novel and
 * drawn step by step. Titles, addresses and places come from a map that is built from the
 * structure of the novel.
 */
import { Alert, Box, Tab, Tabs } from '@mui/material';
import { useQuery } from '@tanstack/react-query';
import { useMemo, useState } from 'react';
import type { LoreMatchSourceType } from '#shared/records/lore';
import type { LorePassage } from '#shared/records/lore-matches';
import { positionToNumber } from '#shared/scene-labels';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { useGrowingList } from '../kit/lists/growing-list';
import { LoadingIndicator } from '../kit/lists/LoadingIndicator';
import { NothingHere } from '../kit/lists/NothingHere';
import { useNovelEditor } from '../novel/NovelEditorProvider';
import { chaptersOf, type StructureChapter } from '../novel/novel-structure';
import { usePartName } from '../novel/part-names';
import { useOpenEntry } from './entry-saving';
import { LoreMentionCard } from './LoreMentionCard';

/**
 * The position is the tab index, and `type` selects the passages. `label` is a text key of its
 * own, while `nothing` completes one: 'inNotes' becomes `sources.inNotes`.
 */
const sources: { type: LoreMatchSourceType; label: string; nothing: string }[] = [
  { type: 'manuscript', label: 'manuscriptTab', nothing: 'inManuscript' },
  { type: 'summary', label: 'summariesTab', nothing: 'inSummaries' },
  { type: 'lore_description', label: 'loreTab', nothing: 'inLore' },
  { type: 'note', label: 'notesTab', nothing: 'inNotes' },
];

/** The places in the novel that mention the open entry. */
export function LoreMentionsTab() {
  const text = useTexts('lore.tabMentions');
  const { entry, isDraft } = useOpenEntry();
  // The id in the key gives each entry a cached result of its own. A draft sends no query; once it
  // is stored, `isDraft` turns false and the query starts.
  const { data, error } = useQuery({
    queryKey: ['loreMatches', 'getPassages', { id: entry.id }],
    queryFn: async () => (await bridge.loreMatches.getPassages(entry.id)).data,
    enabled: !isDraft,
  });
  const [sourceIndex, setSourceIndex] = useState(0);
  if (error) return <Alert severity="error">{text('loadError', { message: messageOf(error) })}</Alert>;
  // A disabled query never gets data, so without the check for a draft the loading indicator would
  // stay for good.
  if (!data && !isDraft) return <LoadingIndicator />;
  const passagesIn = (type: LoreMatchSourceType) =>
    data?.filter(({ sourceType }) => sourceType === type) ?? [];
  // The list below has the type as its key. Another tab therefore mounts a new list, which starts
  // again with its first step.
  const source = sources[sourceIndex]!;
  const passages = passagesIn(source.type);
  return (
    <>
      <Tabs
        value={sourceIndex}
        onChange={(_, next) => setSourceIndex(next)}
        variant="scrollable"
        sx={{ mb: 2 }}
      >
        {sources.map(({ type, label }, index) => (
          <Tab
            key={type}
            id={`mentions-tab-${index}`}
            aria-controls={`mentions-tabpanel-${index}`}
            label={text(label, { smart_count: passagesIn(type).length })}
            sx={{ minWidth: 0, px: 1.25, fontSize: '0.8rem' }}
          />
        ))}
      </Tabs>
      <Box
        role="tabpanel"
        id={`mentions-tabpanel-${sourceIndex}`}
        aria-labelledby={`mentions-tab-${sourceIndex}`}
      >
        {passages.length ? (
          <Passages key={source.type} passages={passages} />
        ) : (
          <LoreMentionsEmpty type={text(`sources.${source.nothing}`)} />
        )}
      </Box>
    </>
  );
}

function LoreMentionsEmpty({ type }: { type: string }) {
  const text = useTexts('lore.tabMentions');
  return (
    <NothingHere
      title={text('noMentionsFoundTitle')}
      texts={[text('noMentionsFoundDescription', { type })]}
    />
  );
}

/** The number of passages drawn at once, which fill the window. A main character may have thousands. */
const PASSAGES_PER_STEP = 30;

function Passages({ passages }: { passages: readonly LorePassage[] }) {
  const translate = useTexts();
  const scenes = useSceneTitles();
  // Passages from the same scene compare as equal, and the sort is stable, so they keep the order
  // in which they were fetched. A source that is not a scene counts as place 0: places 4, 0, 4
  // become 0, 4, 4.
  const inOrder = useMemo(() => {
    const placeOf = ({ sourceId }: LorePassage) => scenes.get(sourceId)?.place ?? 0;
    // The program also lists mentions whose source was deleted. They have no text.
    const existing = passages.filter(({ before }) => before !== undefined);
    // Sorting changes the array in place. The filter above has made a new one, so the cached
    // result of the query stays as it was.
    return existing.sort((one, other) => placeOf(one) - placeOf(other));
  }, [passages, scenes]);
  return useGrowingList(inOrder, PASSAGES_PER_STEP).map((passage) => {
    // For a source that is not in the map, the card falls back to the name in the passage, then to
    // the text for an unnamed source, and has no button to open it. An empty name also counts as
    // missing.
    const scene = scenes.get(passage.sourceId);
    const unnamed = passage.sourceType === 'note' ? 'notes.unnamed' : 'lore.unnamedEntry';
    return (
      <LoreMentionCard
        key={passage.id}
        passage={passage}
        sourceTitle={scene?.title ?? (passage.sourceName || translate(unnamed))}
        editUrl={scene?.url}
      />
    );
  });
}

/** The title and the address of each scene. */
function useSceneTitles() {
  const { novelStructure } = useNovelEditor();
  const nameOf = usePartName();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the names change only with the language, which loads the page anew
  return useMemo(() => {
    // Returns a list so that it can be spread into the title. A scene "Dawn" in the chapter
    // "Storm" becomes "Dawn - Storm"; with 'scenes_only' the list is empty and the title is just
    // "Dawn".
    const chapterName = ({ title, position }: StructureChapter) =>
      novelStructure?.structureMode === 'scenes_only'
        ? []
        : [title.trim() || nameOf('chapter', positionToNumber(position))];
    // Until the structure is there, an empty one stands in and gives no scenes. Scenes without a
    // subtitle are numbered within their chapter, so the count begins at 1 again in each chapter.
    const scenes = chaptersOf(novelStructure ?? { acts: [] }).flatMap((chapter) =>
      chapter.scenes.map(({ id, subtitle }, index) => ({
        id,
        // The scene comes first, since the end of a long title is cut off.
        title: [subtitle?.trim() || nameOf('scene', index + 1), ...chapterName(chapter)].join(' - '),
        url: `/novels/${novelStructure?.id}/manuscript/all/${id}`,
      })),
    );
    // The place counts on across chapters. If the first chapter has 3 scenes, they get 0 to 2, and
    // the first scene of the second chapter gets 3.
    return new Map(scenes.map((scene, index) => [scene.id, { ...scene, place: index }]));
  }, [novelStructure]);
}
