import { useLocation, useNavigate } from 'react-router';
import type { RevisionEntry } from '#shared/records/revisions';
import { useIsStaying } from '../../kit/saving/UnsavedChangesGuard';
import { parseDiffScope } from './scopes';

const rightRevisionKey = (novelId: string) => `tamberlyn.diff.rightRevisionId.${novelId}`;

interface Choice {
  revisionId?: string;
  scope?: string;
  /** Null for the draft. */
  rightRevisionId?: string | null;
}

/** An empty parameter selects the draft. Without the parameter, the last choice for this novel is used. */
const rightIdIn = (params: URLSearchParams, novelId: string) =>
  params.get('rightRevisionId') ?? localStorage.getItem(rightRevisionKey(novelId));

/** The revisions in the page's address. They may be older than the loaded part of the history. */
export function useRevisionsInAddress(novelId: string): string[] {
  const params = new URLSearchParams(useLocation().search);
  return [params.get('revisionId'), rightIdIn(params, novelId)].flatMap((id) => id || []);
}

/**
 * The selection is stored in the page's address. A revision that was selected automatically is replaced when another
 * one fits better; one that the writer has selected stays.
 */
export function useCompareChoice(novelId: string, history: readonly RevisionEntry[]) {
  const { search, state } = useLocation();
  const navigate = useNavigate();
  const isStayingHere = useIsStaying();
  const params = new URLSearchParams(search);
  const listed = (id: string | null) => (history.some((entry) => entry.id === id) ? id : null);
  const isAutomatic = Boolean((state as { isAutomatic?: boolean } | null)?.isAutomatic);
  const sceneId = params.get('sceneId');

  const write = (choice: Choice, { automatic } = { automatic: isAutomatic }) => {
    // The writer may have left the page while a text was being restored. Changing the address would bring them back.
    if (!isStayingHere()) return;
    for (const [name, value] of Object.entries(choice)) {
      if (value) params.set(name, value);
      else params.delete(name);
    }
    navigate({ search: `?${params}` }, { replace: true, state: { isAutomatic: automatic } });
  };
  return {
    scope: parseDiffScope(params.get('scope') ?? (sceneId && `scene:${sceneId}`)),
    leftId: isAutomatic ? null : listed(params.get('revisionId')),
    rightId: listed(rightIdIn(params, novelId)),
    chooseLeft: (revisionId: string) => write({ revisionId }, { automatic: false }),
    chooseScope: (scope: string) => write({ scope }),
    chooseRight(rightRevisionId: string | null) {
      if (rightRevisionId) localStorage.setItem(rightRevisionKey(novelId), rightRevisionId);
      else localStorage.removeItem(rightRevisionKey(novelId));
      write({ rightRevisionId });
    },
    /**
     * Adds the automatically selected revision to the address, so that the browser's Back leads to the same comparison.
     */
    rememberAutomatic(revisionId: string) {
      if (params.get('revisionId') !== revisionId) write({ revisionId }, { automatic: true });
    },
  };
}
