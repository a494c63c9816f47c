/*
 * Renders the comparison of a revision on the left with another revision or the draft on the
 * right. The history is loaded first, and the comparison is mounted only once it is there. One
 * hook holds the chosen sides and scope, and a query reads and compares the texts for them. Its
 * result feeds the controls, the restore button and the view of both sides, and a left revision
 * that was picked automatically is reported back to the choice.
 */
import History from '@mui/icons-material/History';
import { Alert, Box, Button, LinearProgress, Typography } from '@mui/material';
import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { Loading, useLocaleState } from 'react-admin';
import type { RevisionEntry } from '#shared/records/revisions';
import { useTexts } from '../../i18n/use-texts';
import { messageOf } from '../../kit/errors';
import { useLink } from '../../kit/link';
import { LoadFailure } from '../../kit/notices/Notices';
import type { NovelStructure } from '../../novel/novel-structure';
import { ComparedTexts } from '../compared-texts';
import { useRevisionHistory } from '../history';
import { objectId } from '../object-id';
import { RevisionsPage } from '../RevisionsPage';
import { SaveRevisionButton } from '../SaveRevisionButton';
import { CompareControls } from './CompareControls';
import { ComparedSides } from './ComparedSides';
import { usePartLabels } from './part-labels';
import { RestoreButton } from './RestoreButton';
import { type Comparing, readComparison } from './read-comparison';
import { useScopeOptions } from './scope-options';
import { useCompareChoice, useRevisionsInAddress } from './use-compare-choice';

/** Compares two revisions of the novel, or one with the draft. A single scene can be restored from here. */
export const RevisionCompareScreen = () => (
  <RevisionsPage>{(novel) => <Revisions novel={novel} />}</RevisionsPage>
);

function Revisions({ novel }: { novel: NovelStructure }) {
  const { history, error, showOlder } = useRevisionHistory(novel.id, useRevisionsInAddress(novel.id));
  // The error is tested first, so a failed load shows its message even if a history is there as
  // well.
  if (error) return <LoadFailure text="novels.manuscript.novelEdit.failedToLoadStructure" error={error} />;
  if (!history) return <Loading />;
  return <Comparison novel={novel} history={history} showOlder={showOlder} />;
}

interface ComparisonProps {
  novel: NovelStructure;
  history: RevisionEntry[];
  showOlder: (() => void) | null;
}

/**
 * Mounted only with a loaded history, which may still be empty. In that case the query stays
 * disabled, and a note stands in place of the two sides.
 */
function Comparison({ novel, history, showOlder }: ComparisonProps) {
  const choice = useCompareChoice(novel.id, history);
  const labels = usePartLabels(novel.structureMode);
  const scopes = useScopeOptions(novel, labels);
  // The chosen scope may name a part that the draft does not have, such as a scene deleted since.
  // The whole manuscript is compared then: `useScopeOptions` puts it first in its list, so the
  // first option exists.
  const scope = scopes.find(({ id }) => id === choice.scope.id) ?? scopes[0]!;
  const comparing = useComparison({ novel, history, scope, choice, labels });
  const { data: compared, error, isFetching, isPlaceholderData } = comparing;
  // Kept out of the query key, so switching it changes only what is shown and starts no new
  // comparison.
  const [showsAll, setShowsAll] = useState(true);
  const text = useTexts('novels.diffMock');

  const blocks = compared?.comparison.groups.flatMap((group) => group.blocks) ?? [];
  // A scene with the tone "added" is missing from the left revision, which then has nothing to
  // restore. Results kept from the previous choice are ignored, since their tones say nothing
  // about the current one.
  const isOlderThanScene = !isPlaceholderData && blocks.some(({ tone }) => tone === 'added');
  // The first reason that applies is the one shown, and any of them keeps the scene id from the
  // restore button. With the draft on the right and a chapter as the scope, the first test fails
  // and the second gives "restoreScopeOnlyScene".
  const obstacle =
    (choice.rightId && 'restoreCurrentOnly') ||
    (scope.type !== 'scene' && 'restoreScopeOnlyScene') ||
    (isOlderThanScene && 'restoreWithoutText');

  const { rememberAutomatic } = choice;
  // Undefined while the choice names a left revision or nothing is loaded yet, so the effect has
  // nothing to report then.
  const automaticId = choice.leftId ? undefined : compared?.left.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: noted once for each that is found
  useEffect(() => {
    if (automaticId) rememberAutomatic(automaticId);
  }, [automaticId]);
  return (
    <>
      <Box
        sx={{
          display: 'flex',
          flexWrap: 'wrap',
          alignItems: 'flex-end',
          justifyContent: 'end',
          gap: 1,
          mb: 3,
        }}
      >
        <Box sx={{ flexGrow: 1, mr: 2 }}>
          <Typography variant="overline" color="text.secondary">
            {text('overline')}
          </Typography>
          <Typography variant="h5" component="h1" sx={{ fontWeight: 600 }}>
            {text('title')}
          </Typography>
          <Typography color="text.secondary">{text('subtitle', { title: scope.label })}</Typography>
        </Box>
        <Box sx={{ display: 'flex', flexWrap: 'wrap', justifyContent: 'end', gap: 1 }}>
          <Button startIcon={<History />} {...useLink(`/novels/${novel.id}/revisions`)}>
            {text('actions.backToRevisions')}
          </Button>
          <SaveRevisionButton
            novelId={novel.id}
            texts="diffMock.actions.snapshot"
            label={text('actions.saveSnapshot')}
            variant="outlined"
            // If the left revision was selected automatically, that happens again.
            onSaved={({ id }) => choice.leftId && choice.chooseLeft(id)}
          />
          <RestoreButton
            sceneId={obstacle ? null : scope.partId}
            // While another comparison loads, the old one is still shown. Its revision must not be restored.
            revisionId={choice.leftId ?? (isPlaceholderData ? undefined : compared?.left.id)}
            onRestore={choice.chooseLeft}
          />
        </Box>
        {obstacle && (
          <Typography variant="caption" color="text.secondary" sx={{ flexBasis: '100%', textAlign: 'end' }}>
            {text(`actions.${obstacle}`)}
          </Typography>
        )}
      </Box>
      <CompareControls
        history={history}
        showOlder={showOlder}
        compared={compared}
        choice={choice}
        scopes={scopes}
        scope={scope}
        showsAll={showsAll}
        onShowAll={setShowsAll}
      />
      <Box sx={{ height: 4, my: 1 }}>{isFetching && compared && <LinearProgress />}</Box>
      {history.length === 0 && <Alert severity="info">{text('emptyState.noRevisions')}</Alert>}
      {error && <Alert severity="error">{messageOf(error)}</Alert>}
      {isFetching && !compared && <Loading />}
      {compared && !error && (
        <ComparedSides compared={compared} history={history} rightId={choice.rightId} showsAll={showsAll} />
      )}
    </>
  );
}

/**
 * The side ids are taken out of the choice. The query client and the store of texts are missing
 * here because `useComparison` adds them itself.
 */
type ComparisonRequest = Pick<Comparing, 'novel' | 'history' | 'scope' | 'labels'> & {
  choice: ReturnType<typeof useCompareChoice>;
};

function useComparison({ choice: { leftId, rightId }, ...compared }: ComparisonRequest) {
  const client = useQueryClient();
  const [locale] = useLocaleState();
  // Made once for the mounted component, so its comparisons share one store instead of getting a
  // new one at each render.
  const [texts] = useState(() => new ComparedTexts());
  const { novel, history, scope } = compared;
  // Part of the key because a newly saved revision can change which left side is picked when
  // `leftId` is null. Undefined for an empty history, for which the query must not run:
  // `readComparison` takes the first entry without a check.
  const newestId = history[0]?.id;
  // A static result is not fetched again for the same key, even when it is invalidated, so
  // whatever should start a new comparison has to be in the key. The locale is there because the
  // result contains translated titles. With a `gcTime` of 0 a result is dropped once nothing uses
  // it.
  return useQuery({
    queryKey: [
      'novelRevisions',
      'comparison',
      { locale, scope: scope.id, leftId, rightId, newestId, novel: objectId(novel.acts) },
    ],
    queryFn: () => readComparison({ ...compared, leftId, rightId, client, texts }),
    enabled: history.length > 0,
    placeholderData: keepPreviousData,
    staleTime: 'static',
    gcTime: 0,
  });
}
