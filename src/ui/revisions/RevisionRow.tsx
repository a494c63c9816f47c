/*
 * Draws a revision as a table row: its name, date and source, three statistics and a link to the
 * comparison. The date, name and source come straight from the props and show at once. The
 * statistics come from one query per row, which asks the shared `statistics` object for the counts
 * and then reads the revision's structure through the same query client. Until that query answers,
 * its three places hold a loading text, or the error message if it fails.
 */
import { Button, Chip } from '@mui/material';
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { memo, type ReactNode } from 'react';
import { useLocaleState } from 'react-admin';
import type { NovelRevision, NovelRevisionSource, RevisionEntry } from '#shared/records/revisions';
import { useTexts } from '../i18n/use-texts';
import { messageOf } from '../kit/errors';
import { useLink } from '../kit/link';
import { type NovelStructure, scenesOf } from '../novel/novel-structure';
import { shownParts } from '../novel/part-names';
import { formatDateTime } from './dates';
import { readRevision } from './history';
import { objectId } from './object-id';
import type { RevisionStatistics } from './revision-stats';

/**
 * The `Record` over the source type makes the type checker ask for a colour as soon as a new
 * source is added.
 */
const REVISION_SOURCE_CHIP_COLORS: Record<NovelRevisionSource, 'primary' | 'default' | 'info'> = {
  manual: 'primary',
  auto: 'default',
  import: 'info',
};

/** The texts for labels that the program has given. */
const PROGRAM_LABELS: Record<string, string> = {
  'Structure change': 'labels.structureChange',
  'Sample import': 'labels.sampleImport',
  Seeded: 'labels.sampleImport',
};

/**
 * `memo` compares these by reference. The parent has to pass the same `entry`, `novel` and
 * `statistics` objects again, or every render of the list redraws the row.
 */
interface RevisionRowProps {
  entry: RevisionEntry;
  novel: NovelStructure;
  statistics: RevisionStatistics;
  isLatest: boolean;
}

/** One row of the table. Its styles are in `tableSx`, because styling hundreds of rows one by one is slow. */
export const RevisionRow = memo(function RevisionRow({
  entry,
  novel,
  statistics,
  isLatest,
}: RevisionRowProps) {
  const text = useTexts('novels.revisions');
  const [locale] = useLocaleState();
  const number = text('labels.revisionNumber', { number: entry.number });
  const label = entry.label?.trim();
  // Only labels that did not come from the writer are translated. An `auto` entry labelled '
  // Seeded ' is trimmed and shows the text of `labels.sampleImport`, while a `manual` entry named
  // 'Seeded' keeps that word. A missing or blank label leaves `name` empty, and the row then shows
  // the revision number as its title.
  const programLabel = entry.source !== 'manual' && label && PROGRAM_LABELS[label];
  const name = programLabel ? text(programLabel) : label;
  return (
    <tr data-revision-id={entry.id} aria-current={isLatest || undefined}>
      <td>
        <strong>{name || number}</strong>{' '}
        {isLatest && <Chip size="small" color="success" label={text('labels.latest')} />}
        {name && <small>{number}</small>}
      </td>
      <td>
        <dl>
          <Detail name={text('columns.createdAt')}>{formatDateTime(entry.createdAt, locale) ?? '-'}</Detail>
          <Detail name={text('columns.type')}>
            <Chip
              size="small"
              label={text(`sources.${entry.source}`)}
              color={REVISION_SOURCE_CHIP_COLORS[entry.source]}
              variant={entry.source === 'manual' ? 'filled' : 'outlined'}
            />
          </Detail>
          <Statistics entry={entry} novel={novel} statistics={statistics} />
        </dl>
      </td>
      <td>
        <Button
          variant="outlined"
          size="small"
          {...useLink(
            `/novels/${novel.id}/diff?${new URLSearchParams({ revisionId: entry.id, rightRevisionId: '' })}`,
          )}
        >
          {text('actions.compare')}
        </Button>
      </td>
    </tr>
  );
});

const Detail = ({ name, children }: { name: string; children: ReactNode }) => (
  <div>
    <dt>{name}</dt>
    <dd>{children}</dd>
  </div>
);

/**
 * Returns three details that share one query, so they change from placeholder to value together.
 */
function Statistics({ entry, novel, statistics }: Omit<RevisionRowProps, 'isLatest'>) {
  const text = useTexts('novels.revisions');
  const [locale] = useLocaleState();
  const { data, error } = useStatistics(entry.id, novel, statistics);
  // Passes the number both raw and as text with the locale's separators, such as 12345 and
  // '12,345' in English.
  const formatCount = (name: string, count: number) =>
    text(name, { count, formattedCount: count.toLocaleString(locale) });
  // The keys double as the names of the column texts, and their order here is the order on the
  // page.
  const describe = {
    words: ({ stats }: Counted) => formatCount('stats.words', stats.wordCount),
    changes: ({ stats: { hasChanges, wordsAdded, wordsRemoved, sectionsEdited } }: Counted) =>
      hasChanges
        ? text('summary.changes', {
            added: wordsAdded.toLocaleString(locale),
            removed: wordsRemoved.toLocaleString(locale),
            sections: formatCount('summary.sections', sectionsEdited),
          })
        : text('summary.noChanges'),
    // The mode is the one stored in the revision, not the one the novel has now. With two shown
    // parts, `slice(-2)` cuts acts, chapters and scenes down to chapters and scenes.
    coverage: ({ structure }: Counted) =>
      // Acts and chapters are left out where the structure mode hides them.
      Object.entries(countRevisionStructure(structure))
        .slice(-shownParts[structure.structureMode].length)
        .map(([kind, count]) => formatCount(`stats.${kind}`, count))
        .join(' | '),
  };
  const placeholder = error ? messageOf(error) : text('summary.loading');
  return Object.entries(describe).map(([column, describeColumn]) => (
    <Detail key={column} name={text(`columns.${column}`)}>
      {data ? describeColumn(data) : placeholder}
    </Detail>
  ));
}

type Counted = NonNullable<ReturnType<typeof useStatistics>['data']>;

/**
 * The key depends on the acts as well as on the revision, because the revision is counted against
 * the present draft. With `static`, invalidating queries does not load the numbers again while the
 * row is mounted.
 */
function useStatistics(id: string, novel: NovelStructure, statistics: RevisionStatistics) {
  const client = useQueryClient();
  return useQuery({
    queryKey: ['novelRevisions', 'stats', id, objectId(novel.acts)],
    staleTime: 'static',
    // Typing does not change the structure in the key. So the numbers are calculated again whenever the list opens.
    gcTime: 0,
    // `signal` is aborted when the query is cancelled, for example when the row goes away before
    // the answer. A novel without a language is counted as English.
    async queryFn({ signal }) {
      const draft = { scenes: scenesOf(novel), language: novel.language || 'en' };
      const stats = await statistics.getStats(() => readRevision(client, id), draft, signal);
      const { structure } = await readRevision(client, id);
      return { stats, structure };
    },
  });
}

/**
 * The order of the keys matters, because `coverage` cuts from the front. Two acts with three
 * chapters each and four scenes per chapter give 2, 6 and 24.
 */
function countRevisionStructure({ acts }: Pick<NovelRevision['structure'], 'acts'>) {
  const chapters = acts.flatMap((act) => act.chapters);
  return {
    acts: acts.length,
    chapters: chapters.length,
    scenes: chapters.flatMap(({ scenes }) => scenes).length,
  };
}
