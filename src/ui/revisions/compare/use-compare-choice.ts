import { useLocation, useNavigate } from 'react-router';
import type { RevisionEntry } from '#shared/records/revisions';
import { useIsStayingHere } from '../../kit/UnsavedChangesGuard';
import { parseDiffScope } from './scopes';

const rightRevisionKey = (novelId: string) => `tamberlyn.diff.rightRevisionId.${novelId}`;

interface Choice {
  revisionId?: string;
  scope?: string;
  /** Null for the draft. */
  rightRevisionId?: string | null;
}

/** An empty name in the address asks for the draft, whatever was compared last time. */
const rightIdIn = (params: URLSearchParams, novelId: string) =>
  params.get('rightRevisionId') ?? localStorage.getItem(rightRevisionKey(novelId));

/** Whatever revisions the page's address names, however old. */
export function useNamedRevisions(novelId: string): string[] {
  const params = new URLSearchParams(useLocation().search);
  return [params.get('revisionId'), rightIdIn(params, novelId)].flatMap((id) => id || []);
}

/**
 * What the writer compares stands in the page's address. A revision there that the screen has found by itself gives way
 * when it finds another one, until the writer chooses it.
 */
export function useCompareChoice(novelId: string, history: readonly RevisionEntry[]) {
  const { search, state } = useLocation();
  const navigate = useNavigate();
  const isStayingHere = useIsStayingHere();
  const params = new URLSearchParams(search);
  const listed = (id: string | null) => (history.some((entry) => entry.id === id) ? id : null);
  const isFound = Boolean((state as { isFound?: boolean } | null)?.isFound);
  const sceneId = params.get('sceneId');

  const write = (choice: Choice, found = isFound) => {
    // Whoever has restored a text may have gone on writing before it was there.
    if (!isStayingHere()) return;
    for (const [name, value] of Object.entries(choice)) {
      if (value) params.set(name, value);
      else params.delete(name);
    }
    navigate({ search: `?${params}` }, { replace: true, state: { isFound: found } });
  };
  return {
    scope: parseDiffScope(params.get('scope') ?? (sceneId && `scene:${sceneId}`)),
    leftId: isFound ? null : listed(params.get('revisionId')),
    rightId: listed(rightIdIn(params, novelId)),
    chooseLeft: (revisionId: string) => write({ revisionId }, false),
    chooseScope: (scope: string) => write({ scope }),
    chooseRight(rightRevisionId: string | null) {
      if (rightRevisionId) localStorage.setItem(rightRevisionKey(novelId), rightRevisionId);
      else localStorage.removeItem(rightRevisionKey(novelId));
      write({ rightRevisionId });
    },
    /** So that the way back leads to the same comparison. */
    note(revisionId: string) {
      if (params.get('revisionId') !== revisionId) write({ revisionId }, true);
    },
  };
}
